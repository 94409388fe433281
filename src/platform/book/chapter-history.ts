/**
 * The earlier versions of each chapter. Whatever replaces a chapter's text saves the old one here first, under the
 * chapter's id, so that it outlives renumbering and renaming; everything known of a version stands in its file name, so
 * that thousands can be listed without reading one.
 */
import { isChapterId, stripChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import { futureLast, localDayKey } from "../../../core/text/dates.ts";
import { countWords } from "../../../core/text/word-count.ts";
import type { FileMove, FileStore, TextFile } from "../file-store.ts";
import { writeNewFiles } from "../new-files.ts";
import { CHAPTER_HISTORY_DIR } from "../project-layout.ts";
import { joinPath } from "../store-paths.ts";
import { sha256Hex } from "./text-digest.ts";

/** What a text was replaced by. The words stand in the names of stored versions. */
const SNAPSHOT_REASONS = ["save", "manual", "ai", "proofread", "typeset", "structure", "restore"] as const;
export type SnapshotReason = (typeof SNAPSHOT_REASONS)[number];

export interface ChapterSnapshot {
  /** The file name. */
  id: string;
  /** Epoch milliseconds. */
  at: number;
  hash: string;
  reason: SnapshotReason;
  words: number;
  /** The chapter's key, which names the folder of its versions. */
  dirKey: string;
}

export interface SnapshotRequest {
  key: string;
  /** The chapter file as it stands, id marker included. */
  raw: string;
  reason?: SnapshotReason;
  /** What the author has made of it. Left out, the text counts as given up. */
  next?: string;
  /** Epoch milliseconds, when not the current time. */
  now?: number;
}

export const SNAPSHOT_KEEP_NEWEST = 10;
/** Beyond the newest, how many older days keep their last version. */
export const SNAPSHOT_KEEP_DAYS = 7;

/**
 * Whoever saves every few sentences would soon have ten versions of the last quarter of an hour, and none from before the
 * change that he regrets. While he only adds, all of the old text is in the new one, and a version now and then will do.
 */
const ADDING_MS = 10 * 60_000;

const SNAPSHOT_NAME_RE = /^(\d{13})-([0-9a-f]{16})-([a-z]{1,16})-(\d{1,10})\.md$/;

/** A chapter goes by its number when it has no id, or one of a form that names no folder. */
export function snapshotKey(id: string, index: number): string {
  return isChapterId(id) ? id : `i${index}`;
}

export function isSnapshotKey(text: string): boolean {
  return isChapterId(text) || /^i[1-9]\d*$/.test(text);
}

function snapshotDir(root: string, key: string): string {
  return joinPath(root, CHAPTER_HISTORY_DIR, key);
}

/** Tells whether a text changed, and names its file. */
function snapshotDigest(text: string): string {
  return sha256Hex(text).slice(0, 16);
}

/** Newest first; names of another form are no versions. */
export function parseSnapshotEntries(key: string, names: readonly string[]): ChapterSnapshot[] {
  const snapshots = names.flatMap((id): ChapterSnapshot[] => {
    const [, at, hash = "", word, words] = SNAPSHOT_NAME_RE.exec(id) ?? [];
    const reason = SNAPSHOT_REASONS.find((known) => known === word) ?? "save";
    return at ? [{ id, at: Number(at), hash, reason, words: Number(words), dirKey: key }] : [];
  });
  return snapshots.sort((a, b) => b.at - a.at || (a.id < b.id ? 1 : -1));
}

export async function listChapterSnapshots(fs: FileStore, root: string, key: string): Promise<ChapterSnapshot[]> {
  return isSnapshotKey(key) ? parseSnapshotEntries(key, await listFolderNames(fs, snapshotDir(root, key))) : [];
}

/** The keys of all chapters that have a history. */
export async function listSnapshotKeys(fs: FileStore, root: string): Promise<string[]> {
  return (await listFolderNames(fs, joinPath(root, CHAPTER_HISTORY_DIR))).filter(isSnapshotKey).sort();
}

/** From each key to the names in its folder, in one call; undefined where the store can't. */
export async function listSnapshotTree(fs: FileStore, root: string): Promise<Map<string, string[]> | undefined> {
  try {
    const tree = await fs.listTree?.(joinPath(root, CHAPTER_HISTORY_DIR));
    return tree && new Map([...tree].filter(([key]) => isSnapshotKey(key)));
  } catch {
    return undefined;
  }
}

async function listFolderNames(fs: FileStore, folder: string): Promise<string[]> {
  try {
    if (fs.listNames) return await fs.listNames(folder);
  } catch {
    // The full listing may still do.
  }
  try {
    return (await fs.readDir(folder)).map(({ name }) => name);
  } catch {
    return [];
  }
}

/** Key and name may come from a page: only the two forms that versions have ever become a path. */
export async function readChapterSnapshot(fs: FileStore, root: string, key: string, name: string): Promise<string> {
  if (!isSnapshotKey(key) || !SNAPSHOT_NAME_RE.test(name)) throw new Error("版本记录不存在或已损坏。");
  return fs.readFile(joinPath(snapshotDir(root, key), name));
}

/** Of versions listed newest first: the newest, and the last one of each of some older days. */
export function selectRetainedSnapshots(snapshots: readonly ChapterSnapshot[]): ChapterSnapshot[] {
  const kept = snapshots.slice(0, SNAPSHOT_KEEP_NEWEST);
  const days = new Set(kept.map(({ at }) => localDayKey(at)));
  const lastDay = days.size + SNAPSHOT_KEEP_DAYS;
  for (const snapshot of snapshots.slice(SNAPSHOT_KEEP_NEWEST)) {
    if (days.size === lastDay) break;
    const day = localDayKey(snapshot.at);
    if (!days.has(day)) kept.push(snapshot);
    days.add(day);
  }
  return kept;
}

/** Saves a version; nothing for a blank text, one equal to the newest version, or a chapter whose id is no key. */
export async function saveChapterSnapshot(
  fs: FileStore,
  root: string,
  request: SnapshotRequest,
): Promise<ChapterSnapshot | undefined> {
  const { key, raw } = request;
  if (!hasVersions(request)) return undefined;
  const change = planSnapshot(request, await listChapterSnapshots(fs, root, key));
  if (!change) return undefined;
  const path = joinPath(snapshotDir(root, key), change.saved.id);
  try {
    await fs.writeFile(path, raw);
  } catch (error) {
    // Some devices complain about a text that is there, and whole. Half a text would pass for the whole the next time.
    if ((await fs.readFile(path).catch(() => undefined)) !== raw) {
      await deleteSnapshots(fs, root, [change.saved]);
      throw error;
    }
  }
  await deleteSnapshots(fs, root, change.outdated);
  return change.saved;
}

/** Whether versions are kept of such a text at all. */
function hasVersions({ key, raw }: SnapshotRequest): boolean {
  return isSnapshotKey(key) && stripChapterIdMarker(raw).trim() !== "";
}

interface SnapshotChange {
  saved: ChapterSnapshot;
  outdated: ChapterSnapshot[];
}

/** `existing` are the chapter's versions, newest first. */
function planSnapshot(
  { key, raw, reason = "save", next, now = Date.now() }: SnapshotRequest,
  existing: readonly ChapterSnapshot[],
): SnapshotChange | undefined {
  const hash = snapshotDigest(raw);
  const [newest] = existing;
  if (newest?.hash === hash) return undefined;
  if (newest && next !== undefined && Math.abs(now - newest.at) < ADDING_MS && isAddition(raw, next)) return undefined;

  const words = countWords(stripChapterIdMarker(raw));
  const taken = new Set(existing.map(({ id }) => id));
  const nameAt = (at: number) => `${String(at).padStart(13, "0")}-${hash}-${reason}-${words}.md`;
  let at = now;
  while (taken.has(nameAt(at))) at++;
  const saved: ChapterSnapshot = { id: nameAt(at), at, hash, reason, words, dirKey: key };

  const others = futureLast(existing, (snapshot, time) => snapshot.at > time, now);
  const retained = new Set(selectRetainedSnapshots([saved, ...others]));
  return { saved, outdated: existing.filter((snapshot) => !retained.has(snapshot)) };
}

/** One piece was put in, and nothing taken out. */
function isAddition(before: string, after: string): boolean {
  let start = 0;
  while (start < before.length && before[start] === after[start]) start++;
  return after.length >= before.length && after.endsWith(before.slice(start));
}

async function deleteSnapshots(fs: FileStore, root: string, snapshots: readonly ChapterSnapshot[]): Promise<void> {
  await Promise.allSettled(snapshots.map(({ dirKey, id }) => fs.delete(joinPath(snapshotDir(root, dirKey), id))));
}

/**
 * What brings versions that were kept under a chapter's number to its id. `ids` has them by the number; the paths are
 * book-relative.
 */
export async function numberedSnapshotMoves(
  fs: FileStore,
  root: string,
  ids: ReadonlyMap<number, string>,
): Promise<FileMove[]> {
  const moves: FileMove[] = [];
  for (const key of await listSnapshotKeys(fs, root)) {
    const id = ids.get(Number(/^i([1-9]\d*)$/.exec(key)?.[1]));
    if (!isChapterId(id)) continue;
    for (const { id: name } of await listChapterSnapshots(fs, root, key)) {
      moves.push({ from: joinPath(CHAPTER_HISTORY_DIR, key, name), to: joinPath(CHAPTER_HISTORY_DIR, id, name) });
    }
  }
  return moves;
}

/** For fewer chapters, a look at all histories takes longer than one at each. */
const MANY_CHAPTERS = 32;

/** The same before the texts of many chapters are replaced, with fewer calls to a store that can list all versions at once. */
export async function saveChapterSnapshotsSafe(
  fs: FileStore,
  root: string,
  requests: readonly SnapshotRequest[],
): Promise<void> {
  if (requests.length > MANY_CHAPTERS && fs.listTree) {
    try {
      return await saveManySnapshots(fs, root, requests.filter(hasVersions));
    } catch {
      // One by one, those that can be saved are.
    }
  }
  for (const request of requests) await saveChapterSnapshotSafe(fs, root, request);
}

async function saveManySnapshots(fs: FileStore, root: string, requests: readonly SnapshotRequest[]): Promise<void> {
  await fs.mkdir(joinPath(root, CHAPTER_HISTORY_DIR));
  const tree = await listSnapshotTree(fs, root);
  if (!tree) throw new Error("章节历史读不出来。");
  const files: TextFile[] = [];
  const outdated: ChapterSnapshot[] = [];
  for (const request of requests) {
    const change = planSnapshot(request, parseSnapshotEntries(request.key, tree.get(request.key) ?? []));
    if (!change) continue;
    files.push({ path: joinPath(snapshotDir(root, request.key), change.saved.id), text: request.raw });
    outdated.push(...change.outdated);
  }
  await writeNewFiles(fs, files);
  await deleteSnapshots(fs, root, outdated);
}

/** Before a text is replaced. Without the version it would be gone, so one hiccup of the store must not count. */
export async function requireChapterSnapshot(fs: FileStore, root: string, request: SnapshotRequest): Promise<void> {
  const save = () => saveChapterSnapshot(fs, root, request);
  await save().catch(save);
}

/** The same where a history that can't be written must not keep the author from saving his work. */
export async function saveChapterSnapshotSafe(fs: FileStore, root: string, request: SnapshotRequest): Promise<void> {
  await requireChapterSnapshot(fs, root, request).catch(() => {});
}
