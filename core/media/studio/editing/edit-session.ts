/**
 * A text of the book that is open for reading or editing. What the author typed stands here until the host has written it
 * into its file, and nothing that arrives meanwhile may take its place.
 */
import type { ContextSnapshot } from "../../../chapters/trace/generation-traces.ts";
import type { DocKind } from "../../../studio/studio-protocol.ts";
import { normalizeNewlines } from "../../../text/lines.ts";

export interface EditSession {
  /** The text last known to be in the file. */
  baseline: string;
  current: string;
  /** The author has changed something that is in no file yet. */
  dirty: boolean;
  mode: "view" | "edit";
  /** The file has changed under unsaved edits: saving will ask. */
  serverChanged: boolean;
  /** Where the author was in its editor. */
  caret?: number;
  /** He saved with the keyboard: the editor stays open, or what his hands type next would go nowhere. */
  writesOn?: boolean;
  /** A jump has opened the editor to show a place in it. Until he types there, it closes when he goes anywhere. */
  openedByJump?: true;
  /** The edits are those of an earlier visit. Until the author touches them here, another window may go on with them. */
  broughtBack?: true;
}

export interface ChapterSession extends EditSession {
  /** "" for a chapter that has none. */
  id: string;
  /** Book-wide, from 1. */
  index: number;
  /** The text has arrived, or was brought back from an earlier visit. */
  loaded: boolean;
  /** The device didn't give it when it was last asked for. */
  isUnread?: boolean;
  /** The chapter has a text that is not blank. */
  found: boolean;
  /** Where the author is in its text, reading or writing: the next page goes on there. */
  place?: number;
  /** He was here when the last page ended, and the reader hasn't been there yet. */
  isReturning?: true;
  /** What the last generation was given: null when the host no longer has it, nothing before it was asked for. */
  snapshot?: ContextSnapshot | null;
}

/** A material, or a document of an imported benchmark book. */
export interface MaterialSession extends EditSession {
  name: string;
  scope: "" | "global";
  benchmark: string;
  benchmarkDoc: string;
  loaded: boolean;
  found: boolean;
  readOnly: boolean;
  /** Some state has named it. One that is being created isn't there yet, and so hasn't vanished. */
  listed: boolean;
}

/** What can be edited: a document by its kind, else the open chapter or material. */
export type EditKind = DocKind | "chapter" | "material";

/** A whole outline is compared with its file at every key: the file's text is brought into shape once. */
let latest = { text: "", plain: "" };

function plainText(text: string): string {
  if (!text.includes("\r")) return text;
  if (latest.text !== text) latest = { text, plain: normalizeNewlines(text) };
  return latest.plain;
}

/** How lines end is no difference to the author. */
export function sameText(a: string, b: string): boolean {
  return a === b || plainText(a) === plainText(b);
}

const isBlank = (text: string) => text.trim() === "";

export function newSession(text = ""): EditSession {
  return { baseline: text, current: text, dirty: false, mode: "view", serverChanged: false };
}

export function newChapterSession(id: string, index: number): ChapterSession {
  return { ...newSession(), id, index, loaded: false, found: false };
}

/** To where the author was in it when the last page ended. */
export function returnTo(session: ChapterSession, place: number | undefined): void {
  if (place !== undefined) Object.assign(session, { caret: place, place, isReturning: true });
}

export type MaterialKeyParts = Pick<MaterialSession, "name"> & {
  scope?: string | undefined;
  benchmark?: string | undefined;
  benchmarkDoc?: string | undefined;
};

export function newMaterialSession({
  name,
  scope,
  benchmark = "",
  benchmarkDoc = "",
}: MaterialKeyParts): MaterialSession {
  return {
    ...newSession(),
    name,
    scope: scope === "global" ? "global" : "",
    benchmark,
    benchmarkDoc: benchmark && benchmarkDoc,
    loaded: false,
    found: false,
    readOnly: benchmark !== "",
    listed: false,
  };
}

export function chapterKey({ id, index }: { id?: string; index: number }): string {
  return id ? `id:${id}` : `idx:${index}`;
}

export function materialKey({ name, scope, benchmark, benchmarkDoc }: MaterialKeyParts): string {
  const own = scope === "global" ? `global:${name}` : name;
  return benchmark ? [own, "bm", benchmark, ...(benchmarkDoc ? [benchmarkDoc] : [])].join(":") : own;
}

/** Puts unsaved edits of an earlier visit back. */
export function restoreEdits<S extends EditSession>(
  session: S,
  { current, baseline }: { current: string; baseline: string },
): S {
  return Object.assign(session, { current, baseline, dirty: true, mode: "edit" });
}

/** Edits that come back to what they began with are none, unless the file says something else by now. */
export function typeText(session: EditSession, text: string): void {
  delete session.broughtBack;
  delete session.openedByJump;
  session.current = text;
  session.dirty = session.serverChanged || !sameText(text, session.baseline);
}

/**
 * The file's text, as the host has just read it. An open editor stays open. `sent` are texts that were sent to be saved and
 * are not confirmed yet: finding one of them in the file is no surprise.
 */
export function takeFileText(session: EditSession, text: string, sent: readonly string[] = []): void {
  if (!session.dirty) Object.assign(session, { baseline: text, current: text, serverChanged: false });
  else if (sameText(session.current, text)) {
    Object.assign(session, { baseline: text, dirty: false, serverChanged: false });
    closeEditor(session);
  } else if (sent.some((one) => sameText(one, text))) Object.assign(session, { baseline: text, serverChanged: false });
  else session.serverChanged = !sameText(text, session.baseline);
}

/** `text` is in the file now. What was typed since it was sent stays unsaved, in the open editor. */
export function takeSaved(session: EditSession, text: string): void {
  // Edits that were taken back while they were on their way are in the file all the same.
  if (!session.dirty && session.mode === "view") session.current = text;
  session.baseline = text;
  session.serverChanged = false;
  session.dirty = !sameText(session.current, text);
  if (!session.dirty) closeEditor(session);
}

function closeEditor(session: EditSession): void {
  if (!session.writesOn) session.mode = "view";
}

/** The edits are gone; `text` is what the file says, as far as is known. */
export function dropEdits(session: EditSession, text = session.baseline): void {
  Object.assign(session, { baseline: text, current: text, dirty: false, serverChanged: false, mode: "view" });
}

export function noteFound(session: ChapterSession | MaterialSession): void {
  session.found = !isBlank(session.current);
}

/** Where the caret stands once a part of the text was replaced, as by a passage that a model has written anew. */
export function caretAfter(before: string, after: string, caret: number): number {
  let same = 0;
  while (same < caret && before[same] === after[same]) same++;
  return same === caret ? caret : Math.max(same, after.length - (before.length - caret));
}
