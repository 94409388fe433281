/**
 * The chapters of a book, one file each. A file is found by its number and says on its first line which chapter it is:
 * after the outline was rearranged the two may disagree, and then the author decides before anything is replaced.
 */
import {
  isChapterId,
  readChapterIdMarker,
  stripChapterIdMarker,
  withChapterIdMarker,
} from "../../../core/project/outline/chapter-id.ts";
import { type Outline, type OutlineChapter, outlineChapters } from "../../../core/project/outline/outline-model.ts";
import { freeTrashName } from "../../../core/project/restructure/chapter-file-names.ts";
import { lostChapterIds, movedUnmarkedFiles } from "../../../core/project/restructure/lost-chapter-ids.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import { notifyProjectChanged } from "../change-notification.ts";
import { isMissingFileError, readTextForUpdate } from "../file-store.ts";
import type { ProjectContext } from "../platform-adapter.ts";
import { CHAPTERS_DIR, TRASH_DIR } from "../project-layout.ts";
import {
  baseName,
  chapterFileName,
  chapterIndexFromFileName,
  joinPath,
  pathKey,
  plainChapterFileName,
} from "../store-paths.ts";
import { invalidateProjectChapter, pruneChapterCache, readCachedChapters } from "./chapter-cache.ts";
import {
  requireChapterSnapshot,
  type SnapshotReason,
  type SnapshotRequest,
  saveChapterSnapshotSafe,
  snapshotKey,
} from "./chapter-history.ts";
import { inChapterTurn } from "./chapter-turns.ts";
import type { BookFolder, Project } from "./project.ts";
import type { ListedFile } from "./read-cache.ts";

export interface ChapterFile {
  index: number;
  /** The outline's title for it, else that of its file name. */
  title: string;
  path: string;
  /** The text without the line that carries the chapter's id. */
  content: string;
  /** "" when the file carries none. */
  id: string;
  /** The device didn't give its text: it only looks empty. */
  isUnread?: true;
}

/** What chapters need of the open book. */
type ChapterBook = BookFolder & Pick<Project, "outline">;

export interface ChapterReadOptions {
  /** A folder or file that can't be read fails the call; otherwise it counts as empty this once. */
  strict?: boolean;
}

export interface ChapterListOptions extends ChapterReadOptions {
  /** Reads the chapters with these numbers only. */
  indexes?: ReadonlySet<number>;
}

/** In the order of their numbers. */
export async function listChapters(book: ChapterBook, options: ChapterListOptions = {}): Promise<ChapterFile[]> {
  const files = await listChapterFiles(book, options);
  const wanted = options.indexes ? files.filter(({ index }) => options.indexes?.has(index)) : files;
  const chapters = await readChapterFiles(book, wanted, options);
  pruneChapterCache(book, chaptersFolder(book), new Set(files.map(({ path }) => path)));
  return chapters.sort((a, b) => a.index - b.index);
}

/**
 * The chapters under the numbers that the outline gives them, and without what an older outline left behind. The author may
 * have moved, deleted or added chapters in the outline's text, and their files still have the numbers from before; and their
 * ids may have got lost there. Where no file is the chapter's own, those named by its number stay.
 */
