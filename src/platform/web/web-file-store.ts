/**
 * Files in the browser's database. A file is the record "f:<path>" with its text; a folder is the record "d:<path>".
 * Each operation is one transaction, so it happens whole or not at all.
 */
import { compareChinese } from "../../../core/text/collation.ts";
import type { DirEntry, FileMove, FileStore, TextFile } from "../file-store.ts";
import { isMoveLossy } from "../store-paths.ts";
import { addToListings, forgetListings, knownListing, listingKeeper } from "./long-listings.ts";
import { tellOtherWindows } from "./other-windows.ts";
import { ENTRIES_STORE, idbRequest, withStore } from "./web-database.ts";

/**
 * Both are two characters long, and `moveFiles` relies on it when it cuts either of them off by
 * the length of the first.
 */
const KEY_KINDS = ["f:", "d:"] as const;
type KeyKind = (typeof KEY_KINDS)[number];

/** Keys are fetched in portions, so that a listing can jump over what lies deeper; larger ones where there was little to jump. */
const KEYS_PER_PORTION = 256;
/**
 * Reached after four doublings from 256, and the most keys one request brings into memory.
 */
const MOST_KEYS_PER_PORTION = 4096;

/**
 * Bounds how many texts `readNextBelow` holds at once.
 */
const FILES_PER_PORTION = 256;

function fileEntryKey(path: string): string {
  return `f:${path}`;
}

function dirMarkerKey(path: string): string {
  return `d:${path}`;
}

/** The path without "/" at its ends; one that climbs is refused before the database is touched. */
function trimPath(path: string): string {
  // Only whole segments count: "a/../b" is refused, "a..b" is a name like others.
  if (path.split("/").includes("..")) throw new Error(`非法路径：${path}`);
  return path.replace(/^\/+|\/+$/g, "");
}

/**
 * The root can't be a file: "" and "/" pass `trimPath` but are refused here.
 */
function filePath(path: string): string {
  const target = trimPath(path);
  if (target === "") throw new Error(`非法路径：${path}`);
  return target;
}

/** Every folder above the path, shortest first. */
function ancestorDirs(path: string): string[] {
  const segments = path.split("/");
  // "a/b/c.md" gives "a" and "a/b"; a name without "/" gives nothing, as the root has no marker.
  return segments.slice(1).map((_, index) => segments.slice(0, index + 1).join("/"));
}

/** All keys of one kind that begin with the path and "/"; "0" is the character behind "/", ";" the one behind ":". */
function subtreeKeys(kind: KeyKind, path: string): IDBKeyRange {
  // For "f:" and "a" the range runs from "f:a/" up to, but without, "f:a0", so "f:ab.md" stays
  // outside. So does the record of the path itself: whoever deletes or moves a folder has to treat
  // its marker separately.
  return path === ""
    ? IDBKeyRange.bound(kind, `${kind[0]};`, false, true)
    : IDBKeyRange.bound(`${kind}${path}/`, `${kind}${path}0`, false, true);
}

function putFolders(store: IDBObjectStore, paths: Iterable<string>): void {
  for (const path of paths) store.put("", dirMarkerKey(path));
}

function putFiles(store: IDBObjectStore, files: readonly TextFile[]): void {
  // The set puts a folder shared by many files only once. Every folder needs its marker, since
  // `readDir` and `requireFolder` know folders by nothing else.
  putFolders(store, new Set(files.flatMap(({ path }) => ancestorDirs(path))));
  for (const { path, text } of files) store.put(text, fileEntryKey(path));
}

/**
 * Paths below the folder, relative to it, down to `depth` levels: the cost follows these, not all that lies below. With a
 * `beginning`, only those that begin so.
 */
