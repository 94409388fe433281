/** The books in the store, which of them was open last, and which are samples that nobody has to back up. */
import { parseProjectMeta, type ShelfSummary } from "../../platform/book/project-meta.ts";
import { readTextsSettled } from "../../platform/book/read-cache.ts";
import { type FileStore, isMissingFileError } from "../../platform/file-store.ts";
import type { KeyValueStore } from "../../platform/platform-adapter.ts";
import { ASSET_ROOT, GLOBAL_MATERIALS_DIR, META_DIR, PROJECT_META_FILE } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";
import { readStoredMap } from "../../platform/stored-collections.ts";

/** A book as the shelf shows it. */
export interface BookEntry {
  /** Its folder. */
  root: string;
  title: string;
  shelf?: ShelfSummary;
  /** Another book has the same title, as after a backup was brought back: only the folders tell them apart. */
  hasTwin?: true;
}

export const SAMPLE_TITLE = "灯下客（示例）";

/** Never books, not even while nothing can be read. */
const PROGRAM_FOLDERS: ReadonlySet<string> = new Set([ASSET_ROOT, GLOBAL_MATERIALS_DIR, META_DIR]);

const LAST_PROJECT_KEY = "novel.lastProjectRoot";
const SAMPLE_PROJECTS_KEY = "novel.sampleProjects";

/**
 * In the order of their folders. A book that can't be read goes by its folder. A store that can't be listed fails: it
 * may hold any number of books.
 */
export async function listBookFolders(fs: FileStore): Promise<BookEntry[]> {
  const folders = (await fs.readDir("")).filter((entry) => entry.isDirectory && !PROGRAM_FOLDERS.has(entry.name));
  const books = await readBooks(
    fs,
    folders.map(({ name }) => name),
  );
  const isTwin = ({ root, title }: BookEntry) => books.some((other) => other.title === title && other.root !== root);
  return books.map((book) => (isTwin(book) ? { ...book, hasTwin: true } : book));
}

export async function readBookEntry(fs: FileStore, root: string): Promise<BookEntry> {
  const [book] = await readBooks(fs, [root]);
  return book ?? { root, title: root };
}

/** Of these folders, those that hold a book's record. */
async function readBooks(fs: FileStore, roots: readonly string[]): Promise<BookEntry[]> {
  const records = await readTextsSettled(
    fs,
    roots.map((root) => joinPath(root, PROJECT_META_FILE)),
  );
  return roots.flatMap((root, at) => {
    const record = records[at];
    if (record?.status === "fulfilled") return bookEntry(root, record.value);
    return isMissingFileError(record?.reason) ? [] : { root, title: root };
  });
}

function bookEntry(root: string, record: string): BookEntry {
  try {
    const { title, shelf } = parseProjectMeta(record);
    return { root, title: title.trim() || root, ...(shelf && { shelf }) };
  } catch {
    return { root, title: root };
  }
}

export function readLastProjectRoot(kv: KeyValueStore): string | undefined {
  const root = kv.get(LAST_PROJECT_KEY);
  return typeof root === "string" && root !== "" ? root : undefined;
}

export function writeLastProjectRoot(kv: KeyValueStore, root: string): Promise<void> {
  return kv.set(LAST_PROJECT_KEY, root);
}

export function clearLastProjectRoot(kv: KeyValueStore): Promise<void> {
  return kv.delete(LAST_PROJECT_KEY);
}

export function listSampleProjects(kv: KeyValueStore): string[] {
  return [...readStoredMap(kv, SAMPLE_PROJECTS_KEY)].flatMap(([root, isSample]) => (isSample === true ? [root] : []));
}

export function isSampleProject(kv: KeyValueStore, root: string): boolean {
  return listSampleProjects(kv).includes(root);
}

export function markSampleProject(kv: KeyValueStore, root: string): Promise<void> {
  const samples = new Set([...listSampleProjects(kv), root]);
  return kv.set(SAMPLE_PROJECTS_KEY, Object.fromEntries([...samples].map((sample) => [sample, true])));
}
