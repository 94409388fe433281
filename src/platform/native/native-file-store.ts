/**
 * Books as ordinary files in the phone's documents folder, where they outlive the app. The system may end the app
 * between any two calls of the device, or withdraw its permission: neither may cost a text.
 */
import { compareChinese } from "../../../core/text/collation.ts";
import { errorMessage } from "../../../core/text/failure-text.ts";
import { type DirEntry, type FileMove, type FileStore, isPermissionError } from "../file-store.ts";
import { mapFullDevice } from "../quota-error.ts";
import { inGroups, mapSideBySide, settleAll } from "../side-by-side.ts";
import { differsInCaseOnly, isMoveLossy, pathKey } from "../store-paths.ts";
import { connectedDevice } from "./connected-device.ts";
import type { Device, DeviceDirEntry, DeviceFileTarget } from "./device.ts";
import { PathTurns } from "./path-turns.ts";

/** Holds everything, directly inside the documents folder. */
export const NATIVE_ROOT_PREFIX = "quillery";

/** Beside the file: a text on its way to the device. The app may have ended in the middle of it. */
const DRAFT_SUFFIX = "~tmp";
/** Beside the file: a whole text whose file was being cleared away for it. When the file is missing, this is the file. */
const READY_SUFFIX = "~new";

const FILES_PER_BATCH = 64;
const BATCHES_AT_ONCE = 4;
const READS_AT_ONCE = 8;
const MOVES_AT_ONCE = 8;
/** So many files are looked at one by one sooner than a long folder as a whole. */
const FEW_FILES = 8;

type EntryType = DeviceDirEntry["type"];

function climbs(path: string): boolean {
  return path.split("/").includes("..");
}

function devicePath(path: string): string {
  if (climbs(path)) throw new Error(`非法路径：${path}`);
  return [NATIVE_ROOT_PREFIX, ...path.split("/").filter((segment) => segment !== "")].join("/");
}

function folderOf(target: string): string {
  return target.slice(0, target.lastIndexOf("/"));
}

function on(path: string): DeviceFileTarget {
  return { directory: "documents", path };
}

/** Nothing is there, as far as the device's message tells. */
function isAbsence(error: unknown): boolean {
  return !isPermissionError(error) && /not exist|not found|no such/i.test(errorMessage(error));
}

/** Without what writes leave beside their files; a text that still waits for its place stands in its file's stead. */
function visibleEntries<Entry extends { name: string; type?: EntryType }>(entries: readonly Entry[]): Entry[] {
  const names = new Set(entries.map(({ name }) => name));
  return entries
    .flatMap((entry) => {
      if (entry.type === "directory") return [entry];
      if (entry.name.endsWith(DRAFT_SUFFIX)) return [];
      if (!entry.name.endsWith(READY_SUFFIX)) return [entry];
      const name = entry.name.slice(0, -READY_SUFFIX.length);
      return names.has(name) ? [] : [{ ...entry, name }];
    })
    .sort((a, b) => compareChinese(a.name, b.name));
}

function visibleNames(names: readonly string[]): string[] {
  return visibleEntries(names.map((name) => ({ name }))).map(({ name }) => name);
}

export class NativeFileStore implements FileStore {
  readonly #device: Pick<Device, "files" | "directories" | "texts">;
  readonly #turns = new PathTurns();

  constructor(device: Pick<Device, "files" | "directories" | "texts"> = connectedDevice()) {
    this.#device = device;
  }

  async readFile(path: string): Promise<string> {
    const target = devicePath(path);
    const text = await this.#turns.read([target], () => this.#read(target));
    if (text === undefined) throw new Error(`文件不存在：${path}`);
    return text;
  }

  async readTextMany(paths: readonly string[]): Promise<(string | undefined)[]> {
    const readable = paths.filter((path) => !climbs(path));
    const batches = Array.from({ length: Math.ceil(readable.length / FILES_PER_BATCH) }, (_, number) =>
      readable.slice(number * FILES_PER_BATCH, (number + 1) * FILES_PER_BATCH).map(devicePath),
    );
    const texts = await mapSideBySide(batches, BATCHES_AT_ONCE, (targets) =>
      this.#turns.read(targets, () => this.#readBatch(targets)),
    );
    const textOf = new Map(texts.flat().map((text, at) => [readable[at], text]));
    return paths.map((path) => textOf.get(path));
  }

