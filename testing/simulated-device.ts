/**
 * A phone in memory: its documents folder with owners and permissions, its keystore, its settings page and its buttons.
 * It outlives the app, which can be killed in the middle of a call, started again, or removed and installed anew.
 */
import type {
  Device,
  DeviceDirEntry,
  DeviceFileSystem,
  NativeHttp,
  NativeHttpRequest,
} from "../src/platform/native/device.ts";

/**
 * What the system lets the app reach. Without the permission for all files it has only what this installation wrote;
 * a strict power-saving policy withdraws even that.
 */
export type FileAccess = "all files" | "own files" | "nothing";

interface DeviceCall {
  /** Counts from 1. */
  number: number;
  /** As in "files.rename". */
  name: string;
  /** Relative to the documents folder; empty for calls that concern no file. */
  path: string;
}

/** What the screen shows around the app or in its place. */
export interface PhoneScreen {
  isRunning: boolean;
  foreground: "app" | "settings" | "other";
  statusBar: { style: "dark" | "light"; color: string };
}

interface DiskEntry {
  /** Absent for a folder. */
  bytes?: Uint8Array;
  mtime: number;
  /** Number of the installation that made it. */
  owner: number;
}

interface AppListeners {
  state: Set<(state: { active: boolean }) => void>;
  back: Set<() => void>;
}

const MAX_NAME_BYTES = 255;

/** Entries by path. One that is written again keeps the name that it has. */
class Disk extends Map<string, DiskEntry> {
  ignoresCase = false;

  nameOf(path: string): string {
    if (!this.ignoresCase || super.has(path)) return path;
    return [...this.keys()].find((name) => name.toLowerCase() === path.toLowerCase()) ?? path;
  }

  override has(path: string): boolean {
    return super.has(this.nameOf(path));
  }

  override get(path: string): DiskEntry | undefined {
    return super.get(this.nameOf(path));
  }

  override set(path: string, entry: DiskEntry): this {
    return super.set(this.nameOf(path), entry);
  }

  override delete(path: string): boolean {
    return super.delete(this.nameOf(path));
  }
}

function parentOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf("/")));
}

export class SimulatedPhone {
  access: FileAccess = "own files";
  /** Renames over a file in one step; some storage refuses. */
  replacesFiles = true;
  /** Two names that differ only in their capital letters are one. */
  set ignoresCase(value: boolean) {
    this.#disk.ignoresCase = value;
  }
  /** Reads answer with bytes instead of text. */
  answersBlobs = false;
  /** What the author does on the system's settings page; he returns to the app when this settles. */
  inSettings: () => void | Promise<void> = () => {};
  /** The network as the phone itself sees it. */
  network: NativeHttp = fetchWithoutRules;
  /** Runs before every call. What it throws is the call's failure, without any effect; it may also end the app. */
  beforeCall: ((call: DeviceCall) => void | Promise<void>) | undefined;
  onScreenChange: ((screen: PhoneScreen) => void) | undefined;

  readonly calls: DeviceCall[] = [];
  /** Resolves when the running app ends, however that happens. */
  ended: Promise<void> = Promise.resolve();

  readonly #disk = new Disk();
  readonly #keystore = new Map<string, { value: string; key: number }>();
  #key = 1;
  #installation = 1;
  #clock = 0;
  #diesInCall = false;
  #listeners: AppListeners | undefined;
  #reportEnd = () => {};
  #screen: PhoneScreen = { isRunning: false, foreground: "other", statusBar: { style: "light", color: "#000000" } };

