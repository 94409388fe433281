/**
 * A change of many chapters in a row. A phone takes some ten steps for each, and one after another they would take minutes
 * for a long book: what needn't wait for the author's text goes side by side, in portions.
 */
import { inSlice } from "../../../core/text/long-work.ts";
import { isMissingFileError } from "../file-store.ts";
import { inGroups } from "../side-by-side.ts";
import { requireChapterSnapshot, type SnapshotReason } from "./chapter-history.ts";
import { type ChapterFile, changedChapter, writeChangedChapter } from "./chapter-store.ts";
import { inChapterTurn } from "./chapter-turns.ts";
import type { Project } from "./project.ts";
import { readTextsSettled } from "./read-cache.ts";

/** The author's own saves wait for a portion, and so does his word to stop. */
const CHAPTERS_PER_PORTION = 16;

export interface ChapterChanges {
  /** Gets the text that the file holds at this moment, id line included. Without an answer the chapter stays. */
  change(raw: string, file: ChapterFile): string | undefined;
  /** Goes with the version that is kept of each old text. */
  reason: SnapshotReason;
  /** Asked before each write; what it throws ends the work. */
  requireWritable(): void;
  /** After each chapter, in their order. */
  onDone(file: ChapterFile, isWritten: boolean): void;
  /** What is said of a chapter whose file is gone. */
  describeMissing(file: ChapterFile): string;
  signal?: AbortSignal | undefined;
}

/** Ends at the first chapter that can't be changed, or when the signal says so: those before it stay changed. */
export async function changeChapterTexts(
  project: Project,
  files: readonly ChapterFile[],
  changes: ChapterChanges,
): Promise<void> {
  for (const portion of inGroups(files, CHAPTERS_PER_PORTION)) {
    if (changes.signal?.aborted) return;
    await inChapterTurn(project, () => changePortion(project, portion, changes));
  }
}

async function changePortion(
  project: Project,
  files: readonly ChapterFile[],
  { change, reason, requireWritable, onDone, describeMissing }: ChapterChanges,
): Promise<void> {
  const { fs, root } = project;
  const texts = await readTextsSettled(
    fs,
    files.map(({ path }) => path),
  );
  const plan = async (file: ChapterFile, read: PromiseSettledResult<string> | undefined) => {
    if (read?.status !== "fulfilled") {
      const cause: unknown = read?.reason;
      throw isMissingFileError(cause) ? new Error(describeMissing(file), { cause }) : cause;
    }
    const changed = await inSlice(() => changedChapter(project, file, read.value, (raw) => change(raw, file)));
    if (changed) await requireChapterSnapshot(fs, root, { ...changed.version, reason });
    return changed;
  };
  // What fails is told when its chapter's turn comes: those before it are written all the same.
  const plans = await Promise.allSettled(files.map((file, at) => plan(file, texts[at])));
  for (const [at, file] of files.entries()) {
    const planned = plans[at];
    if (planned?.status !== "fulfilled") throw planned?.reason;
    if (planned.value) {
      requireWritable();
      await writeChangedChapter(project, file, planned.value);
    }
    onDone(file, planned.value !== undefined);
  }
}
