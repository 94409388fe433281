/** Typesets the whole book in two steps: what would change, and, once the author has seen it, the change itself. */
import { stripChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import { pauseWhenDue } from "../../../core/text/long-work.ts";
import { countWords } from "../../../core/text/word-count.ts";
import { type ChapterFile, changeChapterText } from "../../platform/book/chapter-store.ts";
import type { Project } from "../../platform/book/project.ts";
import { isFileMissing } from "../../platform/book/text-files.ts";
import { numberedChapters } from "../book-chapters.ts";
import { type ReportProgress, requireNoTask } from "./fix-chapters.ts";
import { type TypesetOptions, type TypesetResult, typesetText } from "./typeset-text.ts";

export interface TypesetChapter {
  /** Its content is the text that the preview began with. */
  file: ChapterFile;
  after: string;
  wordsBefore: number;
  wordsAfter: number;
  changes: TypesetResult["changes"];
}

export interface TypesetPlan {
  /** Those that would change, in order. */
  chapters: TypesetChapter[];
  totalChanges: number;
  /** The part of them that proofreading makes. */
  totalPunctuationFixes: number;
}

export async function planTypeset(project: Project, options: TypesetOptions): Promise<TypesetPlan> {
  const plan: TypesetPlan = { chapters: [], totalChanges: 0, totalPunctuationFixes: 0 };
  for (const file of await numberedChapters(project)) {
    await pauseWhenDue();
    const { text: after, changes, changed } = typesetText(file.content, options);
    if (!changed) continue;
    plan.chapters.push({ file, after, changes, wordsBefore: countWords(file.content), wordsAfter: countWords(after) });
    for (const { kind, count } of changes) {
      plan.totalChanges += count;
      if (kind === "punctuation") plan.totalPunctuationFixes += count;
    }
  }
  return plan;
}

/**
 * How many chapters were written. Stops at the first one that is no longer as the preview showed it: what was written
 * before it stays.
 */
export async function applyTypeset(
  project: Project,
  { chapters }: TypesetPlan,
  report: ReportProgress = () => {},
): Promise<number> {
  requireNoTask();
  for (const [at, { file, after }] of chapters.entries()) {
    const { index, content } = file;
    const change = (raw: string) => {
      requireNoTask();
      const text = raw.replace(/^\uFEFF/, "");
      if (raw !== content && text !== content && stripChapterIdMarker(text) !== content) {
        throw new Error(`第${index}章在预览后已被改动，排版未应用（避免覆盖新内容）。请返回重新扫描。`);
      }
      return after;
    };
    try {
      await changeChapterText(project, file, change, "typeset");
    } catch (error) {
      if (!(await isFileMissing(project.fs, file.path))) throw error;
      throw new Error(`第${index}章文件已不存在，排版未应用。请返回重新扫描。`, { cause: error });
    }
    report(at + 1, chapters.length);
  }
  return chapters.length;
}
