/** A file store in memory that behaves like the browser's and can be told to fail. */
import { compareChinese } from "../core/text/collation.ts";
import type { DirEntry, FileStore } from "../src/platform/file-store.ts";
import { isMoveLossy } from "../src/platform/store-paths.ts";

type StoreOperation = keyof FileStore;

export interface StoreCall {
  /** Counts from 1. */
  number: number;
  operation: StoreOperation;
  path: string;
}

export interface MemoryFileStoreOptions {
  /** Entries carry a modification time, as on the phone. */
  mtimes?: boolean;
  /** Leaves out the optional operations. */
  basic?: boolean;
}

/**
 * Files and folders are kept flat, by full path without outer slashes. Every operation of the
 * store first awaits #call, which records it and may make it fail, and touches the two collections
 * only afterwards.
 */
export class MemoryFileStore implements FileStore {
  /**
   * Failed calls are in here too, since a call is recorded before anything can stop it.
   */
  readonly calls: StoreCall[] = [];
  /** Runs before every call; what it throws is the call's failure, and the call has no effect. */
  beforeCall: ((call: StoreCall) => void | Promise<void>) | undefined;

  readonly #files = new Map<string, { text: string; mtime: number }>();
  /**
   * Holds every folder above a stored file as well as those made by mkdir. The root is the empty
   * path; it is not in the set, and #isFolder answers for it.
   */
  readonly #folders = new Set<string>();
  readonly #mtimes: boolean;
  /**
   * Counts writes instead of telling the time, so two quick writes still get different, rising
   * modification times. A moved file gets a new one as well.
   */
  #clock = 0;

  readTextMany?: FileStore["readTextMany"];
  writeTextMany?: FileStore["writeTextMany"];
  moveFiles?: FileStore["moveFiles"];
  listNames?: FileStore["listNames"];
  listTree?: FileStore["listTree"];
  readNextBelow?: FileStore["readNextBelow"];

