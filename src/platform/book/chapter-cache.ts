/** Chapter texts as last read, so that looking at a book of 2,000 chapters reads only the changed ones. */
import { readChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import { countWords } from "../../../core/text/word-count.ts";
import type { BookFolder } from "./project.ts";
import { type ListedFile, ReadCache } from "./read-cache.ts";

export interface CachedChapter {
  /** The text without the line that carries the chapter's id. */
  readonly content: string;
  /** "" when the file carries none. */
  readonly id: string;
}

const cache = new ReadCache<CachedChapter>((raw) => {
  const marked = readChapterIdMarker(raw);
  return marked ? { content: marked.body, id: marked.id } : { content: raw, id: "" };
});
const wordCounts = new WeakMap<CachedChapter, number>();

export function readCachedChapters(
  { fs }: BookFolder,
  files: readonly ListedFile[],
): Promise<PromiseSettledResult<CachedChapter>[]> {
  return cache.read(fs, files);
}

/** Counted once for as long as the chapter's text stays what it is. */
export function chapterWordCount({ fs }: BookFolder, chapter: { path: string; content: string }): number {
  const cached = cache.known(fs, chapter.path);
  if (cached?.content !== chapter.content) return countWords(chapter.content);
  let words = wordCounts.get(cached);
  if (words === undefined) {
    words = countWords(cached.content);
    wordCounts.set(cached, words);
  }
  return words;
}

/** For whoever writes a chapter's file without the chapter store: after the write, never before it. */
export function invalidateProjectChapter({ fs }: BookFolder, path: string): void {
  cache.drop(fs, path);
}

/** For whoever rearranges many chapter files. */
export function clearChapterCache({ fs }: BookFolder): void {
  cache.clear(fs);
}

/** Drops the chapters below a folder that are not among the live paths. */
export function pruneChapterCache({ fs }: BookFolder, folder: string, live: ReadonlySet<string>): void {
  cache.prune(fs, `${folder}/`, live);
}
