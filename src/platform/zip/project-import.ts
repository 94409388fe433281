/**
 * Brings a book back from a zip: our own backup, or a folder that the author packed on a computer. The names in it are
 * a stranger's: none leaves the target folder, and no two end on one file.
 */
import { settleImportedRestructure } from "../../../core/project/restructure/interrupted-restructure.ts";
import { replaceForbiddenCharacters } from "../../../core/text/file-name-characters.ts";
import { trimEndOf } from "../../../core/text/trim-end.ts";
import { cutToBytes, cutToLength, utf8Length } from "../../../core/text/word-count.ts";
import { decodeTextBytes } from "../decode-text.ts";
import type { FileStore, TextFile } from "../file-store.ts";
import { FILES_PER_PORTION, writeNewFiles } from "../new-files.ts";
import { PROJECT_META_FILE } from "../project-layout.ts";
import { baseName, joinPath, MAX_FILE_NAME_BYTES, pathKey } from "../store-paths.ts";
import { readZip, unpackEntries, type ZipReadEntry } from "./zip-reader.ts";
import type { ZipSource } from "./zip-source.ts";
import type { Bytes } from "./zip-writer.ts";

/** Unpacked and written in one go. */
const BYTES_PER_PORTION = 4 * 2 ** 20;

/** Several times what the longest book needs. The shelf reads some of these at every start, and one must not hang it. */
const MAX_RECORD_BYTES = 8 * 2 ** 20;

/** Far beyond what any book needs. Each folder of a path costs memory, and a stranger's zip may name thousands in one. */
const MAX_PATH_LEVELS = 30;
const MAX_PATH_LENGTH = 1000;

const WINDOWS_RESERVED_NAMES = /^(CON|PRN|AUX|NUL|COM[1-9]|LPT[1-9])$/i;

export interface ImportResult {
  /** Number of files written. */
  files: number;
  /** What had to be renamed, each once. */
  notes: string[];
}

interface ImportedFile {
  /** Path inside the book as the zip names it. */
  name: string;
  /** The same path as it can be stored. */
  path: string;
  entry: ZipReadEntry;
}

/** After a failure nothing of it stays. What `onWritten` throws ends the import. */
export async function importProjectZip(
  fs: FileStore,
  zip: ZipSource,
  target: string,
  onWritten: (files: number, ofAll: number) => void = () => {},
): Promise<ImportResult> {
  const notes = new Set<string>();
  const files = withoutCollisions(selectFiles(await readZip(zip), notes), notes);
  if (files.length === 0) throw new Error("zip 里没有可导入的文件。");
  // Only novel.json makes a folder a book: alone after all the others, it never stands for half of one, even if the
  // program dies now.
  const record = files.filter(({ path }) => path === PROJECT_META_FILE);
  const others = files.filter(({ path }) => path !== PROJECT_META_FILE);
  const unpack = async (portion: readonly ImportedFile[]) => {
    const data = await unpackEntries(
      zip,
      portion.map(({ entry }) => entry),
    );
    return portion.map(({ path }, at) => ({ path: joinPath(target, path), text: decodeTextBytes(data[at] as Bytes) }));
  };
  try {
    await writeSideBySide(fs, inPortions(others), unpack, (written) => onWritten(written, files.length));
    await settleImportedRestructure(
      { fs, root: target },
      others.map(({ path }) => path),
    );
    await writeNewFiles(fs, await unpack(record));
  } catch (error) {
    if (target !== "") await fs.delete(target).catch(() => {});
    throw error;
  }
  return { files: files.length, notes: [...notes] };
}

/** Unpacks a portion while the ones before are on their way to the disk. Afterwards nothing is on its way any more. */
async function writeSideBySide(
  fs: FileStore,
  portions: Iterable<readonly ImportedFile[]>,
  unpack: (portion: readonly ImportedFile[]) => Promise<TextFile[]>,
  onWritten: (files: number) => void,
): Promise<void> {
  let last = Promise.resolve();
  let written = 0;
  try {
    for (const portion of portions) {
      const texts = await unpack(portion);
      const before = last;
      last = writeNewFiles(fs, texts, { unseen: true });
      // Its failure is told below, where it is waited for.
      last.catch(() => {});
      await before;
      onWritten(written);
      written += portion.length;
    }
  } finally {
    await last;
  }
}

/** What is in memory at once: many small files, since each write waits for the disk, but only few large ones. */
function* inPortions(files: readonly ImportedFile[]): Generator<ImportedFile[]> {
  let portion: ImportedFile[] = [];
  let bytes = 0;
  for (const file of files) {
    if (portion.length === FILES_PER_PORTION || (portion.length > 0 && bytes + file.entry.size > BYTES_PER_PORTION)) {
      yield portion;
      portion = [];
      bytes = 0;
    }
    portion.push(file);
    bytes += file.entry.size;
  }
  if (portion.length > 0) yield portion;
}