export function currentChapters(
  { outline }: Pick<Project, "outline">,
  chapters: readonly ChapterFile[],
): ChapterFile[] {
  const { byId, byIndex } = outlineLookup(outline);
  const named = chapters.map(({ id, path }) => ({ markerId: id, fileName: baseName(path) }));
  const planned = [...byIndex.values()];
  const lost = lostChapterIds(planned, named);
  const moved = movedUnmarkedFiles(planned, named, lost);
  const placeOf = ({ id, path }: ChapterFile) => byId.get(id) ?? lost.get(id) ?? moved.get(baseName(path));
  const placed = new Map<OutlineChapter, ChapterFile>();
  for (const chapter of chapters) {
    const place = placeOf(chapter);
    if (!place) continue;
    // Of two copies the one that is named by the chapter's number was written last.
    if (place.index === chapter.index && placed.get(place)?.index !== place.index) placed.set(place, chapter);
    else if (!placed.has(place)) placed.set(place, chapter);
  }
  const current = [...placed].map(([{ index, title }, chapter]): ChapterFile => {
    return index === chapter.index ? chapter : { ...chapter, index, title };
  });
  const settled = new Set(current.map(({ index }) => index));
  const goesById = current.some(({ id }) => byId.has(id));
  /**
   * Where ids lead to their files, one that leads nowhere is that of a chapter cut out of the outline. The next one with its
   * number is another chapter, even if it has the same title, or no id yet.
   */
  const isCutOut = ({ id }: ChapterFile) => goesById && isChapterId(id);
  const others = chapters.filter((chapter) => !placeOf(chapter) && !settled.has(chapter.index) && !isCutOut(chapter));
  return [...current, ...others].sort((a, b) => a.index - b.index);
}

/** Looks at one file, or at all when that isn't the chapter's: to go through the whole book there is `listChapters`. */
export function readChapterByIndex(
  book: ChapterBook,
  index: number,
  options: ChapterReadOptions = {},
): Promise<ChapterFile | undefined> {
  return lookAtIndex(book, index, options, () => listChapters(book, options));
}

async function lookAtIndex(
  book: ChapterBook,
  index: number,
  options: ChapterReadOptions,
  listAll: () => Promise<readonly ChapterFile[]>,
): Promise<ChapterFile | undefined> {
  // Looking through all names would slow down every save. These are the number with up to two zeros before it, and with more.
  const files = await listChapterFiles(book, options, [`${index}-`, `0${index}-`, `00${index}-`, "000"]);
  const numbered = files.filter((file) => file.index === index);
  const isAsked = (chapter: ChapterFile) => chapter.index === index;
  const found = currentChapters(book, await readChapterFiles(book, numbered, options)).find(isAsked);
  const { byId, byIndex } = outlineLookup(book.outline);
  const { id = "", title = "" } = byIndex.get(index) ?? {};
  // A file without an id may be another chapter's, and the chapter's own lie under another number. Only all files tell.
  const isOwn =
    id !== "" || (byId.size === 0 && pathKey(baseName(found?.path ?? "")) === pathKey(chapterFileName(index, title)));
  if (found?.id === id && isOwn) return found;
  return currentChapters(book, await listAll()).find(isAsked);
}

export async function readChapterText(book: ChapterBook, index: number): Promise<string | undefined> {
  return (await readChapterByIndex(book, index))?.content;
}

export interface FindChapterOptions {
  fresh?: boolean;
  listed?: readonly ChapterFile[];
}

/**
 * The chapter that carries the id, whatever its number; without one, the chapter with the number. `fresh` reads its file
 * once more, and fails when it can't: for the last look before a text is replaced, which must see what another window
 * wrote. `listed` are the book's chapters, for whoever has them at hand.
 */
export async function findChapter(
  book: ChapterBook,
  { id = "", index }: { id?: string; index?: number },
  { fresh = false, listed }: FindChapterOptions = {},
): Promise<ChapterFile | undefined> {
  const options = { strict: fresh };
  // A chapter that isn't written yet is looked for in both ways, and a phone takes its time over each long listing.
  let listing = listed && Promise.resolve(listed);
  const listAll = () => {
    listing ??= listChapters(book, options);
    return listing;
  };
  let found = index === undefined ? undefined : await lookAtIndex(book, index, options, listAll);
  if (id && found?.id !== id) {
    const chapters = await listAll();
    const current = currentChapters(book, chapters);
    const hasId = (chapter: ChapterFile) => chapter.id === id;
    // A file that has lost its id is still that of the chapter in whose place it is.
    const place = outlineLookup(book.outline).byId.get(id)?.index;
    const isInPlace = (chapter: ChapterFile) => !chapter.id && chapter.index === place;
    found = current.find(hasId) ?? chapters.find(hasId) ?? current.find(isInPlace) ?? found;
  }
  if (!fresh || !found) return found;
  invalidateProjectChapter(book, found.path);
  return (await readChapterFiles(book, [found], options))[0];
}