  constructor(files: Readonly<Record<string, string>> = {}, options: MemoryFileStoreOptions = {}) {
    this.#mtimes = options.mtimes ?? false;
    // These paths are not trimmed, so they have to come without outer slashes, or the operations
    // will not find them.
    for (const [path, text] of Object.entries(files)) this.#put(path, text);
    // From here on come the optional operations; with basic they stay undefined, and a caller has
    // to do without them.
    if (options.basic) return;
    this.readTextMany = async (paths) => {
      await this.#call("readTextMany", ...paths);
      // A missing file gives undefined in its place instead of an error, so that results and paths
      // keep the same order.
      return paths.map((path) => this.#files.get(trim(path))?.text);
    };
    this.writeTextMany = async (files) => {
      await this.#call("writeTextMany", ...files.map(({ path }) => path));
      for (const { path, text } of files) this.#put(trim(path), text);
    };
    this.moveFiles = async (moves) => {
      await this.#call("moveFiles", ...moves.map(({ from }) => from));
      // All texts are read and all targets checked before the first delete, so a refused move
      // leaves every file where it was. Targets are checked against the state before the moves: a
      // to b together with b to c fails, because b still exists.
      const files = moves.map(({ from, to }) => {
        const text = this.#files.get(trim(from))?.text;
        if (text === undefined) throw new Error(`路径不存在：${from}`);
        if (this.#within(trim(to)).length > 0) throw new Error(`「${to}」已存在`);
        return { path: trim(to), text };
      });
      for (const { from } of moves) this.#files.delete(trim(from));
      for (const { path, text } of files) this.#put(path, text);
    };
    this.listNames = async (path) => {
      await this.#call("listNames", path);
      return this.#children(path).map(({ name }) => name);
    };
    this.listTree = async (path) => {
      await this.#call("listTree", path);
      const folders = this.#children(path).filter(({ isDirectory }) => isDirectory);
      // Goes two levels deep: each folder directly below the path, with the names of its direct
      // entries. Files that lie in the path itself are left out.
      return new Map(folders.map(({ name }) => [name, this.#children(`${trim(path)}/${name}`).map((e) => e.name)]));
    };
    this.readNextBelow = async (path, after = "") => {
      await this.#call("readNextBelow", path);
      const files = Object.entries(this.snapshot()).map(([file, text]) => ({ path: file, text }));
      // Gives at most two files, those that follow the given path. This needs the code unit order
      // of snapshot(), which is also the order of the > comparison; with the order of readDir,
      // files could be skipped.
      return files.filter((file) => file.path.startsWith(`${trim(path)}/`) && file.path > after).slice(0, 2);
    };
  }

  /** All files, by path: what a check compares. */
  snapshot(): Record<string, string> {
    return Object.fromEntries([...this.#files].sort(([a], [b]) => (a < b ? -1 : 1)).map(([path, f]) => [path, f.text]));
  }

  /** The text of one file, without counting as a call. */
  text(path: string): string | undefined {
    // Looks the path up as it is, without trimming.
    return this.#files.get(path)?.text;
  }

  async readFile(path: string): Promise<string> {
    await this.#call("readFile", path);
    const file = this.#files.get(trim(path));
    if (!file) throw new Error(`文件不存在：${path}`);
    return file.text;
  }

  async writeFile(path: string, text: string): Promise<void> {
    await this.#call("writeFile", path);
    this.#put(trim(path), text);
  }

  async readDir(path: string): Promise<DirEntry[]> {
    await this.#call("readDir", path);
    return this.#children(path);
  }

  async exists(path: string): Promise<boolean> {
    await this.#call("exists", path);
    return this.#files.has(trim(path)) || this.#isFolder(trim(path));
  }

  async mkdir(path: string): Promise<void> {
    await this.#call("mkdir", path);
    this.#addFolders(trim(path));
  }

  async delete(path: string): Promise<void> {
    await this.#call("delete", path);
    // A folder goes with all that is below it, a missing path is no error, and the folders above
    // stay even when they become empty.
    this.#remove(trim(path));
  }

  async move(from: string, to: string): Promise<void> {
    await this.#call("move", from);
    const [source, target] = [trim(from), trim(to)];
    // Comes before the check for existence, so moving a path onto itself succeeds even if nothing
    // is there.
    if (source === "" || source === target) return;
    const moved = this.#within(source);
    if (moved.length === 0) throw new Error(`路径不存在：${from}`);
    const isFileOnFolder = this.#files.has(source) && this.#folders.has(target);
    if (isMoveLossy(source, target) || isFileOnFolder) throw new Error(`非法路径：${to}`);
    // An existing target is replaced with all its content, not merged. This is the first change to
    // the store, so whatever can refuse the move has to stand above it.
    this.#remove(target);
    for (const entry of moved) {
      const file = this.#files.get(entry);
      this.#files.delete(entry);
      this.#folders.delete(entry);
      // The part after the source is kept: moving a/b to c turns a/b/x.md into c/x.md, and for the
      // source itself that part is empty.
      if (file) this.#put(target + entry.slice(source.length), file.text);
      else this.#addFolders(target + entry.slice(source.length));
    }
  }

  async #call(operation: StoreOperation, ...paths: string[]): Promise<void> {
    const call = { number: this.calls.length + 1, operation, path: paths.join(", ") };
    this.calls.push(call);
    // A real store never answers at once, and a caller must not rely on it.
    await Promise.resolve();
    await this.beforeCall?.(call);
    const isWrite = operation === "writeFile" || operation === "writeTextMany";
    // Only a whole segment ".." is refused; a name like a..b passes. The empty path is the root,
    // which can be listed but not written as a file. The check follows beforeCall, which therefore
    // sees illegal calls too.
    const illegal = paths.find((path) => path.split("/").includes("..") || (isWrite && trim(path) === ""));
    if (illegal !== undefined) throw new Error(`非法路径：${illegal}`);
  }

  #remove(path: string): void {
    for (const entry of this.#within(path)) {
      this.#files.delete(entry);
      this.#folders.delete(entry);
    }
  }

  #put(path: string, text: string): void {
    this.#addFolders(path.slice(0, Math.max(0, path.lastIndexOf("/"))));
    this.#files.set(path, { text, mtime: ++this.#clock });
  }

  #addFolders(path: string): void {
    // Walks up to the root: a/b/c adds a/b/c, a/b and a. Without the parents, #children would not
    // show the folder from above.
    for (let folder = path; folder !== ""; folder = folder.slice(0, Math.max(0, folder.lastIndexOf("/")))) {
      this.#folders.add(folder);
    }
  }

  #isFolder(path: string): boolean {
    return path === "" || this.#folders.has(path);
  }

  /** The entry itself and everything below it. */
  #within(path: string): string[] {
    // The slash in the comparison keeps siblings out: ab.md is not within a.
    return [...this.#folders, ...this.#files.keys()].filter(
      (entry) => path === "" || entry === path || entry.startsWith(`${path}/`),
    );
  }

  #children(path: string): DirEntry[] {
    const folder = trim(path);
    if (!this.#isFolder(folder)) throw new Error(`目录不存在：${path}`);
    const prefix = folder === "" ? "" : `${folder}/`;
    // Direct children only: for a/ that is a/b, but not a/b/c.
    const isChild = (entry: string) => entry.startsWith(prefix) && !entry.slice(prefix.length).includes("/");
    const entries: DirEntry[] = [...this.#folders]
      .filter(isChild)
      .map((entry) => ({ name: entry.slice(prefix.length), isDirectory: true }));
    for (const [entry, { mtime }] of this.#files) {
      // A path that is held both as a file and as a folder is listed once, as the folder.
      if (!isChild(entry) || this.#folders.has(entry)) continue;
      entries.push({ name: entry.slice(prefix.length), isDirectory: false, ...(this.#mtimes && { mtime }) });
    }
    return entries.sort((a, b) => compareChinese(a.name, b.name));
  }
}

function trim(path: string): string {
  return path.replace(/^\/+|\/+$/g, "");
}
