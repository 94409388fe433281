/** Before a change of structure touches anything, the files it changes are copied into a folder of its own. */
import type { BookFolder } from "../../../src/platform/book/project.ts";
import { readTextsSettled } from "../../../src/platform/book/read-cache.ts";
import { bookPath } from "../../../src/platform/book/text-files.ts";
import { isMissingFileError } from "../../../src/platform/file-store.ts";
import { FILES_PER_PORTION, writeNewFiles } from "../../../src/platform/new-files.ts";
import { META_DIR } from "../../../src/platform/project-layout.ts";
import { inGroups } from "../../../src/platform/side-by-side.ts";
import { baseName, joinPath } from "../../../src/platform/store-paths.ts";
import { compactTimestamp, futureLast } from "../../text/dates.ts";
import type { FileRename, RestructurePlan, TrashMove } from "./restructure-plan.ts";

const STRUCTURE_BACKUP_PREFIX = "structure-backup-";
const STRUCTURE_BACKUPS_KEPT = 5;
const JOURNAL_FILE = "journal.json";

interface StructureJournal {
  /** ISO date-time. */
  ts: string;
  renames: FileRename[];
  trash: TrashMove[];
  /** Names in "chapters/". */
  writes: string[];
  droppedIds: string[];
}

function folderAt(time: number): string {
  return joinPath(META_DIR, STRUCTURE_BACKUP_PREFIX + compactTimestamp(time));
}

/** The name that a book-relative path has in a backup folder. */
export function backupName(path: string): string {
  return path.replace(/[\\/]/g, "__");
}

/**
 * Copies the files and notes down what is about to happen. Missing files are skipped; any other failure ends it and leaves
 * no folder. Returns the book-relative path of the folder.
 */
export async function createStructureBackup(
  book: BookFolder,
  paths: Iterable<string>,
  plan: RestructurePlan,
): Promise<string> {
  const { fs } = book;
  let time = Date.now();
  while (await fs.exists(bookPath(book, folderAt(time)))) time += 1;
  const folder = folderAt(time);
  const journal: StructureJournal = {
    ts: new Date(time).toISOString(),
    renames: plan.renames,
    trash: plan.trash,
    writes: plan.writes.map(({ fileName }) => fileName),
    droppedIds: plan.droppedIds,
  };
  try {
    for (const portion of inGroups([...paths], FILES_PER_PORTION)) await copyFiles(book, portion, folder);
    await fs.writeFile(bookPath(book, joinPath(folder, JOURNAL_FILE)), `${JSON.stringify(journal, null, 2)}\n`);
  } catch (error) {
    await deleteBackup(book, folder);
    throw error;
  }
  return folder;
}

async function copyFiles(book: BookFolder, paths: readonly string[], folder: string): Promise<void> {
  const texts = await readTextsSettled(
    book.fs,
    paths.map((path) => bookPath(book, path)),
  );
  const copies = texts.flatMap((text, at) => {
    const path = bookPath(book, joinPath(folder, backupName(paths[at] ?? "")));
    if (text.status === "fulfilled") return [{ path, text: text.value }];
    if (isMissingFileError(text.reason)) return [];
    throw text.reason;
  });
  await writeNewFiles(book.fs, copies, { unseen: true });
}

/** A folder that can't be deleted now goes with the next pruning. */
export async function deleteBackup(book: BookFolder, folder: string): Promise<void> {
  await book.fs.delete(bookPath(book, folder)).catch(() => {});
}

/** Book-relative paths, newest first; none when they can't be listed. */
async function listStructureBackups(book: BookFolder): Promise<string[]> {
  const entries = await book.fs.readDir(bookPath(book, META_DIR)).catch(() => []);
  return entries
    .filter(({ name, isDirectory }) => isDirectory && name.startsWith(STRUCTURE_BACKUP_PREFIX))
    .map(({ name }) => joinPath(META_DIR, name))
    .sort()
    .reverse();
}

export async function pruneStructureBackups(book: BookFolder): Promise<void> {
  const backups = futureLast(await listStructureBackups(book), (folder, time) => folder > folderAt(time));
  for (const folder of backups.slice(STRUCTURE_BACKUPS_KEPT)) await deleteBackup(book, folder);
}

/** The name that a chapter file had before it got a temporary one, by the newest journal that knows. */
export async function findTemporaryNames(book: BookFolder): Promise<Map<string, string>> {
  const names = new Map<string, string>();
  for (const folder of await listStructureBackups(book)) {
    try {
      const text = await book.fs.readFile(bookPath(book, joinPath(folder, JOURNAL_FILE)));
      const { renames } = JSON.parse(text) as StructureJournal;
      for (const { from, tmp } of renames) {
        // The journal may have come with an imported book: only a plain file name may become a path.
        if (tmp && !names.has(tmp) && from === baseName(from)) names.set(tmp, from);
      }
    } catch {
      // An older journal may still know.
    }
  }
  return names;
}
