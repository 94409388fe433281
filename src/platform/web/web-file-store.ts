/**
 * Files in the browser's database. A file is the record "f:<path>" with its text; a folder is the record "d:<path>".
 * Each operation is one transaction, so it happens whole or not at all.
 */
import { compareChinese } from "../../../core/text/collation.ts";
import type { DirEntry, FileMove, FileStore, TextFile } from "../file-store.ts";
import { inGroups } from "../side-by-side.ts";
import { isMoveLossy } from "../store-paths.ts";
import { tellOtherWindows } from "./other-windows.ts";
import { ENTRIES_STORE, idbRequest, withStore } from "./web-database.ts";

const KEY_KINDS = ["f:", "d:"] as const;
type KeyKind = (typeof KEY_KINDS)[number];

/** Keys are fetched in portions, so that a listing can jump over what lies deeper; larger ones where there was little to jump. */
const KEYS_PER_PORTION = 256;
const MOST_KEYS_PER_PORTION = 4096;

/** One answer of the browser with so many texts comes soonest: fewer take more answers, more take a slower kind of memory. */
const TEXTS_PER_ANSWER = 16;
const FILES_PER_PORTION = 256;

function fileEntryKey(path: string): string {
  return `f:${path}`;
}

function dirMarkerKey(path: string): string {
  return `d:${path}`;
}

/** The path without "/" at its ends; one that climbs is refused before the database is touched. */
function trimPath(path: string): string {
  if (path.split("/").includes("..")) throw new Error(`非法路径：${path}`);
  return path.replace(/^\/+|\/+$/g, "");
}

function filePath(path: string): string {
  const target = trimPath(path);
  if (target === "") throw new Error(`非法路径：${path}`);
  return target;
}

/** Every folder above the path, shortest first. */
function ancestorDirs(path: string): string[] {
  const segments = path.split("/");
  return segments.slice(1).map((_, index) => segments.slice(0, index + 1).join("/"));
}

/** All keys of one kind that begin with the path and "/"; "0" is the character behind "/", ";" the one behind ":". */
function subtreeKeys(kind: KeyKind, path: string): IDBKeyRange {
  return path === ""
    ? IDBKeyRange.bound(kind, `${kind[0]};`, false, true)
    : IDBKeyRange.bound(`${kind}${path}/`, `${kind}${path}0`, false, true);
}

function putFolders(store: IDBObjectStore, paths: Iterable<string>): void {
  for (const path of paths) store.put("", dirMarkerKey(path));
}

function putFiles(store: IDBObjectStore, files: readonly TextFile[]): void {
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
      if (path !== paths.at(-1)) paths.push(path);
    }
    const last = keys.at(-1);
    if (last === undefined || keys.length < portion) return paths;
    portion = paths.length > found + 1 ? Math.min(portion * 2, MOST_KEYS_PER_PORTION) : KEYS_PER_PORTION;
    const reached = prefix + firstSegments(last.slice(prefix.length), depth);
    // Ended inside a folder that lies too deep: go on behind that folder.
    range =
      reached === last
        ? IDBKeyRange.bound(last, whole.upper, true, true)
        : IDBKeyRange.bound(`${reached}0`, whole.upper, false, true);
  }
}

/** All paths from the first of the given ones to the last: one look costs less than one at each. */
async function pathsAmong(store: IDBObjectStore, paths: readonly string[]): Promise<Set<string>> {
  const sorted = [...paths].sort();
  const [first, last] = [sorted[0], sorted.at(-1)];
  if (first === undefined) return new Set();
  const keys = await Promise.all(
    KEY_KINDS.map((kind) => idbRequest(store.getAllKeys(IDBKeyRange.bound(kind + first, kind + last)))),
  );
  return new Set((keys.flat() as string[]).map((key) => key.slice(KEY_KINDS[0].length)));
}

/** From key to value; undefined where there is none. */
async function valuesAt(store: IDBObjectStore, keys: readonly string[]): Promise<Map<string, unknown>> {
  const values = new Map<string, unknown>();
  const read = async (group: readonly string[]) => {
    const found = (await areNeighbours(store, group))
      ? await valuesOfNeighbours(store, group)
      : await Promise.all(group.map((key) => idbRequest<unknown>(store.get(key))));
    for (const [at, key] of group.entries()) values.set(key, found[at]);
  };
  await Promise.all([...inGroups([...new Set(keys)].sort(), TEXTS_PER_ANSWER)].map(read));
  return values;
}

/** Whether the sorted keys are all there and nothing lies between them. */
async function areNeighbours(store: IDBObjectStore, keys: readonly string[]): Promise<boolean> {
  if (keys.length < 2) return false;
  const present = await idbRequest(store.getAllKeys(rangeOf(keys), keys.length + 1));
  return present.length === keys.length && present.every((key, at) => key === keys[at]);
}

function valuesOfNeighbours(store: IDBObjectStore, keys: readonly string[]): Promise<unknown[]> {
  return idbRequest(store.getAll(rangeOf(keys)));
}

function rangeOf(sortedKeys: readonly string[]): IDBKeyRange {
  return IDBKeyRange.bound(sortedKeys[0], sortedKeys.at(-1));
}

function firstSegments(path: string, count: number): string {
  let end = -1;
  for (let taken = 0; taken < count; taken++) {
    end = path.indexOf("/", end + 1);
    if (end < 0) return path;
  }
  return path.slice(0, end);
}

export class WebFileStore implements FileStore {
  async readFile(path: string): Promise<string> {
    const key = fileEntryKey(trimPath(path));
    const text: unknown = await withStore(ENTRIES_STORE, "readonly", (store) => idbRequest(store.get(key)));
    if (typeof text !== "string") throw new Error(`文件不存在：${path}`);
    return text;
  }

