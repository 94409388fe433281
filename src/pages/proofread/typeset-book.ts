/** Typesets the whole book in two steps: what would change, and, once the author has seen it, the change itself. */
import { stripChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import { pauseWhenDue } from "../../../core/text/long-work.ts";
import { countWords } from "../../../core/text/word-count.ts";
import { changeChapterTexts } from "../../platform/book/chapter-changes.ts";
import type { ChapterFile } from "../../platform/book/chapter-store.ts";
import type { Project } from "../../platform/book/project.ts";
import { numberedChapters } from "../book-chapters.ts";
import { type LongChange, requireNoTask } from "./fix-chapters.ts";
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
 * How many chapters were written. Stops when the author says so, and at the first chapter that is no longer as the preview
 * showed it: what was written before stays.
 */
export async function applyTypeset(
  project: Project,
  { chapters }: TypesetPlan,
  { report, signal }: LongChange = {},
): Promise<number> {
  requireNoTask();
  const texts = new Map(chapters.map(({ file, after }) => [file, after]));
  let done = 0;
  await changeChapterTexts(project, [...texts.keys()], {
    reason: "typeset",
    signal,
    requireWritable: requireNoTask,
    describeMissing: ({ index }) => `第${index}章文件已不存在，排版未应用。请返回重新扫描。`,
    change: (raw, file) => {
      const { index, content } = file;
      const text = raw.replace(/^\uFEFF/, "");
      if (raw !== content && text !== content && stripChapterIdMarker(text) !== content) {
        throw new Error(`第${index}章在预览后已被改动，排版未应用（避免覆盖新内容）。请返回重新扫描。`);
      }
      return texts.get(file);
    },
    onDone: () => {
      done++;
      report?.(done, chapters.length);
    },
  });
  return done;
}