/** The nearest earlier chapters that have a text, nearest first. */
export async function previousChapterTexts(
  book: ChapterBook,
  index: number,
  count: number,
): Promise<{ index: number; text: string }[]> {
  return count > 0 ? nearestBefore(await writtenChapters(book), index, count) : [];
}

/** The same out of written chapters that are at hand. */
export function nearestBefore(
  chapters: readonly ChapterFile[],
  index: number,
  count: number,
): { index: number; text: string }[] {
  const earlier = chapters.filter((chapter) => chapter.index < index).sort((a, b) => b.index - a.index);
  return earlier.slice(0, count).map((chapter) => ({ index: chapter.index, text: chapter.content }));
}

export async function writtenChapterIndexes(book: ChapterBook, options: ChapterReadOptions = {}): Promise<Set<number>> {
  return new Set((await writtenChapters(book, options)).map(({ index }) => index));
}

async function writtenChapters(book: ChapterBook, options?: ChapterReadOptions): Promise<ChapterFile[]> {
  const chapters = currentChapters(book, await listChapters(book, options));
  return chapters.filter(({ content }) => content.trim() !== "");
}

/** What a path and its text tell of a chapter; undefined when the path is no chapter of the book. */
export function chapterInfoFromPath(
  book: ChapterBook,
  path: string,
  text: string,
): Pick<ChapterFile, "index" | "title" | "id"> | undefined {
  const name = baseName(path);
  const index = chapterIndexFromFileName(name);
  if (index === undefined || path !== joinPath(chaptersFolder(book), name)) return undefined;
  const id = readChapterIdMarker(text)?.id ?? "";
  return { index, title: chapterTitleResolver(book)(id, index, name), id };
}

/** The outline's title for the id, else for the number, else what the file's name says. */
function chapterTitleResolver({ outline }: Pick<Project, "outline">) {
  const { byId, byIndex } = outlineLookup(outline);
  return (id: string, index: number, fileName: string): string =>
    (byId.get(id) ?? byIndex.get(index))?.title ??
    plainChapterFileName(fileName, id).replace(/^\d+-/, "").replace(/\.md$/, "");
}

interface OutlineLookup {
  byId: Map<string, OutlineChapter>;
  byIndex: Map<number, OutlineChapter>;
}

/** An outline is replaced, never edited in place, so what was looked up in it once stays true. */
const outlineLookups = new WeakMap<Outline, OutlineLookup>();

function outlineLookup(outline: Outline): OutlineLookup {
  let lookup = outlineLookups.get(outline);
  if (!lookup) {
    const chapters = outlineChapters(outline);
    lookup = {
      byId: new Map(chapters.flatMap((chapter) => (chapter.id ? [[chapter.id, chapter]] : []))),
      byIndex: new Map(chapters.map((chapter) => [chapter.index, chapter])),
    };
    outlineLookups.set(outline, lookup);
  }
  return lookup;
}

type ListedChapter = ListedFile & { index: number };

function chaptersFolder({ root }: BookFolder): string {
  return joinPath(root, CHAPTERS_DIR);
}

/** `beginnings` are those of the wanted names; others may come along. */
async function listChapterFiles(
  book: ChapterBook,
  { strict = false }: ChapterReadOptions,
  beginnings?: readonly string[],
): Promise<ListedChapter[]> {
  const folder = chaptersFolder(book);
  try {
    const entries = await book.fs.readDir(folder, beginnings);
    return entries.flatMap(({ name, isDirectory, mtime }) => {
      const index = isDirectory ? undefined : chapterIndexFromFileName(name);
      return index === undefined ? [] : [{ path: joinPath(folder, name), index, mtime }];
    });
  } catch (error) {
    // A backup keeps no empty folders: a book restored before its first chapter has none, and that is no failure.
    if (strict && !(await lacksChaptersFolder(book))) throw unreadableChapters(error);
    return [];
  }
}

