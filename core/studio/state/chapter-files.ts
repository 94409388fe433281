/** Which file holds each chapter of the outline. Asked for by many parts of the state, and found out once for all. */
import { chapterWordCount } from "../../../src/platform/book/chapter-cache.ts";
import type { ChapterFile } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { CHAPTERS_DIR } from "../../../src/platform/project-layout.ts";
import { chapterIndexFromFileName, joinPath } from "../../../src/platform/store-paths.ts";
import { ownChapterFiles } from "../../chapters/written-chapters.ts";
import { outlineChapters } from "../../project/outline/outline-model.ts";

export interface BookChapters {
  /** By the chapter's number in the outline; only chapters that have a file. */
  files: ReadonlyMap<number, ChapterFile>;
  /** Those whose text is not blank, and those that can't be read just now: nobody is to write them anew. */
  written: ReadonlySet<number>;
  words: ReadonlyMap<number, number>;
  totalWords: number;
  /** The last written chapter; 0 before the first. */
  current: number;
}

/** Fewer texts are there before anybody notices. */
const LONG_BOOK_CHAPTERS = 200;

const glancedAt = new WeakSet<Project>();

/**
 * For the first look at a long book, whose texts take a phone seconds to read: which chapters are written, as far as the
 * names of their files tell. Undefined when the texts are to be read, as they are from the second look on.
 */
export async function glanceAtChapters(project: Project): Promise<BookChapters | undefined> {
  const { fs, root, outline } = project;
  if (!fs.listNames || glancedAt.has(project)) return undefined;
  const names = await fs.listNames(joinPath(root, CHAPTERS_DIR)).catch(() => []);
  if (names.length < LONG_BOOK_CHAPTERS) return undefined;
  glancedAt.add(project);
  const numbers = new Set(names.map(chapterIndexFromFileName));
  const written = new Set(outlineChapters(outline).flatMap(({ index }) => (numbers.has(index) ? [index] : [])));
  return { files: new Map(), written, words: new Map(), totalWords: 0, current: Math.max(0, ...written) };
}

export function matchChapterFiles(project: Project, listed: readonly ChapterFile[]): BookChapters {
  const files = new Map([...ownChapterFiles(project, listed)].map(([{ index }, file]) => [index, file]));
  const isWritten = ({ content, isUnread }: ChapterFile) => isUnread || content.trim() !== "";
  const written = new Set([...files].flatMap(([index, file]) => (isWritten(file) ? [index] : [])));
  const words = new Map([...files].map(([index, file]) => [index, chapterWordCount(project, file)]));
  const totalWords = [...written].reduce((sum, index) => sum + (words.get(index) ?? 0), 0);
  return { files, written, words, totalWords, current: Math.max(0, ...written) };
}
