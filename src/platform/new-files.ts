/** Writes many files, as a new book has them. Each write waits for the disk, so they go in portions. */
import type { FileStore, TextFile } from "./file-store.ts";
import { inGroups, settleAll } from "./side-by-side.ts";

export const FILES_PER_PORTION = 512;
/** Where the store writes one file at a time. */
const WRITES_AT_ONCE = 8;

/**
 * No cache hears of it, and no other change to these files waits for it: whoever changes one uses `writeTextFile`. `unseen`
 * are files that count for nothing until all of them are written.
 */
export async function writeNewFiles(
  fs: FileStore,
  files: readonly TextFile[],
  { unseen = false }: { unseen?: boolean } = {},
): Promise<void> {
  const write = (unseen && fs.writeUnseenFile) || fs.writeFile;
  for (const portion of inGroups(files, fs.writeTextMany ? FILES_PER_PORTION : WRITES_AT_ONCE)) {
    if (fs.writeTextMany) {
      await fs.writeTextMany(portion);
      continue;
    }
    await settleAll(portion.map(({ path, text }) => write.call(fs, path, text)));
  }
}