async function pathsBelow(
  store: IDBObjectStore,
  kind: KeyKind,
  folder: string,
  depth: number,
  beginning = "",
): Promise<string[]> {
  const prefix = folder === "" ? kind : `${kind}${folder}/`;
  const whole = beginning
    ? IDBKeyRange.bound(prefix + beginning, `${prefix}${beginning}\uffff`)
    : subtreeKeys(kind, folder);
  const paths: string[] = [];
  let range = whole;
  let portion = KEYS_PER_PORTION;
  for (;;) {
    const keys = (await idbRequest(store.getAllKeys(range, portion))) as string[];
    const found = paths.length;
    for (const key of keys) {
      const path = firstSegments(key.slice(prefix.length), depth);
      // Compares neighbours only. "-" sorts before "/", so the keys "a", "a-b", "a/c" give "a"
      // twice at depth 1; callers therefore gather the results in sets.
      if (path !== paths.at(-1)) paths.push(path);
    }
    const last = keys.at(-1);
    // A portion that isn't full has reached the end of the range. Where the last one is exactly
    // full, one more request comes back empty.
    if (last === undefined || keys.length < portion) return paths;
    // Two or more new paths in a portion double the next one. One or none means that most keys lay
    // too deep, and the size falls back to 256, so that little is fetched before the next jump.
    portion = paths.length > found + 1 ? Math.min(portion * 2, MOST_KEYS_PER_PORTION) : KEYS_PER_PORTION;
    // With depth 1 at the root, the last key "f:a/b/c.md" gives "f:a", and the search goes on at
    // "f:a0", behind all that lies in "a". The last key "f:a.md" gives itself, and the search goes
    // on just behind it.
    const reached = prefix + firstSegments(last.slice(prefix.length), depth);
    // Ended inside a folder that lies too deep: go on behind that folder.
    range =
      reached === last
        ? IDBKeyRange.bound(last, whole.upper, true, true)
        : IDBKeyRange.bound(`${reached}0`, whole.upper, false, true);
  }
}

/** All keys of one kind from the first of the paths to the last, sorted: one look costs less than one at each. */
async function keysAmong(store: IDBObjectStore, kind: KeyKind, paths: readonly string[]): Promise<string[]> {
  // Must stay the plain sort: it orders by code units, as IndexedDB orders its string keys. In
  // another order, first and last might not enclose the rest.
  const sorted = [...paths].sort();
  const [first, last] = [sorted[0], sorted.at(-1)];
  if (first === undefined) return [];
  return (await idbRequest(store.getAllKeys(IDBKeyRange.bound(kind + first, kind + last)))) as string[];
}

/**
 * Answers in the order of the keys, with `undefined` where there is no record.
 */
function valuesAt(store: IDBObjectStore, keys: readonly string[]): Promise<unknown[]> {
  return Promise.all(keys.map((key) => idbRequest<unknown>(store.get(key))));
}

/**
 * `present` are the sorted keys of that stretch of the store. Whatever stands in a row goes at once: one by one, deletions
 * take longer than all the rest of a move.
 */
function deleteAmong(store: IDBObjectStore, present: readonly string[], deleted: ReadonlySet<string>): void {
  // With 1, 2, 3, 5 present and 1, 2, 5 to be deleted, the ranges are 1 to 2 and 5 to 5. A range
  // takes whatever lies in it, so `present` must hold every key of the stretch, also those nobody
  // asked to delete.
  let first: string | undefined;
  for (const [at, key] of present.entries()) {
    if (!deleted.has(key)) continue;
    first ??= key;
    if (deleted.has(present[at + 1] ?? "")) continue;
    store.delete(IDBKeyRange.bound(first, key));
    first = undefined;
  }
}

/**
 * For "a/b/c" and 2 it gives "a/b"; a path with fewer segments comes back whole.
 */
function firstSegments(path: string, count: number): string {
  let end = -1;
  for (let taken = 0; taken < count; taken++) {
    end = path.indexOf("/", end + 1);
    if (end < 0) return path;
  }
  return path.slice(0, end);
}

interface ChangedPaths {
  written?: readonly string[];
  /** Deleted or moved away; "/" at the end stands for everything below. */
  gone?: readonly string[];
}

/** One transaction. Afterwards listings and other windows follow. */
async function change(
  { written = [], gone = [] }: ChangedPaths,
  operation: (store: IDBObjectStore) => void | Promise<void>,
): Promise<void> {
  try {
    await withStore(ENTRIES_STORE, "readwrite", operation);
  } finally {
    // A failure may have come after the change.
    for (const path of gone) forgetListings(path);
    for (const path of written) addToListings(path);
  }
  // Reached only once the transaction has landed, so that a window which reads at once finds the
  // new state. After a failure the others hear nothing.
  tellOtherWindows([...gone, ...written]);
}

/**
 * Holds no state of its own: connection and kept listings belong to their modules and serve all
 * instances. Paths are checked before a transaction begins; what depends on the stored records is
 * checked inside it, where throwing undoes everything.
 */
export class WebFileStore implements FileStore {
  async readFile(path: string): Promise<string> {
    const key = fileEntryKey(trimPath(path));
    const text: unknown = await withStore(ENTRIES_STORE, "readonly", (store) => idbRequest(store.get(key)));
    // An empty text is still a file; only a missing record gives no string.
    if (typeof text !== "string") throw new Error(`文件不存在：${path}`);
    return text;
  }

