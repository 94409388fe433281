/**
 * Records words as they are written. The statistics never stop a save: a recording that fails is skipped, and one that
 * can't read the record leaves it alone.
 */
import type { BookFolder } from "../../../src/platform/book/project.ts";
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { readTextOrEmpty } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { STATS_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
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

/** Adds words, or takes them away, to the day's record. */
export async function recordWritingDelta(
  { fs, root }: BookFolder,
  delta: number,
  source: WritingSource,
): Promise<void> {
  if (delta === 0) return;
  const add = (text: string) =>
    serializeWritingStats(addWritingDelta(parseWritingStats(text), delta, Date.now(), source));
  await updateTextFile(fs, statsPath(root), add).catch(() => {});
}
