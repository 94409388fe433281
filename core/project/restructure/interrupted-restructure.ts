/**
 * A change of structure moves and rewrites many files, and the device may end the program between any two of them. So it
 * is written down before the first one is touched, and whatever is found unfinished later is undone: by the commit that
 * failed, when the book is opened, or before the next change.
 *
 * The record tells what was to happen, the files tell how far it came. Undoing looks at them step by step, so it can be
 * repeated, and leaves alone what somebody changed since.
 */
import type { BookFolder } from "../../../src/platform/book/project.ts";
import { type ProjectMeta, parseProjectMeta, serializeProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { bookPath, isFileMissing, updateTextFile } from "../../../src/platform/book/text-files.ts";
import { type FileMove, type FileStore, readTextForUpdate } from "../../../src/platform/file-store.ts";
import { CHAPTERS_DIR, META_DIR, PROJECT_META_FILE, TRASH_DIR } from "../../../src/platform/project-layout.ts";
import { inGroups, settleAll } from "../../../src/platform/side-by-side.ts";
import { childPath, joinPath, pathKey } from "../../../src/platform/store-paths.ts";
import { fnv1a32 } from "../../text/text-hash.ts";
import { freeTrashName, isTemporaryChapterName, TEMPORARY_NAME_BEGINNING } from "./chapter-file-names.ts";
import { findTemporaryNames } from "./structure-backup.ts";

export interface ReplacedText {
  path: string;
  /** Of the new text: any other one is not ours to take back. */
  hash: number;
  /** Copy of the old text; absent for a file that did not exist. */
  saved?: string;
}

/** The members of "novel.json" that count written chapters. */
export type Cursors = Pick<ProjectMeta, "canonSyncedThrough" | "driftCheckedThrough" | "canonPatchThrough">;

/** All paths are book-relative. */
export interface UnfinishedRestructure {
  /** In order: into the trash, to temporary names, to names that are free. */
  clearing: FileMove[];
  /** From the temporary names to the final ones, when all others are done. */
  placing: FileMove[];
  isPlacing: boolean;
  chapters: ReplacedText[];
  documents: ReplacedText[];
  cursors: { old: Cursors; now: Cursors };
}

const RECORD_FILE = joinPath(META_DIR, "structure-unfinished.json");

/**
 * Books that may be half-way: this run could not put some files back, or another window has begun a change of structure and
 * may die in the middle.
 */
const halfWay = new WeakMap<FileStore, Set<string>>();

/** Worth another try before anything else is read from the book or written to it. */
export function isHalfWay({ fs, root }: BookFolder): boolean {
  return halfWay.get(fs)?.has(root) ?? false;
}

export function markHalfWay({ fs, root }: BookFolder, isLeft: boolean): void {
  const roots = halfWay.get(fs) ?? new Set<string>();
  halfWay.set(fs, roots);
  if (isLeft) roots.add(root);
  else roots.delete(root);
}

/** For a file that another window has written or deleted: what it tells of its book is looked into before the next use. */
export function noteRestructureElsewhere(fs: FileStore, path: string): void {
  const end = `/${RECORD_FILE}`;
  if (path.endsWith(end)) markHalfWay({ fs, root: path.slice(0, -end.length) }, true);
}

export async function recordRestructure(book: BookFolder, record: UnfinishedRestructure): Promise<void> {
  await book.fs.writeFile(bookPath(book, RECORD_FILE), JSON.stringify(record));
}

/** From here on the change stands. */
export async function forgetRestructure(book: BookFolder): Promise<void> {
  const path = bookPath(book, RECORD_FILE);
  try {
    await book.fs.delete(path);
  } catch (error) {
    // A device may report a failure after the fact, and an undoing without its record could not be finished later.
    if (!(await isFileMissing(book.fs, path).catch(() => false))) throw error;
  }
  markHalfWay(book, false);
}

/** A change of structure moves a file twice and writes it once. */
const STEPS_PER_FILE = 3;

/**
 * For a book that comes from elsewhere, and may have been packed half-way: one try, and the record goes. What fails would
 * be tried again at every later opening, and a stranger's record would then move what the author has written since. One
 * with more steps than the book's files allow is no record of ours, and would take minutes.
 */
export async function settleImportedRestructure(book: BookFolder, paths: readonly string[]): Promise<void> {
  if (!paths.some((path) => pathKey(path) === pathKey(RECORD_FILE))) return;
  await undoInterruptedRestructure(book, paths.length * STEPS_PER_FILE);
  await forgetRestructure(book);
}

/** Moves the files; a move never replaces one. */
export async function moveChapterFiles(book: BookFolder, record: UnfinishedRestructure): Promise<void> {
  await moveFiles(book, record.clearing);
  if (!record.placing.length) return;
  record.isPlacing = true;
  await recordRestructure(book, record);
  await moveFiles(book, record.placing);
}

/** Files that a store moves in one step. Each step waits for the disk, but holds all of their texts. */
const FILES_PER_STEP = 512;
/** Where it moves one file at a time. */
const MOVES_AT_ONCE = 8;

/**
 * None of the files goes where another one comes from, so their order doesn't matter. By name, those of a portion lie side by
 * side in the store, which takes them soonest that way.
 */
export async function moveFiles(book: BookFolder, moves: readonly FileMove[]): Promise<void> {
  const { fs } = book;
  const byName = [...moves].sort((a, b) => (a.from < b.from ? -1 : 1));
  for (const portion of inGroups(byName, fs.moveFiles ? FILES_PER_STEP : MOVES_AT_ONCE)) {
    if (fs.moveFiles) {
      await fs.moveFiles(portion.map(({ from, to }) => ({ from: bookPath(book, from), to: bookPath(book, to) })));
      continue;
    }
    await settleAll(portion.map((move) => moveFile(book, move)));
  }
}

async function moveFile(book: BookFolder, { from, to }: FileMove): Promise<void> {
  if (await book.fs.exists(bookPath(book, to))) throw new Error(`「${to}」已存在`);
  await book.fs.move(bookPath(book, from), bookPath(book, to));
}

/**
 * Puts everything back that the record names and returns how many files are still not as they were. Those stay in the
 * record, for another try.
 */
export async function undoRestructure(book: BookFolder, record: UnfinishedRestructure): Promise<number> {
  record.chapters = await undoSteps(book, record.chapters, restoreText);
  // Texts are known by their new places, so no file leaves its own before every text is the old one again.
  if (record.chapters.length === 0 && (!record.isPlacing || (await undoPlacing(book, record)))) {
    record.clearing = await undoMoves(book, record.clearing);
  }
  record.documents = await undoSteps(book, record.documents, restoreText);
  const cursors = await undoSteps(book, [record.cursors], restoreCursors);
  const placing = record.isPlacing ? record.placing : [];
  const left = [record.chapters, placing, record.clearing, record.documents, cursors].flat().length;
  const isNoted = await succeeds(left ? recordRestructure(book, record) : forgetRestructure(book));
  markHalfWay(book, left > 0 || !isNoted);
  return left;
}

/**
 * True when every file is back under its temporary name and the record says so. Until then no other may go back: its old
 * name may be the new name of one of these, and the next try would take it for that one.
 */
async function undoPlacing(book: BookFolder, record: UnfinishedRestructure): Promise<boolean> {
  record.placing = await undoMoves(book, record.placing);
  return record.placing.length === 0 && succeeds(recordRestructure(book, record));
}

function succeeds(write: Promise<void>): Promise<boolean> {
  return write.then(
    () => true,
    () => false,
  );
}

/** Goes on after a failed step; the result are the steps that failed. */
async function undoSteps<Step>(
  book: BookFolder,
  steps: readonly Step[],
  undo: (book: BookFolder, step: Step) => Promise<void>,
): Promise<Step[]> {
  const failed: Step[] = [];
  for (const step of [...steps].reverse()) {
    try {
      await undo(book, step);
    } catch {
      failed.unshift(step);
    }
  }
  return failed;
}

/** Files that plainly are where the change has put them go back together: one by one, a long book would take minutes. */
async function undoMoves(book: BookFolder, moves: readonly FileMove[]): Promise<FileMove[]> {
  let others = moves;
  try {
    const folders = [...new Set(moves.flatMap(({ from, to }) => [folderOf(from), folderOf(to)]))];
    const listings = await Promise.all(
      folders.map(async (folder) => (await namesIn(book, folder)).map((name) => joinPath(folder, name))),
    );
    const present = new Set(listings.flat());
    const isMoved = ({ from, to }: FileMove) => present.has(to) && !present.has(from);
    const isBack = ({ from, to }: FileMove) => present.has(from) && !present.has(to);
    await moveFiles(
      book,
      moves.filter(isMoved).map(({ from, to }) => ({ from: to, to: from })),
    );
    others = moves.filter((move) => !isMoved(move) && !isBack(move));
  } catch {
    // Some may be back. Each is looked at on its own.
  }
  return undoSteps(book, others, undoMove);
}

function folderOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf("/")));
}