  async readTextMany(paths: readonly string[]): Promise<(string | undefined)[]> {
    if (paths.length === 0) return [];
    const keys = paths.map((path) => fileEntryKey(trimPath(path)));
    const texts = await withStore(ENTRIES_STORE, "readonly", (store) => valuesAt(store, keys));
    return texts.map((text) => (typeof text === "string" ? text : undefined));
  }

  /**
   * Goes through the files below a folder in portions, in key order. The caller hands in the last
   * path it got as `after`, until nothing comes back. That path serves only as a bound, so the
   * file may have been deleted meanwhile.
   */
  async readNextBelow(path: string, after?: string): Promise<TextFile[]> {
    const whole = subtreeKeys("f:", trimPath(path));
    const range = after ? IDBKeyRange.bound(fileEntryKey(trimPath(after)), whole.upper, true, true) : whole;
    return withStore(ENTRIES_STORE, "readonly", async (store) => {
      const keys = (await idbRequest(store.getAllKeys(range, FILES_PER_PORTION))) as string[];
      const texts = await valuesAt(store, keys);
      return keys.map((key, at) => ({ path: key.slice("f:".length), text: texts[at] as string }));
    });
  }

  writeFile(path: string, text: string): Promise<void> {
    return this.writeTextMany([{ path, text }]);
  }

  async writeTextMany(files: readonly TextFile[]): Promise<void> {
    const targets = files.map(({ path, text }) => ({ path: filePath(path), text }));
    await change({ written: targets.map(({ path }) => path) }, (store) => putFiles(store, targets));
  }

  /**
   * All checks come before the first change. A target is refused if a file or folder has its path,
   * if an earlier move took it, or if it is itself a source: a to b together with b to c fails.
   */
  async moveFiles(moves: readonly FileMove[]): Promise<void> {
    const paths = moves.map(({ from, to }) => ({ source: filePath(from), target: filePath(to) }));
    const [gone, written] = [paths.map(({ source }) => source), paths.map(({ target }) => target)];
    await change({ gone, written }, async (store) => {
      const sources = gone.map(fileEntryKey);
      const [texts, present, folders] = await Promise.all([
        valuesAt(store, sources),
        keysAmong(store, "f:", [...gone, ...written]),
        keysAmong(store, "d:", written),
      ]);
      const taken = new Set([...present, ...folders].map((key) => key.slice(KEY_KINDS[0].length)));
      const files = paths.map(({ target }, at): TextFile => {
        const text = texts[at];
        if (typeof text !== "string") throw new Error(`路径不存在：${moves[at]?.from}`);
        if (taken.has(target)) throw new Error(`「${moves[at]?.to}」已存在`);
        taken.add(target);
        return { path: target, text };
      });
      // Has to come before the new files are put. If 1.md and 3.md stand in a row and go to 2.md
      // and 4.md, the range from 1.md to 3.md would take the new 2.md with it.
      deleteAmong(store, present, new Set(sources));
      putFiles(store, files);
    });
  }

  async readDir(path: string, beginnings: readonly string[] = [""]): Promise<DirEntry[]> {
    const folder = trimPath(path);
    const known = knownListing(folder);
    if (known) return known.filter(({ name }) => beginnings.some((beginning) => name.startsWith(beginning)));
    // Taken before the read begins, so that a change during it keeps the result from being stored.
    const keep = listingKeeper(folder);
    const { files, folders } = await withStore(ENTRIES_STORE, "readonly", async (store) => {
      const names = (kind: KeyKind) =>
        Promise.all(beginnings.map((beginning) => pathsBelow(store, kind, folder, 1, beginning)));
      const [files, folders] = await Promise.all([names("f:"), names("d:"), requireFolder(store, folder, path)]);
      return { files: files.flat(), folders: new Set(folders.flat()) };
    });
    // A folder's name comes from its marker and again from the files in it, and two beginnings may
    // find the same name; the set leaves one of each.
    const names = [...new Set([...files, ...folders])].sort(compareChinese);
    const entries = names.map((name) => ({ name, isDirectory: folders.has(name) }));
    // A listing for certain beginnings is only a part and mustn't pass for the whole folder later.
    if (beginnings.includes("")) keep(entries);
    return entries;
  }

  async listNames(path: string): Promise<string[]> {
    return (await this.readDir(path)).map(({ name }) => name);
  }

