/** An idea that another feature leaves for the book's next brainstorm. It lives as long as the program runs. */
import { bookMemory } from "../../../src/platform/book/book-memory.ts";
import { cutToLength } from "../../text/word-count.ts";

const SEED_MAX_CHARS = 500;

const seeds = bookMemory<string>();

/** The seed of the book in this folder; "" without one. */
export function getBrainstormSeed(root: string): string {
  return seeds.get(root) ?? "";
}

/** Takes the place of an earlier one; a blank text removes it. */
export function setBrainstormSeed(root: string, text: string): void {
  const seed = cutToLength(text.trim(), SEED_MAX_CHARS);
  if (seed) seeds.set(root, seed);
  else seeds.delete(root);
}

/** Only the seed that was used: another may have come since. */
export function clearBrainstormSeed(root: string, used: string): void {
  if (seeds.get(root) === used) seeds.delete(root);
}