async function restoreText(book: BookFolder, { path, hash, saved }: ReplacedText): Promise<void> {
  const target = bookPath(book, path);
  if (saved) {
    const old = await book.fs.readFile(bookPath(book, saved));
    await updateTextFile(book.fs, target, (text) => (fnv1a32(text) === hash ? old : text));
  } else if (fnv1a32(await readTextForUpdate(book.fs, target)) === hash) {
    await book.fs.delete(target);
  }
}

/** Only these two: others write to the same file. */
async function restoreCursors(book: BookFolder, { old, now }: UnfinishedRestructure["cursors"]): Promise<void> {
  if (sameCursors(old, now)) return;
  await updateTextFile(book.fs, bookPath(book, PROJECT_META_FILE), (text) => {
    const meta = parseProjectMeta(text);
    return sameCursors(meta, now) ? serializeProjectMeta({ ...meta, ...old }) : text;
  });
}

export function sameCursors(a: Cursors, b: Cursors): boolean {
  // An older version's record has fewer of them.
  return (Object.keys(b) as (keyof Cursors)[]).every((name) => a[name] === b[name]);
}

async function undoMove(book: BookFolder, move: FileMove): Promise<void> {
  const { fs } = book;
  const from = bookPath(book, move.from);
  const to = bookPath(book, move.to);
  const isBack = await fs.exists(from);
  const isThere = await fs.exists(to);
  if (isBack && !isThere) return;
  if (!isBack) await fs.move(to, from);
  // Stores move by writing and deleting: a move that failed in between leaves two copies.
  else if ((await fs.readFile(from)) === (await fs.readFile(to))) await fs.delete(to);
  else throw new Error(`「${move.from}」已存在`);
}

