/** A book as one zip: every file of its folder under its own path, so that any computer can open it. */
import { listSnapshotTree, parseSnapshotEntries } from "../book/chapter-history.ts";
import { whileNothingMoves } from "../book/chapter-turns.ts";
import { readTextsSettled } from "../book/read-cache.ts";
import { type FileStore, isMissingFileError, type TextFile } from "../file-store.ts";
import { CHAPTER_HISTORY_DIR, META_DIR, PENDING_ARCHIVE_PREFIX } from "../project-layout.ts";
import { inGroups } from "../side-by-side.ts";
import { joinPath } from "../store-paths.ts";
import { type Bytes, createZipWriter } from "./zip-writer.ts";

/** Texts in memory at once. A book has thousands of small ones, and each read takes its time. */
const TEXTS_PER_READ = 256;
const FOLDERS_AT_ONCE = 8;

/** Every file below the folder, relative to it, without those below the folder that is left out. */
async function listTreeFiles(fs: FileStore, folder: string, leftOut?: string): Promise<string[]> {
  const files: string[] = [];
  const walk = async (inside: string): Promise<void> => {
    const versions = inside === CHAPTER_HISTORY_DIR ? await listSnapshotTree(fs, folder) : undefined;
    const subfolders: string[] = [];
    for (const { name, isDirectory } of await fs.readDir(joinPath(folder, inside))) {
      const path = joinPath(inside, name);
      if (path === leftOut) continue;
      const names = versions?.get(name);
      // A folder that holds nothing but versions, as nearly all do, needs no listing of its own.
      if (names && parseSnapshotEntries(name, names).length === names.length) {
        files.push(...names.map((version) => joinPath(path, version)));
      } else (isDirectory ? subfolders : files).push(path);
    }
    for (const group of inGroups(subfolders, FOLDERS_AT_ONCE)) await Promise.all(group.map(walk));
  };
  await walk("");
  return files.sort();
}

/**
 * Hands the zip to the sink piece by piece and waits for it: the book never stands in memory whole. Once the sink has
 * answered, other data takes the place of the piece, so what it keeps it copies.
 */
export function streamProjectBackup(
  fs: FileStore,
  root: string,
  sink: (chunks: readonly Bytes[]) => void | Promise<void>,
): Promise<void> {
  return whileNothingMoves({ fs, root }, async () => {
    const writer = createZipWriter();
    for await (const files of oneAhead(readBook(fs, root))) {
      for (const piece of writer.addTexts(files)) await sink([piece]);
    }
    await sink(writer.finish());
  });
}

/** Portion by portion, under the names that the files have in the book. */
async function* readBook(fs: FileStore, root: string): AsyncGenerator<TextFile[]> {
  const { readNextBelow } = fs;
  const names = await listTreeFiles(fs, root, readNextBelow && CHAPTER_HISTORY_DIR);
  for (const portion of inGroups(names, TEXTS_PER_READ)) yield readFiles(fs, root, portion);
  if (!readNextBelow) return;
  // Nineteen of twenty files are versions. They come and go, so none has to be there, and nobody lists them first.
  const history = joinPath(root, CHAPTER_HISTORY_DIR);
  for (let last: string | undefined; ; ) {
    const files = await readNextBelow.call(fs, history, last);
    last = files.at(-1)?.path;
    if (last === undefined) return;
    yield files.map(({ path, text }) => ({ path: path.slice(root.length + 1), text }));
  }
}

async function readFiles(fs: FileStore, root: string, names: readonly string[]): Promise<TextFile[]> {
  const texts = await readTextsSettled(
    fs,
    names.map((name) => joinPath(root, name)),
  );
  return names.flatMap((path, at) => {
    const text = texts[at];
    if (text?.status === "fulfilled") return [{ path, text: text.value }];
    // A book without one of its files is no backup. Only versions and drafts come and go while the author works.
    if (isMissingFileError(text?.reason) && isTransient(path)) return [];
    throw text?.reason;
  });
}

function isTransient(name: string): boolean {
  return name.startsWith(`${META_DIR}/`) || name.startsWith(PENDING_ARCHIVE_PREFIX);
}

/** Has the next item on its way while the one before is in use. */
async function* oneAhead<Item>(items: AsyncGenerator<Item>): AsyncGenerator<Item> {
  const begin = () => {
    const next = items.next();
    // Told to whoever asks for it, if anybody still does.
    next.catch(() => {});
    return next;
  };
  for (let next = begin(); ; ) {
    const { done, value } = await next;
    if (done) return;
    next = begin();
    yield value;
  }
}