/** Asked of the folder above it: "does it exist?" is answered with no whenever the device has trouble. */
async function lacksChaptersFolder({ fs, root }: BookFolder): Promise<boolean> {
  try {
    return !(await fs.readDir(root)).some(({ name }) => name === CHAPTERS_DIR);
  } catch {
    return false;
  }
}

async function readChapterFiles(
  book: ChapterBook,
  files: readonly ListedChapter[],
  { strict = false }: ChapterReadOptions,
): Promise<ChapterFile[]> {
  const chapters = await readCachedChapters(book, files);
  const titleOf = chapterTitleResolver(book);
  return files.map(({ path, index }, at) => {
    const read = chapters[at];
    const isUnread = read?.status === "rejected" && !isMissingFileError(read.reason);
    if (read?.status === "rejected" && strict) {
      throw unreadableChapters(read.reason, `「${baseName(path)}」这份文件读不出来，请稍后重试。`);
    }
    const { content, id } = read?.status === "fulfilled" ? read.value : { content: "", id: "" };
    return { index, title: titleOf(id, index, baseName(path)), path, content, id, ...(isUnread && { isUnread }) };
  });
}

function unreadableChapters(cause: unknown, otherwise = "未知错误"): Error {
  return new Error(`读取章节目录失败（chapters/）：${failureText(cause, otherwise)}`, { cause });
}

/** The file at a chapter's number belongs, by its id, to another chapter. */
export interface ChapterIdConflict {
  index: number;
  fileName: string;
  fileId: string;
  outlineId: string;
}

/** Take the file over for the outline's chapter, put it aside and begin a new one, or write nothing. */
export type ChapterIdChoice = "adopt" | "trash" | "cancel";

export interface WriteChapterOptions {
  /**
   * The chapter's id as the caller knows it. Whoever waited since he chose the chapter gives it: its number may have gone
   * to another one, and then nothing is written.
   */
  id?: string;
  /** The file to replace; `undefined` when the caller knows that there is none. Left out, it is looked up. */
  existing?: ChapterFile | undefined;
  /** Fails where a file with a text has come into being since the caller looked, instead of replacing it. */
  onlyNew?: boolean;
  onIdConflict?: (conflict: ChapterIdConflict) => Promise<ChapterIdChoice>;
  /** Goes with the version that is kept of the old text. */
  reason?: SnapshotReason;
}

/**
 * Writes a chapter, whose old text stays as a version, and returns the path. A file keeps its name even when the title
 * has changed. Where a new chapter finds its name taken, it goes beside the file of another chapter; about one whose chapter
 * is gone the author is asked.
 */
export async function writeChapterFile(
  book: ChapterBook,
  index: number,
  title: string,
  text: string,
  options: WriteChapterOptions = {},
): Promise<string> {
  // Where nothing is looked up, the write itself makes the folder.
  if (!("existing" in options)) await book.fs.mkdir(chaptersFolder(book));
  const own = "existing" in options ? options.existing : await readChapterByIndex(book, index, { strict: true });
  const outlineId = outlineLookup(book.outline).byIndex.get(index)?.id ?? "";
  if (options.id && options.id !== outlineId) throw movedMeanwhile(index);
  const leftOver = own ? undefined : await readLeftOver(book, index, title);
  const existing = own ?? leftOver;
  /** The file that gets the new text. */
  let replaced = existing;
  let id = existing?.id || outlineId;
  const owner = existing && outlineLookup(book.outline).byId.get(existing.id);
  if (existing && (owner ? owner.index !== index : leftOver && !outlineId)) {
    // Another chapter lives in it, or this one has no id to take it over with: there is no choice to offer.
    throw idConflictError({ index, fileName: baseName(existing.path), fileId: id, outlineId: outlineId || "未标记" });
  }
  if (existing && outlineId && id !== outlineId) {
    const conflict = { index, fileName: baseName(existing.path), fileId: id, outlineId };
    const choice = (await options.onIdConflict?.(conflict)) ?? "cancel";
    if (choice === "cancel") throw idConflictError(conflict);
    if (choice === "trash") {
      await moveChapterToTrash(book, existing.path, id);
      replaced = undefined;
    }
    id = outlineId;
  }
  const marked = id ? withChapterIdMarker(id, text) : stripChapterIdMarker(text);
  const place: ChapterPlace = replaced
    ? { path: replaced.path, index, id, oldId: replaced.id }
    : {
        path: newChapterPath(book, index, title),
        onlyNew: options.onlyNew,
        ...(id && { otherwise: newChapterPath(book, index, title, id) }),
        index,
        id,
        oldId: "",
      };
  return replaceChapterText(book, place, marked, options.reason);
}

