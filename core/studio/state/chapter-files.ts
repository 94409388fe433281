/** Which file holds each chapter of the outline. Asked for by many parts of the state, and found out once for all. */
import { chapterWordCount } from "../../../src/platform/book/chapter-cache.ts";
import type { ChapterFile } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { ownChapterFiles } from "../../chapters/written-chapters.ts";

export interface BookChapters {
  /** By the chapter's number in the outline; only chapters that have a file. */
  files: ReadonlyMap<number, ChapterFile>;
  /** Those whose text is not blank. */
  written: ReadonlySet<number>;
  words: ReadonlyMap<number, number>;
  totalWords: number;
  /** The last written chapter; 0 before the first. */
  current: number;
}

export function matchChapterFiles(project: Project, listed: readonly ChapterFile[]): BookChapters {
  const files = new Map([...ownChapterFiles(project, listed)].map(([{ index }, file]) => [index, file]));
  const written = new Set([...files].filter(([, { content }]) => content.trim() !== "").map(([index]) => index));
  const words = new Map([...files].map(([index, file]) => [index, chapterWordCount(project, file)]));
  const totalWords = [...written].reduce((sum, index) => sum + (words.get(index) ?? 0), 0);
  return { files, written, words, totalWords, current: Math.max(0, ...written) };
}
