/** Writes the certain fixes into chapters. The text of each chapter is the one in its file at that moment. */
import { isTaskLockHeld } from "../../../core/ai/task-lock.ts";
import { stripChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import { changeChapterTexts } from "../../platform/book/chapter-changes.ts";
import { type ChapterFile, changeChapterText } from "../../platform/book/chapter-store.ts";
import type { Project } from "../../platform/book/project.ts";
import { isFileMissing } from "../../platform/book/text-files.ts";
import { proofreadBook, proofreadChapter } from "./proofread-book.ts";

/** Asked before each write: a task may begin while a whole book is being changed. */
export function requireNoTask(): void {
  if (isTaskLockHeld()) throw new Error("有任务正在进行中（生成/批量/问答），请等它结束后再修复或排版。");
}

const describeMissing = ({ index }: ChapterFile) => `第${index}章没有正文文件可校对。`;

/** How many places were fixed. A chapter that needs nothing isn't written. */
export async function fixProofreadChapter(project: Project, file: ChapterFile): Promise<number> {
  requireNoTask();
  let fixCount = 0;
  const fix = (raw: string) => {
    requireNoTask();
    const result = proofreadChapter(stripChapterIdMarker(raw));
    fixCount = result.fixCount;
    return fixCount > 0 ? result.fixed : undefined;
  };
  try {
    await changeChapterText(project, file, fix, "proofread");
  } catch (error) {
    if (!(await isFileMissing(project.fs, file.path))) throw error;
    throw new Error(describeMissing(file), { cause: error });
  }
  return fixCount;
}

/** A long book takes a while: the author sees how far it is, and may stop it. */
export interface LongChange {
  report?: (done: number, total: number) => void;
  signal?: AbortSignal;
}

/** `left` chapters were not reached before the author stopped it. A failure ends it: the chapters before it stay fixed. */
export async function fixProofreadBook(
  project: Project,
  { report, signal }: LongChange = {},
): Promise<{ chapters: number; fixes: number; left: number }> {
  requireNoTask();
  const rough = (await proofreadBook(project)).chapters.filter(({ counts }) => counts.fixable > 0);
  const fixed = { chapters: 0, fixes: 0, left: rough.length };
  const found = new Map<ChapterFile, number>();
  await changeChapterTexts(
    project,
    rough.map(({ file }) => file),
    {
      reason: "proofread",
      signal,
      requireWritable: requireNoTask,
      describeMissing,
      change: (raw, file) => {
        const result = proofreadChapter(stripChapterIdMarker(raw));
        found.set(file, result.fixCount);
        return result.fixCount > 0 ? result.fixed : undefined;
      },
      onDone: (file, isWritten) => {
        if (isWritten) fixed.chapters++;
        fixed.fixes += found.get(file) ?? 0;
        fixed.left--;
        report?.(rough.length - fixed.left, rough.length);
      },
    },
  );
  return fixed;
}