function newChapterPath(book: BookFolder, index: number, title: string, id?: string): string {
  return joinPath(chaptersFolder(book), chapterFileName(index, title, id));
}

/** The file of a chapter that is gone from the outline, under the very name that a new one's would get. */
async function readLeftOver(book: ChapterBook, index: number, title: string): Promise<ChapterFile | undefined> {
  const path = newChapterPath(book, index, title);
  const { id = "", body: content = "" } = readChapterIdMarker(await readTextForUpdate(book.fs, path)) ?? {};
  const isLeftOver = isChapterId(id) && !outlineLookup(book.outline).byId.has(id);
  return isLeftOver ? { index, title, path, content, id } : undefined;
}

function idConflictError({ index, fileName, fileId, outlineId }: ChapterIdConflict): Error {
  return new Error(
    `第${index}章文件「${fileName}」的 id 标记与大纲不一致（文件 ${fileId} / 大纲 ${outlineId}）。` +
      "请先在大纲里做结构调整或人工核对该文件，避免误覆盖。",
  );
}

interface ChapterPlace {
  path: string;
  /** For a new file: where it goes when another chapter's has the path. */
  otherwise?: string;
  onlyNew?: boolean | undefined;
  index: number;
  /** The chapter's own. */
  id: string;
  /** That of the file which the caller found there; "" when it carried none, or there was no file. */
  oldId: string;
}

function movedMeanwhile(index: number): Error {
  return new Error(`第${index}章在保存期间被移动或删除，这次没有写入。请刷新后再保存。`);
}

/**
 * Two replacements of one file follow each other, so that the second keeps a version of what the first wrote; and none
 * comes between the steps of a change of structure. Returns the path written.
 */
function replaceChapterText(
  book: ChapterBook,
  { path, otherwise, onlyNew, index, id, oldId }: ChapterPlace,
  text: string,
  reason?: SnapshotReason,
): Promise<string> {
  const { fs, root } = book;
  return inChapterTurn(book, async () => {
    // A change of structure may have had its turn since the path was made of the number.
    const { byId } = outlineLookup(book.outline);
    const owner = byId.get(id);
    if (owner && owner.index !== index) throw movedMeanwhile(index);
    // Read here and not earlier: the author may have taken his time over a question. A text that can't be read can't be
    // kept either, so it isn't replaced.
    const read = async (at: string) => {
      const raw = await readTextForUpdate(fs, at);
      const storedId = readChapterIdMarker(raw)?.id ?? "";
      return { path: at, raw, storedId, isAnothers: storedId !== id && byId.has(storedId) };
    };
    let file = await read(path);
    if (file.isAnothers && otherwise) file = await read(otherwise);
    const { raw, storedId } = file;
    if (oldId ? storedId !== oldId : file.isAnothers || (onlyNew && raw)) throw movedMeanwhile(index);
    const next = reason === "manual" ? text : undefined;
    // What a model wrote has a copy of its own and can wait, while the text that it takes the place of stands only here.
    const isGivenUp = reason === "ai" && !text.includes(stripChapterIdMarker(raw).trim());
    const keep = isGivenUp ? requireChapterSnapshot : saveChapterSnapshotSafe;
    await keep(fs, root, { key: snapshotKey(storedId, index), raw, reason, next });
    try {
      await fs.writeFile(file.path, text);
    } finally {
      invalidateProjectChapter(book, file.path);
    }
    return file.path;
  });
}