/** "" when the book lies at the top of the zip, "<folder>/" when it lies in a folder. */
function findProjectPrefix(names: readonly string[]): string {
  const paths = names.map((name) => name.replaceAll("\\", "/"));
  if (paths.includes(PROJECT_META_FILE)) return "";
  const folders = paths
    .map((path) => path.split("/"))
    .filter(([folder, file, ...deeper]) => folder && file === PROJECT_META_FILE && deeper.length === 0)
    .map(([folder]) => folder);
  const [folder, ...others] = new Set(folders);
  if (others.length > 0) throw new Error("zip 里有多个小说项目（多个 novel.json），请一次只导入一个。");
  if (folder === undefined) throw new Error("zip 里找不到小说项目（缺少 novel.json）。");
  return `${folder}/`;
}

function selectFiles(entries: readonly ZipReadEntry[], notes: Set<string>): ImportedFile[] {
  const prefix = findProjectPrefix(entries.map(({ name }) => name));
  // Of two entries with one name the later one counts, as in any program that unpacks them in order.
  const files = new Map<string, ImportedFile>();
  for (const entry of entries) {
    const name = entry.name.replaceAll("\\", "/");
    if (name.endsWith("/") || name.startsWith("__MACOSX/") || !name.startsWith(prefix)) continue;
    const inside = name.slice(prefix.length);
    const segments = inside.length <= MAX_PATH_LENGTH ? inside.split("/", MAX_PATH_LEVELS + 1) : [];
    const isTooDeep = inside.length > MAX_PATH_LENGTH || segments.length > MAX_PATH_LEVELS;
    if (isTooDeep) {
      throw new Error(
        `zip 里有的路径太长或层级太深（${cutToLength(entry.name, 60)}…），已中止导入。请缩短名称后重新打包。`,
      );
    }
    // In the place of its record the book would have a folder.
    const isBelowRecord = segments.length > 1 && pathKey(segments[0] ?? "") === PROJECT_META_FILE;
    if (inside === "" || inside.startsWith("/") || segments.includes("..") || isBelowRecord) {
      throw new Error(`zip 含不安全路径（${entry.name}），已中止导入。`);
    }
    const safe = segments
      .filter((segment) => segment !== "" && segment !== ".")
      .map((segment) => sanitizeZipPathPart(segment, notes));
    const path = safe.join("/");
    if (entry.size > MAX_RECORD_BYTES && pathKey(path).endsWith(".json")) {
      throw new Error(`zip 解压后过大（条目 ${entry.name}），无法读取。请删去过大的文件后重新打包。`);
    }
    if (safe.length > 0 && !safe.includes("")) files.set(inside, { name: inside, path, entry });
  }
  return [...files.values()];
}

/** One segment of a path as every file system takes it; "" when nothing is left of it. */
function sanitizeZipPathPart(segment: string, notes: Set<string>): string {
  const cleaned = trimEndOf(replaceForbiddenCharacters(segment, ""), ". ");
  if (cleaned === "") return "";
  if (WINDOWS_RESERVED_NAMES.test(cleaned.split(".", 1)[0] ?? "")) {
    notes.add(`${segment} → _${cleaned}（Windows 保留名）`);
    return `_${cleaned}`;
  }
  if (utf8Length(cleaned) > MAX_FILE_NAME_BYTES) {
    const { stem, extension } = splitExtension(cleaned);
    const short = cutToBytes(stem, MAX_FILE_NAME_BYTES - utf8Length(extension)) + extension;
    notes.add(`${segment} → ${short}（名称过长）`);
    return short;
  }
  if (cleaned !== segment) notes.add(`${segment} → ${cleaned}（条目名含非法字符/尾部点空格）`);
  return cleaned;
}

function splitExtension(path: string): { stem: string; extension: string } {
  const extension = /\.[^./]{1,8}$/.exec(path)?.[0] ?? "";
  return { stem: path.slice(0, path.length - extension.length), extension };
}

/** Where cleaning made two names alike, the one that needed none keeps it. */
function withoutCollisions(files: readonly ImportedFile[], notes: Set<string>): ImportedFile[] {
  // Folders have their names already: a file in the place of one could be neither seen nor written.
  const folders = files.flatMap(({ path }) => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index)));
  const nextNumber = new Map(folders.map((folder) => [pathKey(folder), 2]));
  const placed = new Map<ImportedFile, string>();
  // Without its novel.json a folder is no book, so that name goes to nobody else.
  nextNumber.delete(PROJECT_META_FILE);
  const claim = ({ name, path }: ImportedFile) => (name === PROJECT_META_FILE ? 0 : path === name ? 1 : 2);
  const byClaim = [...files].sort((a, b) => claim(a) - claim(b));
  for (const file of byClaim) {
    const { stem, extension } = splitExtension(file.path);
    let path = file.path;
    while (nextNumber.has(pathKey(path))) {
      const number = nextNumber.get(pathKey(file.path)) ?? 2;
      nextNumber.set(pathKey(file.path), number + 1);
      path = `${stem}-${number}${extension}`;
    }
    nextNumber.set(pathKey(path), 2);
    placed.set(file, path);
    if (path !== file.path) notes.add(`${baseName(file.name)} → ${baseName(path)}（重名）`);
  }
  return files.map((file) => ({ ...file, path: placed.get(file) ?? file.path }));
}