/** Whether there is anything to undo. Looks without a turn of its own; true also when it can't tell. */
export async function isRestructureInterrupted(book: BookFolder): Promise<boolean> {
  try {
    if (!(await isFileMissing(book.fs, bookPath(book, RECORD_FILE)))) return true;
    return await hasStrandedChapters(book);
  } catch {
    return true;
  }
}

async function hasStrandedChapters(book: BookFolder): Promise<boolean> {
  return (await namesIn(book, CHAPTERS_DIR, [TEMPORARY_NAME_BEGINNING])).some(isTemporaryChapterName);
}

/** None for a folder that can't be listed. Names with none of the beginnings may be left out. */
async function namesIn(book: BookFolder, folder: string, beginnings?: readonly string[]): Promise<string[]> {
  return (await book.fs.readDir(bookPath(book, folder), beginnings).catch(() => [])).map(({ name }) => name);
}

/**
 * Undoes a change of structure that was cut off. To be called when a book is opened, before anything of it is read.
 * True when it found something to put back. Never fails: what can't be put back now is tried again the next time.
 */
export function settleInterruptedRestructure(book: BookFolder): Promise<boolean> {
  return undoInterruptedRestructure(book).catch(() => false);
}

/**
 * The same for whoever is about to write down another change. Fails when the record can't be read: without it, files
 * half-way can't be told from files in their place, and none may be touched.
 */
export async function undoInterruptedRestructure(
  book: BookFolder,
  maxSteps = Number.POSITIVE_INFINITY,
): Promise<boolean> {
  const record = parseRecord(await readTextForUpdate(book.fs, bookPath(book, RECORD_FILE)));
  const steps = record && [record.clearing, record.placing, record.chapters, record.documents].flat().length;
  if (record && Number(steps) <= maxSteps) await undoRestructure(book, record);
  const isStranded = await putStrandedChaptersBack(book);
  return record !== undefined || isStranded;
}

function parseRecord(text: string): UnfinishedRestructure | undefined {
  try {
    const record = JSON.parse(text) as UnfinishedRestructure;
    const lists = [record.clearing, record.placing, record.chapters, record.documents];
    return lists.every(Array.isArray) && record.cursors ? record : undefined;
  } catch {
    return undefined;
  }
}

/** No listing shows a chapter under a temporary name, so none may stay there. */
async function putStrandedChaptersBack(book: BookFolder): Promise<boolean> {
  if (!(await hasStrandedChapters(book))) return false;
  const trash = joinPath(CHAPTERS_DIR, TRASH_DIR);
  const names = await namesIn(book, CHAPTERS_DIR);
  const stranded = names.filter(isTemporaryChapterName);
  const oldNames = await findTemporaryNames(book);
  const taken = new Set(names.map(pathKey));
  const trashed = new Set((await namesIn(book, trash)).map(pathKey));
  for (const name of stranded) {
    const oldName = oldNames.get(name);
    const isFree = oldName !== undefined && !taken.has(pathKey(oldName));
    const to = isFree
      ? childPath(CHAPTERS_DIR, oldName)
      : childPath(trash, freeTrashName(trashed, oldName ?? "未命名.md", "待认领"));
    try {
      if (!isFree) await book.fs.mkdir(bookPath(book, trash));
      await moveFile(book, { from: childPath(CHAPTERS_DIR, name), to });
      if (isFree) taken.add(pathKey(oldName));
    } catch {
      // Perhaps held open just now. The next change of structure tries again and never writes over it.
    }
  }
  return true;
}