/**
 * Changes the text that a chapter's file holds at this moment, id line included, and keeps the old one as a version. Fails
 * when the file is gone or another chapter's, or when no version can be kept. When `change` answers nothing, nothing is
 * written. Tells whether it has written.
 */
export function changeChapterText(
  book: ChapterBook,
  file: ChapterFile,
  change: (raw: string) => string | undefined,
  reason: SnapshotReason,
): Promise<boolean> {
  const { fs, root } = book;
  return inChapterTurn(book, async () => {
    const raw = await fs.readFile(file.path).catch((error: unknown) => {
      throw isMissingFileError(error) ? movedMeanwhile(file.index) : error;
    });
    const changed = changedChapter(book, file, raw, change);
    if (!changed) return false;
    await requireChapterSnapshot(fs, root, { ...changed.version, reason });
    await writeChangedChapter(book, file, changed);
    return true;
  });
}

export interface ChangedChapter {
  text: string;
  /** Of the text that it takes the place of. */
  version: Pick<SnapshotRequest, "key" | "raw">;
}

/** What the file of `raw` is to hold; undefined when it stays as it is. Fails when it is another chapter's by now. */
export function changedChapter(
  book: ChapterBook,
  { id, index }: ChapterFile,
  raw: string,
  change: (raw: string) => string | undefined,
): ChangedChapter | undefined {
  const storedId = readChapterIdMarker(raw)?.id ?? "";
  const owner = outlineLookup(book.outline).byId.get(storedId);
  if (id ? storedId !== id : owner && owner.index !== index) throw movedMeanwhile(index);
  const changed = change(raw);
  if (changed === undefined) return undefined;
  const text = storedId ? withChapterIdMarker(storedId, changed) : changed;
  return text === raw ? undefined : { text, version: { key: snapshotKey(storedId, index), raw } };
}

/** For whoever has the turn, and has kept the version. */
export async function writeChangedChapter(
  book: BookFolder,
  { path }: ChapterFile,
  { text }: ChangedChapter,
): Promise<void> {
  try {
    await book.fs.writeFile(path, text);
  } finally {
    invalidateProjectChapter(book, path);
  }
  notifyProjectChanged();
}

/** The question that settles a conflict of ids; `writeChapterFile` takes it as its `onIdConflict`. */
export async function askChapterIdConflict(ctx: ProjectContext, conflict: ChapterIdConflict): Promise<ChapterIdChoice> {
  const { index, fileName, fileId, outlineId } = conflict;
  const message = [
    `第${index}章文件「${fileName}」的身份标记（${fileId}）与新大纲章卡（${outlineId}）不一致，多半是重排大纲后的孤儿文件。`,
    `也就是说：这里放着一份旧稿，不属于大纲里现在的第${index}章。`,
    "",
    "「收养对齐」：文件归入新大纲本章，本次内容写入并覆盖旧正文；",
    "「移入回收站」：旧文件移入 chapters/trash/（可找回），按新大纲另起新文件；",
    "「取消」：本次不写入，旧文件原样保留。",
  ].join("\n");
  const choice = await ctx.adapter.interaction.confirm(message, ["收养对齐", "移入回收站", "取消"], {
    modal: true,
    level: "warn",
  });
  if (choice === "收养对齐") return "adopt";
  return choice === "移入回收站" ? "trash" : "cancel";
}

/** Puts a chapter's file aside under a name that is still free there; the id tells files of one name apart. */
export function moveChapterToTrash(book: BookFolder, path: string, id: string): Promise<void> {
  const trash = joinPath(chaptersFolder(book), TRASH_DIR);
  return inChapterTurn(book, async () => {
    await book.fs.mkdir(trash);
    const taken = new Set((await book.fs.readDir(trash)).map(({ name }) => pathKey(name)));
    await book.fs.move(path, joinPath(trash, freeTrashName(taken, baseName(path), id)));
    invalidateProjectChapter(book, path);
  });
}
