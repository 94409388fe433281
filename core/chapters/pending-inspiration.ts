/**
 * Ideas that the author has set aside for the next chapter of a book, from the inbox or a brainstorm. The dialog that
 * starts a chapter begins with them.
 */
import { bookMemory } from "../../src/platform/book/book-memory.ts";
import { INSPIRATION_MAX } from "../ai/author-text.ts";
import { cutToLength } from "../text/word-count.ts";

const hints = bookMemory<string>();

/** "" when nothing waits. */
export function pendingInspirationHint(root: string): string {
  return hints.get(root) ?? "";
}

/** Replaces what waits. */
export function setInspirationHint(root: string, text: string): void {
  if (text) hints.set(root, cutToLength(text, INSPIRATION_MAX));
  else hints.delete(root);
}

export function hasRoomForHint(root: string, text: string): boolean {
  return withHint(root, text).length <= INSPIRATION_MAX;
}

export function appendInspirationHint(root: string, text: string): void {
  setInspirationHint(root, withHint(root, text));
}

function withHint(root: string, text: string): string {
  return [pendingInspirationHint(root), text.trim()].filter(Boolean).join("\n");
}

export function clearInspirationHint(root: string): void {
  hints.delete(root);
}
