/**
 * Records words as they are written. The statistics never stop a save: a recording that fails is skipped, and one that
 * can't read the record leaves it alone.
 */
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { readTextOrEmpty } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { STATS_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { countWords } from "../../text/word-count.ts";
import { stripChapterIdMarker } from "../outline/chapter-id.ts";
import {
  addWritingDelta,
  parseWritingStats,
  serializeWritingStats,
  type WritingSource,
  type WritingStats,
} from "./writing-stats.ts";

function statsPath(root: string): string {
  return joinPath(root, STATS_FILE);
}

/** The open book's record; null when no book is open. */
export async function readWritingStats(ctx: ProjectContext): Promise<WritingStats | null> {
  const root = ctx.projectRoot;
  return root ? parseWritingStats(await readTextOrEmpty(ctx.adapter.fs, statsPath(root))) : null;
}

/** Adds words, or takes them away, to the day's record of the book that is open now. */
export function recordWritingDelta(ctx: ProjectContext, delta: number, source: WritingSource = "ai"): Promise<void> {
  return recordBookWords(ctx, ctx.projectRoot, delta, source);
}

/** The same for a book that may no longer be the open one. */
export async function recordBookWords(
  ctx: ProjectContext,
  root: string | undefined,
  delta: number,
  source: WritingSource,
): Promise<void> {
  if (!root || delta === 0) return;
  const add = (text: string) =>
    serializeWritingStats(addWritingDelta(parseWritingStats(text), delta, Date.now(), source));
  await updateTextFile(ctx.adapter.fs, statsPath(root), add).catch(() => {});
}

export function recordManualEditDelta(ctx: ProjectContext, before: string, after: string): Promise<void> {
  return recordWritingDelta(ctx, chapterWords(after) - chapterWords(before), "manual");
}

/** The line that carries a chapter's id is no text of the author's. */
function chapterWords(text: string): number {
  return countWords(stripChapterIdMarker(text));
}