  /**
   * Gives each folder directly below the path with the names in it. Folders "a" and "a/b" with
   * files "a/1.md" and "x.md" give "a" with "1.md" and "b"; "x.md" lies in none of them and is
   * left out.
   */
  async listTree(path: string): Promise<Map<string, string[]>> {
    const folder = trimPath(path);
    const paths = await withStore(ENTRIES_STORE, "readonly", async (store) => {
      await requireFolder(store, folder, path);
      const folders = await pathsBelow(store, "d:", folder, 2);
      return { folders, files: await pathsBelow(store, "f:", folder, 2) };
    });
    const tree = new Map<string, Set<string>>();
    for (const entry of paths.folders) if (!entry.includes("/")) tree.set(entry, new Set());
    for (const entry of [...paths.folders, ...paths.files]) {
      const slash = entry.indexOf("/");
      if (slash > 0) tree.get(entry.slice(0, slash))?.add(entry.slice(slash + 1));
    }
    return new Map([...tree].map(([name, inside]) => [name, [...inside].sort(compareChinese)]));
  }

  async exists(path: string): Promise<boolean> {
    const target = trimPath(path);
    if (target === "") return true;
    const keys = [fileEntryKey(target), dirMarkerKey(target)];
    // Counting finds out whether a record is there without loading its text.
    const found = await withStore(ENTRIES_STORE, "readonly", (store) =>
      Promise.all(keys.map((key) => idbRequest(store.count(key)))),
    );
    return found.some((count) => count > 0);
  }

  async mkdir(path: string): Promise<void> {
    const folder = trimPath(path);
    if (folder === "") return;
    await withStore(ENTRIES_STORE, "readwrite", (store) => putFolders(store, [...ancestorDirs(folder), folder]));
    addToListings(folder);
  }

  async delete(path: string): Promise<void> {
    const target = trimPath(path);
    // The bare path drops the listing of the folder above, the one with "/" those of the folder
    // itself and all below it.
    await change({ gone: [target, `${target}/`] }, (store) => deleteEntry(store, target));
  }

  async move(from: string, to: string): Promise<void> {
    const source = trimPath(from);
    const target = trimPath(to);
    if (source === "" || source === target) return;
    await change({ gone: [source, target].flatMap((path) => [path, `${path}/`]) }, async (store) => {
      const text: unknown = await idbRequest(store.get(fileEntryKey(source)));
      if (typeof text !== "string") await requireFolder(store, source, from, "路径不存在");
      // Asked after the source was looked up, so that a missing source is reported first.
      if (isMoveLossy(source, target)) throw new Error(`非法路径：${to}`);
      if (typeof text === "string") {
        // A file may replace a file, but never a folder, whose contents would be left under a
        // file's path.
        if ((await idbRequest(store.count(dirMarkerKey(target)))) > 0) throw new Error(`非法路径：${to}`);
        putFiles(store, [{ path: target, text }]);
        store.delete(fileEntryKey(source));
      } else {
        // Clears the target first; otherwise its old contents would mix with those moved in.
        deleteEntry(store, target);
        await moveFolder(store, source, target);
      }
    });
  }
}

/** A file, or a folder with all that lies in it. */
function deleteEntry(store: IDBObjectStore, path: string): void {
  for (const kind of KEY_KINDS) {
    store.delete(kind + path);
    store.delete(subtreeKeys(kind, path));
  }
}

async function requireFolder(store: IDBObjectStore, folder: string, path: string, message = "目录不存在") {
  // The root has no marker and always passes.
  if (folder !== "" && (await idbRequest(store.count(dirMarkerKey(folder)))) === 0)
    throw new Error(`${message}：${path}`);
}

async function moveFolder(store: IDBObjectStore, source: string, target: string): Promise<void> {
  putFolders(store, [...ancestorDirs(target), target]);
  for (const kind of KEY_KINDS) {
    const range = subtreeKeys(kind, source);
    // Keys and values of the same range come in the same order, so an index pairs them below. Both
    // are read before the range is deleted.
    const keys = (await idbRequest(store.getAllKeys(range))) as string[];
    const values = await idbRequest(store.getAll(range));
    store.delete(range);
    for (const [index, key] of keys.entries()) {
      // Moving "a" to "x/b" turns "f:a/c.md" into "f:x/b/c.md": what is kept of the old key begins
      // with its "/".
      store.put(values[index], kind + target + key.slice(kind.length + source.length));
    }
  }
  // The folder's own marker lies outside the range deleted above.
  store.delete(dirMarkerKey(source));
}