  writeFile(path: string, text: string): Promise<void> {
    return this.#change(path, (target) => this.#write(target, text));
  }

  writeUnseenFile(path: string, text: string): Promise<void> {
    return this.#change(path, (target) => this.#writeAsIs(target, text));
  }

  async readDir(path: string, beginnings?: readonly string[]): Promise<DirEntry[]> {
    if (climbs(path)) throw new Error(`目录不存在：${path}`);
    const target = devicePath(path);
    return this.#turns.read([target], async () => {
      const files = (beginnings && (await this.#listFew(target, beginnings))) ?? (await this.#list(target));
      if (!files) throw new Error(`目录不存在：${path}`);
      return visibleEntries(files).map(({ name, type, mtime }) => ({ name, isDirectory: type === "directory", mtime }));
    });
  }

  async listNames(path: string): Promise<string[]> {
    const target = devicePath(path);
    const { files } = await this.#turns.read([target], () => this.#device.directories.list({ path: target }));
    return visibleNames(files);
  }

  async listTree(path: string): Promise<Map<string, string[]>> {
    const target = devicePath(path);
    const { tree = {} } = await this.#turns.read([target], () => this.#device.directories.listTree({ path: target }));
    return new Map(Object.entries(tree).map(([folder, names]) => [folder, visibleNames(names)]));
  }

