/** A book as one zip: every file of its folder under its own path, so that any computer can open it. */
import { compareChinese } from "../../../core/text/collation.ts";
import { listSnapshotTree, parseSnapshotEntries } from "../book/chapter-history.ts";
import { whileNothingMoves } from "../book/chapter-turns.ts";
import { readTextsSettled } from "../book/read-cache.ts";
import { type FileStore, isMissingFileError } from "../file-store.ts";
import { CHAPTER_HISTORY_DIR, META_DIR, PENDING_ARCHIVE_PREFIX } from "../project-layout.ts";
import { inGroups } from "../side-by-side.ts";
import { joinPath } from "../store-paths.ts";
import { type Bytes, createZipWriter } from "./zip-writer.ts";

/** Texts in memory at once. A book has thousands of small ones, and each read takes its time. */
const TEXTS_PER_READ = 256;
const FOLDERS_AT_ONCE = 8;

/** Every file below the folder, relative to it. */
async function listTreeFiles(fs: FileStore, folder: string): Promise<string[]> {
  const files: string[] = [];
  const walk = async (inside: string): Promise<void> => {
    const versions = inside === CHAPTER_HISTORY_DIR ? await listSnapshotTree(fs, folder) : undefined;
    const subfolders: string[] = [];
    for (const { name, isDirectory } of await fs.readDir(joinPath(folder, inside))) {
      const path = joinPath(inside, name);
      const names = versions?.get(name);
      // A folder that holds nothing but versions, as nearly all do, needs no listing of its own.
      if (names && parseSnapshotEntries(name, names).length === names.length) {
        files.push(...names.map((version) => joinPath(path, version)));
      } else (isDirectory ? subfolders : files).push(path);
    }
    for (const group of inGroups(subfolders, FOLDERS_AT_ONCE)) await Promise.all(group.map(walk));
  };
  await walk("");
  return files.sort(compareChinese);
}

/** Hands the zip to the sink chunk by chunk and waits for it: the book never stands in memory whole. */
export function streamProjectBackup(
  fs: FileStore,
  root: string,
  sink: (chunks: readonly Bytes[]) => void | Promise<void>,
): Promise<void> {
  return whileNothingMoves({ fs, root }, () => writeBackup(fs, root, sink));
}

async function writeBackup(
  fs: FileStore,
  root: string,
  sink: (chunks: readonly Bytes[]) => void | Promise<void>,
): Promise<void> {
  const writer = createZipWriter();
  for (const names of inGroups(await listTreeFiles(fs, root), TEXTS_PER_READ)) {
    const texts = await readTextsSettled(
      fs,
      names.map((name) => joinPath(root, name)),
    );
    for (const [index, name] of names.entries()) {
      const text = texts[index];
      if (text?.status !== "fulfilled") {
        // A book without one of its files is no backup. Only versions and drafts come and go while the author works.
        if (isMissingFileError(text?.reason) && isTransient(name)) continue;
        throw text?.reason;
      }
      await sink(writer.add({ name, data: new TextEncoder().encode(text.value) }));
    }
  }
  await sink(writer.finish());
}

function isTransient(name: string): boolean {
  return name.startsWith(`${META_DIR}/`) || name.startsWith(PENDING_ARCHIVE_PREFIX);
}
