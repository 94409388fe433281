/**
 * What was made of the texts that a file store gave, kept for as long as the folder listing shows the same modification
 * time. The browser store's listings show none: there an entry is good until the file's writer drops it, which he does
 * after his write.
 */
import type { FileStore } from "../file-store.ts";
import { mapSideBySide } from "../side-by-side.ts";

/** A file as its folder's listing shows it. */
export interface ListedFile {
  path: string;
  mtime?: number;
}

interface StoreEntries<Value> {
  known: Map<string, { mtime: number | undefined; value: Value }>;
  /** The newest read under way of each file. */
  reading: Map<string, symbol>;
}

const READS_AT_ONCE = 8;

/** Each text, or why it can't be had; in one call where the store can. Results stand in the order of the paths. */
export async function readTextsSettled(
  fs: FileStore,
  paths: readonly string[],
): Promise<PromiseSettledResult<string>[]> {
  const batch = await readBatch(fs, paths);
  return mapSideBySide(paths, READS_AT_ONCE, async (path, at): Promise<PromiseSettledResult<string>> => {
    try {
      // The batch doesn't say why a text is missing; a read of its own does.
      return { status: "fulfilled", value: batch?.[at] ?? (await fs.readFile(path)) };
    } catch (reason) {
      return { status: "rejected", reason };
    }
  });
}

/** The store's own batch read, or undefined when it has none or doesn't answer for every path. */
async function readBatch(fs: FileStore, paths: readonly string[]): Promise<(string | undefined)[] | undefined> {
  if (paths.length === 0) return [];
  try {
    const texts = await fs.readTextMany?.(paths);
    return texts?.length === paths.length ? texts : undefined;
  } catch {
    return undefined;
  }
}

export class ReadCache<Value> {
  /** Gone with their store, never shared between two. */
  readonly #stores = new WeakMap<FileStore, StoreEntries<Value>>();
  readonly #parse: (text: string) => Value;

  constructor(parse: (text: string) => Value) {
    this.#parse = parse;
  }

  /** Reads what isn't known yet, all at once. A failed read is told and never remembered. */
  async read(fs: FileStore, files: readonly ListedFile[]): Promise<PromiseSettledResult<Value>[]> {
    const entries = this.#entriesOf(fs);
    const results: PromiseSettledResult<Value>[] = [];
    const unknown: { file: ListedFile; at: number }[] = [];
    for (const [at, file] of files.entries()) {
      const entry = entries.known.get(file.path);
      const isFresh = entry && (file.mtime === undefined || file.mtime === entry.mtime);
      if (isFresh) results[at] = { status: "fulfilled", value: entry.value };
      else unknown.push({ file, at });
    }
    if (unknown.length === 0) return results;
    const paths = unknown.map(({ file }) => file.path);
    const thisRead = Symbol();
    for (const path of paths) entries.reading.set(path, thisRead);
    const texts = await readTextsSettled(fs, paths);
    for (const [order, { file, at }] of unknown.entries()) {
      const text = texts[order] as PromiseSettledResult<string>;
      // Dropped or read again meanwhile: this may be the text from before a write.
      const isNewest = entries.reading.get(file.path) === thisRead;
      if (isNewest) entries.reading.delete(file.path);
      if (text.status === "rejected") {
        results[at] = text;
        continue;
      }
      const value = this.#parse(text.value);
      if (isNewest) entries.known.set(file.path, { mtime: file.mtime, value });
      results[at] = { status: "fulfilled", value };
    }
    return results;
  }

  /** What is remembered of the file, however old. */
  known(fs: FileStore, path: string): Value | undefined {
    return this.#stores.get(fs)?.known.get(path)?.value;
  }

  drop(fs: FileStore, path: string): void {
    const entries = this.#stores.get(fs);
    entries?.known.delete(path);
    entries?.reading.delete(path);
  }

  /** Drops everything below the prefix that isn't among the live paths. */
  prune(fs: FileStore, prefix: string, live: ReadonlySet<string>): void {
    const entries = this.#stores.get(fs);
    for (const path of [...(entries?.known.keys() ?? []), ...(entries?.reading.keys() ?? [])]) {
      if (path.startsWith(prefix) && !live.has(path)) this.drop(fs, path);
    }
  }

  clear(fs: FileStore): void {
    this.#stores.delete(fs);
  }

  #entriesOf(fs: FileStore): StoreEntries<Value> {
    let entries = this.#stores.get(fs);
    if (!entries) {
      entries = { known: new Map(), reading: new Map() };
      this.#stores.set(fs, entries);
    }
    return entries;
  }
}
