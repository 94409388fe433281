/** Writes the many files of a new book. Each write waits for the disk, so they go in portions. */
import type { FileStore, TextFile } from "./file-store.ts";
import { inGroups } from "./side-by-side.ts";

export const FILES_PER_PORTION = 512;
/** Where the store writes one file at a time. */
const WRITES_AT_ONCE = 8;

/** Nothing may be known or in use of these files yet: whoever changes one uses `writeTextFile`. */
export async function writeNewFiles(fs: FileStore, files: readonly TextFile[]): Promise<void> {
  for (const portion of inGroups(files, fs.writeTextMany ? FILES_PER_PORTION : WRITES_AT_ONCE)) {
    if (fs.writeTextMany) {
      await fs.writeTextMany(portion);
      continue;
    }
    // All have to settle: a write still under way would bring back part of a folder that is cleaned up.
    const writes = await Promise.allSettled(portion.map(({ path, text }) => fs.writeFile(path, text)));
    const failed = writes.find((write) => write.status === "rejected");
    if (failed) throw failed.reason;
  }
}