  async readTextMany(paths: readonly string[]): Promise<(string | undefined)[]> {
    if (paths.length === 0) return [];
    const keys = paths.map((path) => fileEntryKey(trimPath(path)));
    const texts = await withStore(ENTRIES_STORE, "readonly", (store) => valuesAt(store, keys));
    return keys.map((key) => {
      const text = texts.get(key);
      return typeof text === "string" ? text : undefined;
    });
  }

  async readNextBelow(path: string, after?: string): Promise<TextFile[]> {
    const whole = subtreeKeys("f:", trimPath(path));
    const range = after ? IDBKeyRange.bound(fileEntryKey(trimPath(after)), whole.upper, true, true) : whole;
    return withStore(ENTRIES_STORE, "readonly", async (store) => {
      const keys = (await idbRequest(store.getAllKeys(range, FILES_PER_PORTION))) as string[];
      const groups = [...inGroups(keys, TEXTS_PER_ANSWER)];
      const texts = await Promise.all(groups.map((group) => valuesOfNeighbours(store, group)));
      return texts.flat().map((text, at) => ({ path: (keys[at] as string).slice("f:".length), text: text as string }));
    });
  }

  writeFile(path: string, text: string): Promise<void> {
    return this.writeTextMany([{ path, text }]);
  }

  async writeTextMany(files: readonly TextFile[]): Promise<void> {
    const targets = files.map(({ path, text }) => ({ path: filePath(path), text }));
    await withStore(ENTRIES_STORE, "readwrite", (store) => putFiles(store, targets));
    tellOtherWindows(targets.map(({ path }) => path));
  }

  async moveFiles(moves: readonly FileMove[]): Promise<void> {
    const paths = moves.map(({ from, to }) => ({ source: filePath(from), target: filePath(to) }));
    await withStore(ENTRIES_STORE, "readwrite", async (store) => {
      const [texts, taken] = await Promise.all([
        valuesAt(
          store,
          paths.map(({ source }) => fileEntryKey(source)),
        ),
        pathsAmong(
          store,
          paths.map(({ target }) => target),
        ),
      ]);
      const files = paths.map(({ source, target }, at): TextFile => {
        const text = texts.get(fileEntryKey(source));
        if (typeof text !== "string") throw new Error(`路径不存在：${moves[at]?.from}`);
        if (taken.has(target)) throw new Error(`「${moves[at]?.to}」已存在`);
        taken.add(target);
        return { path: target, text };
      });
      for (const { source } of paths) store.delete(fileEntryKey(source));
      putFiles(store, files);
    });
    tellOtherWindows(paths.flatMap(({ source, target }) => [source, target]));
  }

  async readDir(path: string, beginnings: readonly string[] = [""]): Promise<DirEntry[]> {
    const folder = trimPath(path);
    const { files, folders } = await withStore(ENTRIES_STORE, "readonly", async (store) => {
      const names = (kind: KeyKind) =>
        Promise.all(beginnings.map((beginning) => pathsBelow(store, kind, folder, 1, beginning)));
      const [files, folders] = await Promise.all([names("f:"), names("d:"), requireFolder(store, folder, path)]);
      return { files: files.flat(), folders: new Set(folders.flat()) };
    });
    const names = [...new Set([...files, ...folders])].sort(compareChinese);
    return names.map((name) => ({ name, isDirectory: folders.has(name) }));
  }

  async listNames(path: string): Promise<string[]> {
    return (await this.readDir(path)).map(({ name }) => name);
  }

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
    const found = await withStore(ENTRIES_STORE, "readonly", (store) =>
      Promise.all(keys.map((key) => idbRequest(store.count(key)))),
    );
    return found.some((count) => count > 0);
  }

  async mkdir(path: string): Promise<void> {
    const folder = trimPath(path);
    if (folder === "") return;
    await withStore(ENTRIES_STORE, "readwrite", (store) => putFolders(store, [...ancestorDirs(folder), folder]));
  }

  async delete(path: string): Promise<void> {
    const target = trimPath(path);
    await withStore(ENTRIES_STORE, "readwrite", (store) => deleteEntry(store, target));
    tellOtherWindows([target, `${target}/`]);
  }

  async move(from: string, to: string): Promise<void> {
    const source = trimPath(from);
    const target = trimPath(to);
    if (source === "" || source === target) return;
    await withStore(ENTRIES_STORE, "readwrite", async (store) => {
      const text: unknown = await idbRequest(store.get(fileEntryKey(source)));
      if (typeof text !== "string") await requireFolder(store, source, from, "路径不存在");
      if (isMoveLossy(source, target)) throw new Error(`非法路径：${to}`);
      if (typeof text === "string") {
        if ((await idbRequest(store.count(dirMarkerKey(target)))) > 0) throw new Error(`非法路径：${to}`);
        putFiles(store, [{ path: target, text }]);
        store.delete(fileEntryKey(source));
      } else {
        deleteEntry(store, target);
        await moveFolder(store, source, target);
      }
    });
    tellOtherWindows([source, target].flatMap((path) => [path, `${path}/`]));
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
  if (folder !== "" && (await idbRequest(store.count(dirMarkerKey(folder)))) === 0)
    throw new Error(`${message}：${path}`);
}

async function moveFolder(store: IDBObjectStore, source: string, target: string): Promise<void> {
  putFolders(store, [...ancestorDirs(target), target]);
  for (const kind of KEY_KINDS) {
    const range = subtreeKeys(kind, source);
    const keys = (await idbRequest(store.getAllKeys(range))) as string[];
    const values = await idbRequest(store.getAll(range));
    store.delete(range);
    for (const [index, key] of keys.entries()) {
      store.put(values[index], kind + target + key.slice(kind.length + source.length));
    }
  }
  store.delete(dirMarkerKey(source));
}
