/** Writes the certain fixes into chapters. The text of each chapter is the one in its file at that moment. */
import { isTaskLockHeld } from "../../../core/ai/task-lock.ts";
import { stripChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import { type ChapterFile, changeChapterText } from "../../platform/book/chapter-store.ts";
import type { Project } from "../../platform/book/project.ts";
import { isFileMissing } from "../../platform/book/text-files.ts";
import { proofreadBook, proofreadChapter } from "./proofread-book.ts";

/** Asked before each write: a task may begin while a whole book is being changed. */
export function requireNoTask(): void {
  if (isTaskLockHeld()) throw new Error("有任务正在进行中（生成/批量/问答），请等它结束后再修复或排版。");
}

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
    throw new Error(`第${file.index}章没有正文文件可校对。`, { cause: error });
  }
  return fixCount;
}

/** Told after each chapter: a long book takes a while. */
export type ReportProgress = (done: number, total: number) => void;

/** A failure ends it: the chapters before it stay fixed. */
export async function fixProofreadBook(
  project: Project,
  report: ReportProgress = () => {},
): Promise<{ chapters: number; fixes: number }> {
  requireNoTask();
  const fixed = { chapters: 0, fixes: 0 };
  const rough = (await proofreadBook(project)).chapters.filter(({ counts }) => counts.fixable > 0);
  for (const [at, { file }] of rough.entries()) {
    const fixes = await fixProofreadChapter(project, file);
    if (fixes > 0) fixed.chapters++;
    fixed.fixes += fixes;
    report(at + 1, rough.length);
  }
  return fixed;
}
