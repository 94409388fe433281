/** The scan results of the open book: one cache at a time, and a copy in the book's folder for the next start. */
import { isFileMissing, writeProjectFile } from "../../../src/platform/book/text-files.ts";
import type { FileStore } from "../../../src/platform/file-store.ts";
import { enqueueByKey } from "../../../src/platform/keyed-queue.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { PROJECT_META_FILE, SCAN_CACHE_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { ScanCache } from "./scan-cache.ts";
import { parseScanCacheSnapshot, type ScanSnapshot, type ScanStamp, writeScanSnapshot } from "./scan-snapshot.ts";

const SAVE_GAP_MS = 2000;
/** In characters of the file. */
const SCAN_CACHE_SIZE_CAP = 2_097_152;

let current: { root: string; cache: ScanCache } | undefined;

/** The first caller after a change of books also gets the stored results, and restores them before he scans. */
export function scanCacheFor(
  ctx: ProjectContext,
  root: string,
): { cache: ScanCache; pendingRestore?: Promise<ScanSnapshot | undefined> } {
  if (current?.root === root) return { cache: current.cache };
  // Somebody may still be asking for a book that was just left: the open one's scans go on.
  if (ctx.projectRoot === root) current?.cache.stop();
  const cache = new ScanCache();
  current = { root, cache };
  return { cache, pendingRestore: loadSnapshot(ctx.adapter.fs, root) };
}

async function loadSnapshot(fs: FileStore, root: string): Promise<ScanSnapshot | undefined> {
  try {
    return parseScanCacheSnapshot(await fs.readFile(joinPath(root, SCAN_CACHE_FILE)));
  } catch {
    return undefined;
  }
}

/** What was last stored of a cache. A cache opened anew counts from the start again, so this belongs to it alone. */
const lastSaves = new WeakMap<ScanCache, { revision: number; time: number }>();

/** Writes what is new, not more often than every two seconds. True when it was written. */
export async function saveScanCache(
  fs: FileStore,
  root: string,
  cache: ScanCache,
  stamp: ScanStamp,
  { maxBytes = SCAN_CACHE_SIZE_CAP }: { maxBytes?: number } = {},
): Promise<boolean> {
  const last = lastSaves.get(cache);
  const now = performance.now();
  if (cache.revision <= (last?.revision ?? 0) || (last && now - last.time < SAVE_GAP_MS)) return false;
  const { revision } = cache;
  lastSaves.set(cache, { revision, time: now });
  try {
    const text = await writeScanSnapshot(cache.toSnapshot(stamp), maxBytes);
    const record = joinPath(root, PROJECT_META_FILE);
    // The author may delete the book meanwhile: its folder must not come back. Deleting it waits for the record's turn.
    const isWritten = await enqueueByKey(record, async () => {
      if (await isFileMissing(fs, record)) return false;
      await writeProjectFile({ fs, root }, SCAN_CACHE_FILE, text);
      return true;
    });
    if (isWritten) return true;
  } catch {
    // The next scan that finds something tries again.
  }
  if (last) lastSaves.set(cache, last);
  else lastSaves.delete(cache);
  return false;
}