  async exists(path: string): Promise<boolean> {
    if (climbs(path)) return false;
    const target = devicePath(path);
    return (await this.#turns.read([target], () => this.#typeOf(target))) !== undefined;
  }

  async mkdir(path: string): Promise<void> {
    const target = devicePath(path);
    await this.#turns.change([target], () => this.#makeFolder(target));
  }

  async delete(path: string): Promise<void> {
    if (climbs(path)) return;
    const target = devicePath(path);
    await this.#turns.change([target], () => this.#delete(target));
  }

  /** A folder takes the place of whatever is at the target. */
  async move(from: string, to: string): Promise<void> {
    if (climbs(from)) throw new Error(`路径不存在：${from}`);
    const [source, target] = [devicePath(from), devicePath(to)];
    if (source === NATIVE_ROOT_PREFIX || source === target) return;
    await this.#turns.change([source, target], async () => {
      const type = await this.#typeOf(source);
      if (!type) throw new Error(`路径不存在：${from}`);
      if (isMoveLossy(source, target)) throw new Error(`非法路径：${to}`);
      if (differsInCaseOnly(source, target) && !(await this.#isListed(target))) {
        // For this storage both are one name, and making room at the target would delete the source.
        await this.#rename(source, target);
      } else if (type === "file") {
        if ((await this.#askType(target)) === "directory") throw new Error(`非法路径：${to}`);
        const text = await this.#read(source);
        if (text === undefined) throw new Error(`路径不存在：${from}`);
        await this.#write(target, text);
        await this.#delete(source);
      } else {
        await this.#makeFolder(folderOf(target));
        await this.#delete(target);
        await this.#rename(source, target);
      }
    });
  }

  /** Only renames: in a long book, copying would take minutes. */
  async moveFiles(moves: readonly FileMove[]): Promise<void> {
    const steps = moves.map(({ from, to }) => ({ from, to, source: devicePath(from), target: devicePath(to) }));
    const folders = [...new Set(steps.flatMap(({ source, target }) => [folderOf(source), folderOf(target)]))];
    await this.#turns.change(folders, async () => {
      const listings = await Promise.all(folders.map((folder) => this.#list(folder)));
      const pathsOf = (entries: readonly DeviceDirEntry[] | undefined, at: number) =>
        (entries ?? []).map(({ name, type }): [string, EntryType] => [`${folders[at]}/${name}`, type]);
      const present = new Map(listings.flatMap(pathsOf));
      const visible = new Map(listings.map((entries) => entries && visibleEntries(entries)).flatMap(pathsOf));
      await this.#requireMovable(steps, visible);
      for (const [at, folder] of folders.entries()) if (!listings[at]) await this.#makeFolder(folder);
      for (const group of inGroups(steps, MOVES_AT_ONCE)) {
        await settleAll(
          group.map(async ({ source, target }) => {
            if (!present.has(source)) await this.#finishWrite(source);
            // What an interrupted write left would stand for the file that is gone.
            else if (present.has(source + READY_SUFFIX)) await this.#device.files.deleteFile(on(source + READY_SUFFIX));
            await this.#rename(source, target);
          }),
        );
      }
    });
  }

  /** One change of a file, which is not the root. */
  async #change(path: string, task: (target: string) => Promise<void>): Promise<void> {
    const target = devicePath(path);
    if (target === NATIVE_ROOT_PREFIX) throw new Error(`非法路径：${path}`);
    try {
      await this.#turns.change([target], () => task(target));
    } catch (error) {
      throw mapFullDevice(error);
    }
  }

  // Below, paths are the device's, and the caller has taken the turn.

  /** Undefined only when nothing is there: a book that the device can't reach just now must not look like a free place. */
  async #typeOf(target: string): Promise<EntryType | undefined> {
    return (await this.#askType(target)) ?? ((await this.#finishWrite(target)) ? "file" : undefined);
  }

  /** `visible` is all that the folders of these files hold. */
  async #requireMovable(
    steps: readonly (FileMove & { source: string; target: string })[],
    visible: ReadonlyMap<string, EntryType>,
  ): Promise<void> {
    // For some storage, names that differ only in their capital letters are one.
    const taken = new Set([...visible.keys()].map(pathKey));
    const placed = new Set<string>();
    for (const { from, to, source, target } of steps) {
      if ((visible.get(source) ?? (await this.#typeOf(source))) !== "file") throw new Error(`路径不存在：${from}`);
      const key = pathKey(target);
      const isOneOfTwo = taken.has(key) && key !== pathKey(source);
      if (visible.has(target) || placed.has(key) || (isOneOfTwo && (await this.#askType(target)))) {
        throw new Error(`「${to}」已存在`);
      }
      placed.add(key);
    }
  }

  /** Undefined for what is no folder. */
  async #list(target: string): Promise<DeviceDirEntry[] | undefined> {
    const isRoot = target === NATIVE_ROOT_PREFIX;
    try {
      const { files } = await this.#device.files.readdir(on(target));
      // A device may answer for a file as for an empty folder.
      return files.length > 0 || isRoot || (await this.#askType(target)) === "directory" ? files : undefined;
    } catch (error) {
      if (isAbsence(error)) return isRoot ? [] : undefined;
      if (!isPermissionError(error) && (await this.#askType(target)) === "file") return undefined;
      throw error;
    }
  }

  /** Names cost little, a look at each file much. Undefined where the folder has to be listed as a whole. */
  async #listFew(target: string, beginnings: readonly string[]): Promise<DeviceDirEntry[] | undefined> {
    try {
      const { files } = await this.#device.directories.list({ path: target });
      const wanted = files.filter((name) => beginnings.some((beginning) => name.startsWith(beginning)));
      if (files.length === 0 || wanted.length > FEW_FILES) return undefined;
      const stats = await Promise.all(wanted.map((name) => this.#device.files.stat(on(`${target}/${name}`))));
      return stats.map(({ type, mtime }, at) => ({ name: wanted[at] ?? "", type, mtime }));
    } catch {
      return undefined;
    }
  }

  /** Under exactly this name. */
  async #isListed(target: string): Promise<boolean> {
    const slash = target.lastIndexOf("/");
    const { files } = await this.#device.files.readdir(on(target.slice(0, slash)));
    return files.some(({ name }) => name === target.slice(slash + 1));
  }

  async #askType(target: string): Promise<EntryType | undefined> {
    try {
      return (await this.#device.files.stat(on(target))).type;
    } catch (error) {
      if (isAbsence(error)) return undefined;
      throw error;
    }
  }

  /** For a missing file. True when the app had ended just before its new text took its place; now it has. */
  async #finishWrite(target: string): Promise<boolean> {
    if ((await this.#askType(target + READY_SUFFIX)) !== "file") return false;
    try {
      await this.#rename(target + READY_SUFFIX, target);
    } catch (error) {
      // Another read may have been faster.
      if (!(await this.#askType(target))) throw error;
    }
    return true;
  }

  async #read(target: string): Promise<string | undefined> {
    const text = await this.#readAsIs(target);
    return text === undefined && (await this.#finishWrite(target)) ? this.#readAsIs(target) : text;
  }

  async #readAsIs(target: string): Promise<string | undefined> {
    try {
      const { data } = await this.#device.files.readFile({ ...on(target), encoding: "utf8" });
      if (typeof data === "string") return data;
      return new TextDecoder("utf-8", { ignoreBOM: true }).decode(await data.arrayBuffer());
    } catch (error) {
      if (isAbsence(error)) return undefined;
      throw error;
    }
  }

  async #readBatch(targets: readonly string[]): Promise<(string | undefined)[]> {
    const texts = await this.#askTexts(targets);
    if (!texts) return mapSideBySide(targets, READS_AT_ONCE, (target) => this.#read(target).catch(() => undefined));
    const absent = [...targets.keys()].filter((at) => texts[at] === undefined);
    if (absent.length === 0) return texts;
    const ready = await this.#askTexts(absent.map((at) => targets[at] + READY_SUFFIX));
    for (const [order, at] of absent.entries()) texts[at] = ready?.[order];
    return texts;
  }

  /** Undefined when the device's answer doesn't fit the question. */
  async #askTexts(targets: readonly string[]): Promise<(string | undefined)[] | undefined> {
    try {
      const { texts, missing } = await this.#device.texts.readTexts({ paths: [...targets] });
      if (!Array.isArray(texts) || texts.length !== targets.length) return undefined;
      const absent = new Set(missing);
      return texts.map((text, at) => (typeof text === "string" && !absent.has(at) ? text : undefined));
    } catch {
      return undefined;
    }
  }

  /** The file holds its old text or its new one, whole, wherever the app ends. */
  async #write(target: string, text: string): Promise<void> {
    const draft = target + DRAFT_SUFFIX;
    await this.#writeAsIs(draft, text);
    try {
      await this.#rename(draft, target);
    } catch (refusal) {
      // The whole write is repeated once the permission is back.
      if (isPermissionError(refusal)) throw refusal;
      if (await this.#clearWayFor(draft, target)) return;
      // Storage that renames nothing: the text gets to its file, but saving isn't safe here and the author is told.
      const writeDirectly = () => this.#device.files.writeFile({ ...on(target), data: text, encoding: "utf8" });
      // Where that breaks off, half a text stands in the place of the old one, and the draft is the only whole one.
      await writeDirectly()
        .catch(() => this.#rename(draft, target))
        .catch(writeDirectly)
        .then(() => this.#discardLeftovers(target))
        .catch(() => {});
      throw refusal;
    }
  }

  async #writeAsIs(target: string, text: string): Promise<void> {
    const request = { ...on(target), data: text, encoding: "utf8", recursive: true } as const;
    try {
      await this.#device.files.writeFile(request);
    } catch (error) {
      if (isPermissionError(error)) throw error;
      await this.#makeFolder(folderOf(target));
      await this.#device.files.writeFile(request);
    }
  }

  /** Some devices never rename over a file. The old text goes once the new one stands whole under a name that says so. */
  async #clearWayFor(draft: string, target: string): Promise<boolean> {
    const ready = target + READY_SUFFIX;
    try {
      await this.#discard(ready);
      await this.#rename(draft, ready);
      await this.#discard(target);
      await this.#rename(ready, target);
      return true;
    } catch {
      return false;
    }
  }

  async #makeFolder(target: string): Promise<void> {
    try {
      await this.#device.files.mkdir({ ...on(target), recursive: true });
    } catch (error) {
      if ((await this.#typeOf(target)) !== "directory") throw error;
    }
  }

  async #delete(target: string): Promise<void> {
    const type = await this.#typeOf(target);
    if (type === "directory") await this.#device.files.rmdir({ ...on(target), recursive: true });
    if (type === "file") {
      // They go first, or they would stand for the deleted file.
      await this.#discardLeftovers(target);
      await this.#device.files.deleteFile(on(target));
    }
    if (target === NATIVE_ROOT_PREFIX) await this.#makeFolder(target);
  }

  async #discardLeftovers(target: string): Promise<void> {
    await Promise.all([DRAFT_SUFFIX, READY_SUFFIX].map((suffix) => this.#discard(target + suffix)));
  }

  /** Best effort: the file may not exist. */
  async #discard(target: string): Promise<void> {
    await this.#device.files.deleteFile(on(target)).catch(() => {});
  }

  async #rename(from: string, to: string): Promise<void> {
    await this.#device.files.rename({ directory: "documents", from, to });
  }
}