  /** All files, by path: what the author sees on a computer, leftovers included. */
  snapshot(): Record<string, string> {
    const files = [...this.#disk].filter(([, { bytes }]) => bytes);
    return Object.fromEntries(
      files.sort(([a], [b]) => (a < b ? -1 : 1)).map(([path, { bytes }]) => [path, new TextDecoder().decode(bytes)]),
    );
  }

  /** Puts a file there as a computer on the cable would: the app is not its owner. */
  copyIn(path: string, text: string): void {
    this.#putFolders(parentOf(path), 0);
    this.#put(path, new TextEncoder().encode(text), 0);
  }

  // The app's life

  /** Opens the app and gives it its bridge. One that was still running ends. */
  launch(): Device {
    this.kill();
    const listeners: AppListeners = { state: new Set(), back: new Set() };
    this.#listeners = listeners;
    this.ended = new Promise((resolve) => {
      this.#reportEnd = resolve;
    });
    this.#show({ isRunning: true, foreground: "app" });
    return this.#bridge(listeners);
  }

  /** Calls under way have no effect and never answer. */
  kill(): void {
    this.#listeners = undefined;
    this.#diesInCall = false;
    this.#reportEnd();
    this.#show({ isRunning: false, foreground: "other" });
  }

  /** Ends the app in the middle of the call that comes next: half a text is written, half a folder removed. */
  killHalfway(): void {
    this.#diesInCall = true;
  }

  leave(): void {
    this.#setForeground("other");
  }

  comeBack(): void {
    this.#setForeground("app");
  }

  /** The author goes to the system's page for this app, does `inSettings`, and returns. */
  async visitSettings(): Promise<void> {
    this.#setForeground("settings");
    await this.inSettings();
    this.#setForeground("app");
  }

  pressBack(): void {
    const listeners = [...(this.#listeners?.back ?? [])];
    if (listeners.length === 0) this.leave();
    for (const listener of listeners) listener();
  }

  /** The author's books stay. What the app kept for itself is gone, and so is the system's memory of who wrote them. */
  reinstall(): void {
    this.kill();
    this.#installation++;
    this.#keystore.clear();
    this.access = "own files";
  }

  /** As after a change of the screen lock: what was sealed so far can't be read any more. */
  invalidateKeys(): void {
    this.#key++;
  }

  // The bridge

  #bridge(app: AppListeners): Device {
    const isRunning = () => this.#listeners === app;
    const answer = async <Result>(
      name: string,
      path: string,
      effect: () => Result | Promise<Result>,
      halfway = () => {},
    ): Promise<Result> => {
      const call = { number: this.calls.length + 1, name, path };
      this.calls.push(call);
      // A bridge never answers at once, and a caller must not rely on it.
      await undefined;
      if (isRunning()) await this.beforeCall?.(call);
      if (isRunning() && this.#diesInCall) {
        halfway();
        this.kill();
      }
      return isRunning() ? effect() : new Promise(() => {});
    };
    const listen = <Listener>(name: string, listeners: Set<Listener>, listener: Listener) => {
      listeners.add(listener);
      return answer(name, "", () => ({ remove: async () => void listeners.delete(listener) }));
    };
    return {
      files: this.#fileSystem(answer),
      directories: {
        list: ({ path }) => answer("directories.list", path, () => ({ files: this.#names(path) })),
        listTree: ({ path }) =>
          answer("directories.listTree", path, () => {
            const folders = this.#list(path).filter(({ type }) => type === "directory");
            return { tree: Object.fromEntries(folders.map(({ name }) => [name, this.#names(`${path}/${name}`)])) };
          }),
      },
      texts: {
        readTexts: ({ paths }) =>
          answer("texts.readTexts", paths.join(", "), () => ({
            texts: paths.map((path) => this.#readOrNull(path)),
            missing: [...paths.keys()].filter((at) => !this.#disk.has(paths[at] ?? "")),
          })),
      },
      secureStorage: {
        get: (name) =>
          answer("secureStorage.get", "", () => {
            const item = this.#keystore.get(name);
            if (item && item.key !== this.#key) throw new Error("KeyPermanentlyInvalidatedException");
            return item?.value ?? null;
          }),
        set: (name, value) =>
          answer("secureStorage.set", "", () => void this.#keystore.set(name, { value, key: this.#key })),
        remove: (name) => answer("secureStorage.remove", "", () => void this.#keystore.delete(name)),
      },
      http: (request) => answer("http", "", () => this.network(request)),
      storageAccess: {
        isGranted: () => answer("storageAccess.isGranted", "", () => ({ granted: this.access === "all files" })),
        request: () => answer("storageAccess.request", "", () => void this.visitSettings()),
      },
      app: {
        onStateChange: (listener) => listen("app.onStateChange", app.state, listener),
        onBackButton: (listener) => listen("app.onBackButton", app.back, listener),
        exit: () => answer("app.exit", "", () => this.kill()),
      },
      statusBar: {
        setStyle: ({ style }) =>
          answer("statusBar.setStyle", "", () => this.#show({ statusBar: { ...this.#screen.statusBar, style } })),
        setBackgroundColor: ({ color }) =>
          answer("statusBar.setBackgroundColor", "", () =>
            this.#show({ statusBar: { ...this.#screen.statusBar, color } }),
          ),
      },
    };
  }

  #setForeground(foreground: PhoneScreen["foreground"]): void {
    const wasActive = this.#screen.foreground === "app";
    if (!this.#listeners || this.#screen.foreground === foreground) return;
    this.#show({ foreground });
    const active = foreground === "app";
    if (active !== wasActive) for (const listener of [...this.#listeners.state]) listener({ active });
  }

  #show(change: Partial<PhoneScreen>): void {
    this.#screen = { ...this.#screen, ...change };
    this.onScreenChange?.(this.#screen);
  }

  // The documents folder

  #fileSystem(
    answer: <Result>(name: string, path: string, effect: () => Result, halfway?: () => void) => Promise<Result>,
  ): DeviceFileSystem {
    const encode = (data: string, encoding?: "utf8") =>
      encoding ? new TextEncoder().encode(data) : new Uint8Array(Buffer.from(data, "base64"));
    return {
      readFile: ({ path }) =>
        answer("files.readFile", path, () => {
          const bytes = this.#fileBytes(path);
          return { data: this.answersBlobs ? new Blob([new Uint8Array(bytes)]) : decode(bytes) };
        }),
      writeFile: ({ path, data, encoding, recursive }) => {
        const bytes = encode(data, encoding);
        const write = (written: Uint8Array) => {
          if (recursive) this.#makeFolders(parentOf(path));
          this.#writeBytes(path, written);
        };
        return answer(
          "files.writeFile",
          path,
          () => write(bytes),
          () => write(bytes.subarray(0, bytes.length / 2)),
        );
      },
      appendFile: ({ path, data, encoding }) =>
        answer("files.appendFile", path, () => {
          const before = this.#disk.has(path) ? this.#fileBytes(path) : new Uint8Array();
          this.#writeBytes(path, Buffer.concat([before, encode(data, encoding)]));
        }),
      deleteFile: ({ path }) =>
        answer("files.deleteFile", path, () => {
          if (!this.#reach(path).bytes) throw new Error(`${path}: EISDIR (Is a directory)`);
          this.#disk.delete(path);
        }),
      mkdir: ({ path, recursive }) =>
        answer("files.mkdir", path, () => {
          this.#requireAccess(path);
          if (this.#disk.has(path)) throw new Error(`${path}: EEXIST (File exists)`);
          if (recursive) this.#makeFolders(parentOf(path));
          this.#requireFolder(parentOf(path));
          this.#makeFolders(path);
        }),
      rmdir: ({ path, recursive }) => {
        const remove = (share: number) => {
          this.#requireFolder(path);
          const inside = this.#within(path);
          if (!recursive && inside.length > 0) throw new Error(`${path}: ENOTEMPTY (Directory not empty)`);
          for (const entry of inside) this.#reach(entry);
          // What lies deepest goes first.
          const order = [path, ...inside].reverse();
          for (const entry of order.slice(0, order.length * share)) this.#disk.delete(entry);
        };
        return answer(
          "files.rmdir",
          path,
          () => remove(1),
          () => remove(0.5),
        );
      },
      readdir: ({ path }) => answer("files.readdir", path, () => ({ files: this.#list(path) })),
      stat: ({ path }) =>
        answer("files.stat", path, () => {
          const { bytes, mtime } = this.#reach(path);
          return { type: bytes ? "file" : "directory", mtime };
        }),
      rename: ({ from, to }) => answer("files.rename", `${from} → ${to}`, () => this.#rename(from, to)),
    };
  }

  #rename(from: string, to: string): void {
    const source = this.#reach(from);
    this.#requireFolder(parentOf(to));
    requireShortName(to);
    if (from === to) return;
    if (to.startsWith(`${from}/`)) throw new Error(`${to}: EINVAL (Invalid argument)`);
    const inside = this.#within(from);
    for (const entry of inside) this.#reach(entry);
    if (this.#disk.has(to) && this.#disk.nameOf(to) !== this.#disk.nameOf(from)) {
      const target = this.#reach(to);
      if (source.bytes && !target.bytes) throw new Error(`${to}: EISDIR (Is a directory)`);
      if (!source.bytes && target.bytes) throw new Error(`${to}: ENOTDIR (Not a directory)`);
      if (this.#within(to).length > 0) throw new Error(`${to}: ENOTEMPTY (Directory not empty)`);
      if (source.bytes && !this.replacesFiles) throw new Error(`${to}: EEXIST (File exists)`);
    }
    for (const entry of [from, ...inside]) {
      const moved = this.#disk.get(entry);
      this.#disk.delete(entry);
      if (moved) this.#disk.set(to + entry.slice(from.length), moved);
    }
  }

  #requireAccess(path: string): void {
    if (this.access === "nothing") throw new Error(`${path}: open failed: EACCES (Permission denied)`);
  }

  /** The entry, if the app may touch it. Folders are everybody's; a file is its installation's. */
  #reach(path: string): DiskEntry {
    this.#requireAccess(path);
    const entry = path === "" ? { mtime: 0, owner: 0 } : this.#disk.get(path);
    if (!entry) throw new Error(`${path}: ENOENT (No such file or directory)`);
    if (entry.bytes && this.access === "own files" && entry.owner !== this.#installation) {
      throw new Error(`${path}: open failed: EACCES (Permission denied)`);
    }
    return entry;
  }

  #requireFolder(path: string): void {
    if (this.#reach(path).bytes) throw new Error(`${path}: ENOTDIR (Not a directory)`);
  }

  #fileBytes(path: string): Uint8Array {
    const { bytes } = this.#reach(path);
    if (!bytes) throw new Error(`${path}: EISDIR (Is a directory)`);
    return bytes;
  }

  #readOrNull(path: string): string | null {
    try {
      return decode(this.#fileBytes(path));
    } catch {
      return null;
    }
  }

  #writeBytes(path: string, bytes: Uint8Array): void {
    this.#requireFolder(parentOf(path));
    requireShortName(path);
    if (this.#disk.has(path)) this.#fileBytes(path);
    this.#put(path, bytes, this.#installation);
  }

  #makeFolders(path: string): void {
    this.#requireAccess(path);
    this.#putFolders(path, this.#installation);
  }

  #putFolders(path: string, owner: number): void {
    if (path === "" || this.#disk.has(path)) return;
    requireShortName(path);
    this.#putFolders(parentOf(path), owner);
    this.#put(path, undefined, owner);
  }

  #put(path: string, bytes: Uint8Array | undefined, owner: number): void {
    this.#clock = Math.max(this.#clock + 1, Date.now());
    this.#disk.set(path, { ...(bytes && { bytes }), mtime: this.#clock, owner });
  }

  /** Everything below the path, what lies higher first. */
  #within(path: string): string[] {
    return [...this.#disk.keys()].filter((entry) => entry.startsWith(`${path}/`)).sort();
  }

  #list(path: string): DeviceDirEntry[] {
    this.#requireFolder(path);
    return [...this.#disk]
      .filter(([entry]) => parentOf(entry) === path)
      .map(([entry, { bytes, mtime }]) => ({
        name: entry.slice(entry.lastIndexOf("/") + 1),
        type: bytes ? "file" : "directory",
        mtime,
      }));
  }

  #names(path: string): string[] {
    return this.#list(path).map(({ name }) => name);
  }
}

function requireShortName(path: string): void {
  const name = path.slice(path.lastIndexOf("/") + 1);
  if (Buffer.byteLength(name) > MAX_NAME_BYTES) throw new Error(`${path}: ENAMETOOLONG (File name too long)`);
}

function decode(bytes: Uint8Array): string {
  return new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes);
}

async function fetchWithoutRules({ url, method, headers, data, timeoutMs }: NativeHttpRequest) {
  const signal = AbortSignal.timeout(timeoutMs);
  const reply = await fetch(url, { method, headers, signal, ...(data !== undefined && { body: data }) });
  return { status: reply.status, headers: Object.fromEntries(reply.headers), data: await reply.text() };
}
