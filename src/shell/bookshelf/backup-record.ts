/**
 * Books live on one device only. Each book remembers its last export, and the shelf and the opening of a book say so
 * when that was too long ago.
 */
import { localDayKey } from "../../../core/text/dates.ts";
import { parseJsonRecord } from "../../../core/text/json-record.ts";
import { type FileStore, readTextOrEmpty } from "../../platform/file-store.ts";
import type { KeyValueStore } from "../../platform/platform-adapter.ts";
import { CHAPTERS_DIR, META_DIR } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";
import { readStoredMap } from "../../platform/stored-collections.ts";
import type { BookEntry } from "./known-books.ts";

const BACKUP_RECORD_FILE = "backup.json";
/** From a book's root to the time until which the shelf is silent about it. */
const BACKUP_SNOOZE_KEY = "novel.backupSnooze";
/** From a book's root to the day of its last notice. */
const BACKUP_NOTICE_KEY = "novel.backupTargetNotice";
const NOTICED_BOOKS_MAX = 20;

const DAY_MS = 86_400_000;
const BACKUP_REMIND_DAYS = 7;
const BACKUP_SNOOZE_DAYS = 3;

interface BackupRecord {
  version: 1;
  /** ISO time. */
  lastExportAt?: string;
  lastExportFormat?: string;
  exports: number;
}

export interface BackupReminder {
  root: string;
  title: string;
  /** Whole days since the last export; absent when there was none. */
  days?: number;
  never: boolean;
}

export function parseBackupRecord(text: string): BackupRecord {
  const { lastExportAt, lastExportFormat, exports } = parseJsonRecord(text) ?? {};
  const record: BackupRecord = { version: 1, exports: 0 };
  if (typeof lastExportAt === "string" && !Number.isNaN(Date.parse(lastExportAt))) record.lastExportAt = lastExportAt;
  if (typeof lastExportFormat === "string" && lastExportFormat.trim())
    record.lastExportFormat = lastExportFormat.trim();
  if (typeof exports === "number" && Number.isFinite(exports) && exports > 0) record.exports = Math.floor(exports);
  else if (record.lastExportAt) record.exports = 1;
  return record;
}

export async function readBackupRecord(fs: FileStore, root: string): Promise<BackupRecord> {
  return parseBackupRecord(await readTextOrEmpty(fs, recordPath(root)));
}

/** An export never fails because of its record. */
export async function recordExport(fs: FileStore, root: string, format: string, now = new Date()): Promise<void> {
  try {
    const { exports } = await readBackupRecord(fs, root);
    const record: BackupRecord = {
      version: 1,
      lastExportAt: now.toISOString(),
      lastExportFormat: format,
      exports: exports + 1,
    };
    await fs.mkdir(joinPath(root, META_DIR));
    await fs.writeFile(recordPath(root), JSON.stringify(record, null, 2));
  } catch (error) {
    console.warn("[backup] export not recorded", error);
  }
}

function recordPath(root: string): string {
  return joinPath(root, META_DIR, BACKUP_RECORD_FILE);
}

export function daysSinceExport(record: BackupRecord, now = Date.now()): number | undefined {
  const time = record.lastExportAt === undefined ? Number.NaN : Date.parse(record.lastExportAt);
  return Number.isNaN(time) ? undefined : Math.max(0, Math.floor((now - time) / DAY_MS));
}

interface ReminderFacts {
  record: BackupRecord;
  now: number;
  snoozedUntil: number;
  /** Days without an export after which to remind. */
  days?: number | undefined;
}

function evaluateBackupReminder({ record, now, snoozedUntil, days: limit = BACKUP_REMIND_DAYS }: ReminderFacts) {
  const days = daysSinceExport(record, now);
  const remind = snoozedUntil <= now && (days === undefined || days >= limit);
  return { remind, never: days === undefined, ...(days !== undefined && { days }) };
}

export function backupReminderText({ days, never }: Pick<BackupReminder, "days" | "never">, title: string): string {
  const fact = never ? `《${title}》还没有导出过备份` : `《${title}》已经 ${days} 天没有导出备份`;
  return `${fact}——点右上角「⋯ → 导出中心」可以放一份到本机或网盘，换机、清缓存都不怕丢。`;
}

function backupSnoozedUntil(kv: KeyValueStore, root: string): number {
  const until = readStoredMap(kv, BACKUP_SNOOZE_KEY).get(root);
  return typeof until === "number" && Number.isFinite(until) ? until : 0;
}

export function snoozeBackupReminder(kv: KeyValueStore, root: string, now = Date.now()): Promise<void> {
  const until = readStoredMap(kv, BACKUP_SNOOZE_KEY).set(root, now + BACKUP_SNOOZE_DAYS * DAY_MS);
  return kv.set(BACKUP_SNOOZE_KEY, Object.fromEntries(until));
}

/** True for the first notice of the day about this book. */
export async function markBackupNoticeToday(kv: KeyValueStore, root: string, now = new Date()): Promise<boolean> {
  const today = localDayKey(now);
  const days = readStoredMap(kv, BACKUP_NOTICE_KEY);
  if (days.get(root) === today) return false;
  days.set(root, today);
  await kv.set(BACKUP_NOTICE_KEY, Object.fromEntries([...days].slice(-NOTICED_BOOKS_MAX)));
  return true;
}

/** By names alone, where the store can list them: it may otherwise ask the device about every single chapter. */
async function hasChapterFiles(fs: FileStore, root: string): Promise<boolean> {
  const folder = joinPath(root, CHAPTERS_DIR);
  try {
    if (fs.listNames) return (await fs.listNames(folder)).some((name) => name.endsWith(".md"));
    return (await fs.readDir(folder)).some((entry) => !entry.isDirectory);
  } catch {
    return false;
  }
}

interface FindReminderOptions {
  now?: number;
  /** Comes before all others. */
  preferRoot?: string | undefined;
  skipRoots?: readonly string[];
  days?: number;
}

/** The first book that needs a backup. */
export async function findBackupReminder(
  fs: FileStore,
  kv: KeyValueStore,
  books: readonly BookEntry[],
  { now = Date.now(), preferRoot, skipRoots = [], days }: FindReminderOptions = {},
): Promise<BackupReminder | undefined> {
  const preferred = books.filter((book) => book.root === preferRoot);
  const ordered = [...preferred, ...books.filter((book) => book.root !== preferRoot)];
  for (const { root, title, shelf } of ordered) {
    if (skipRoots.includes(root)) continue;
    const facts = { record: await readBackupRecord(fs, root), now, snoozedUntil: backupSnoozedUntil(kv, root), days };
    const { remind, ...age } = evaluateBackupReminder(facts);
    // The folder is the last to be asked: listing the chapters of every book would hold up the shelf.
    if (remind && (shelf?.written || (await hasChapterFiles(fs, root)))) return { root, title, ...age };
  }
  return undefined;
}
