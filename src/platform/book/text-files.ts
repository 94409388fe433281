/** Text files below a book or the shared materials: read many at once, read again only when changed, changed in turn. */
import { compactTimestamp } from "../../../core/text/dates.ts";
import { type FileStore, isMissingFileError, readTextForUpdate, readTextOrEmpty } from "../file-store.ts";
import { enqueueByKey } from "../keyed-queue.ts";
import { META_DIR } from "../project-layout.ts";
import { joinPath } from "../store-paths.ts";
import type { BookFolder } from "./project.ts";
import { type ListedFile, ReadCache, readTextsSettled } from "./read-cache.ts";

/** A cached text. The object stays the same as long as the text does, so what is derived from it can hang on it. */
export interface CachedText {
  readonly text: string;
}

const cache = new ReadCache<CachedText>((text) => ({ text }));

/** Fails when the device can't tell. A folder of that name is no file. */
export async function isFileMissing(fs: FileStore, path: string): Promise<boolean> {
  try {
    await fs.readFile(path);
    return false;
  } catch (error) {
    if (isMissingFileError(error)) return true;
    throw error;
  }
}

/** In the order of the paths; "" for a text that can't be read. Never write back what this returned. */
export async function readTextsOrEmpty(fs: FileStore, paths: readonly string[]): Promise<string[]> {
  const texts = await readTextsSettled(fs, paths);
  return texts.map((text) => (text.status === "fulfilled" ? text.value : ""));
}

/** In the order of the files; one that can't be read just now is empty this once. */
export async function readCachedTexts(fs: FileStore, files: readonly ListedFile[]): Promise<CachedText[]> {
  const texts = await cache.read(fs, files);
  return texts.map((text) => (text.status === "fulfilled" ? text.value : { text: "" }));
}

/** For whoever writes a file without the functions below: after the write, never before it. */
export function invalidateTextCache(fs: FileStore, path: string): void {
  cache.drop(fs, path);
}

export function pruneTextCache(fs: FileStore, prefix: string, live: ReadonlySet<string>): void {
  cache.prune(fs, prefix, live);
}

/**
 * Reads a file, changes its text and writes it back; a change to the same file waits for the one before it. A file that
 * is there but can't be read fails the call. Returns what the file now holds.
 */
export function updateTextFile(fs: FileStore, path: string, change: (text: string) => string): Promise<string> {
  return enqueueByKey(path, async () => {
    const before = await readTextForUpdate(fs, path);
    const after = change(before);
    if (after !== before) await writeAndForget(fs, path, after);
    return after;
  });
}

/** "" for a file that can't be read. */
export async function readProjectFile(book: BookFolder, path: string): Promise<string> {
  return readTextOrEmpty(book.fs, bookPath(book, path));
}

export async function writeProjectFile(book: BookFolder, path: string, text: string): Promise<void> {
  await writeTextFile(book.fs, bookPath(book, path), text);
}

/** Waits for changes under way: one that read the old text must not write it back over this one. */
export function writeTextFile(fs: FileStore, path: string, text: string): Promise<void> {
  return enqueueByKey(path, () => writeAndForget(fs, path, text));
}

async function writeAndForget(fs: FileStore, path: string, text: string): Promise<void> {
  try {
    await fs.writeFile(path, text);
  } finally {
    // A failed write may have reached the file all the same.
    invalidateTextCache(fs, path);
  }
}

/** Keeps the text of a damaged machine file before a new one takes its place: somebody may still be able to mend it. */
export async function keepDamagedText(
  fs: Pick<FileStore, "writeFile">,
  root: string,
  name: string,
  text: string,
): Promise<void> {
  await fs.writeFile(joinPath(root, META_DIR, `${name}-damaged-${compactTimestamp()}.json`), text);
}

/** Book-relative paths may come from a book's own files, and those from anywhere: none leaves the book's folder. */
export function bookPath(book: BookFolder, path: string): string {
  if (/^[\\/]/.test(path) || path.split(/[\\/]/).includes("..")) throw new Error(`非法路径：${path}`);
  return joinPath(book.root, path);
}
