/**
 * A book's machine record, "novel.json": its title, how far the automatic follow-up work has come, and what the author
 * dismissed. A folder is a book exactly when it holds this file.
 */
import { isRecord } from "../../../core/text/json-record.ts";
import { cutToLength, truncateWithEllipsis } from "../../../core/text/word-count.ts";
import { isMissingFileError } from "../file-store.ts";
import { enqueueByKey } from "../keyed-queue.ts";
import { PROJECT_META_FILE } from "../project-layout.ts";
import { joinPath } from "../store-paths.ts";
import type { BookFolder } from "./project.ts";
import { keepDamagedText } from "./text-files.ts";

const OUTLINE_SYNC_SOURCES = ["drift", "deviation"] as const;
export type OutlineSyncSource = (typeof OUTLINE_SYNC_SOURCES)[number];

export const OUTLINE_SYNC_LOG_MAX = 20;
const OUTLINE_SYNC_ITEMS_MAX = 10;
const OUTLINE_SYNC_ITEM_LENGTH = 60;
/**
 * Far beyond any title. The shelf shows it at every start, and browsers take minutes to lay out a long run of combining
 * marks: one imported book would keep the author from all his others.
 */
const TITLE_MAX_LENGTH = 200;
/** They turn all that stands behind them: the sentences in which a title is named would be read from their end. */
const DIRECTION_MARKS_RE = /[\u202a-\u202e\u2066-\u2069]/g;

/** One write-back of findings into the outline. */
export interface OutlineSyncEntry {
  /** ISO date-time. */
  at: string;
  /** Which reports the proposals came from. */
  sources: OutlineSyncSource[];
  /** Lowest and highest chapter touched; 0 when none. */
  from: number;
  to: number;
  applied: number;
  /** Short descriptions of the proposals. */
  items: string[];
  /** Book-relative path of the outline as it was before. Comes from a file: check it before use. */
  snapshot: string;
}

/** A write-back that was begun and not yet recorded. */
export interface OutlineSyncPending {
  at: string;
  /** Book-relative path of the outline as it was before. Comes from a file: check it before use. */
  snapshot: string;
  /** Findings to dismiss once it has landed. */
  ids: string[];
  log: OutlineSyncEntry;
}

/** What the bookshelf shows, as last computed. */
export interface ShelfSummary {
  words: number;
  /** Chapters that have a text. */
  written: number;
  /** ISO date-time. */
  updatedAt: string;
}

export interface ProjectMeta {
  title: string;
  /** For the record only: a crash leaves "running" behind, so nothing may depend on it. */
  batch: { status: "idle" | "running" };
  canonSyncedThrough: number;
  /** The chapters up to there that the story bible hasn't read, by their `snapshotKey`. */
  canonPassedOver?: string[];
  canonPatchThrough: number;
  driftCheckedThrough: number;
  autoReviewDoneThrough: number;
  /** Ids of findings that the author dismissed. */
  ignoredIssues: string[];
  /** Per review key, the fingerprint of the text last reviewed. */
  reviewFingerprints?: Record<string, number>;
  outlineSyncLog?: OutlineSyncEntry[];
  outlineSyncPending?: OutlineSyncPending;
  /** Per ledger that is read out of the chapters, the last chapter that was read for it, by its `snapshotKey`. */
  ledgersReadThrough?: Record<string, string>;
  shelf?: ShelfSummary;
  // Members that this version doesn't know are there too: they survive reading and writing.
}

/** The part of an open book that its record needs. */
export interface ProjectMetaHolder extends BookFolder {
  meta: ProjectMeta;
  /** The file was there but unreadable as a record when the book was loaded. */
  metaCorrupt?: boolean;
}

export function defaultProjectMeta(title: string): ProjectMeta {
  return {
    title,
    batch: { status: "idle" },
    canonSyncedThrough: 0,
    canonPatchThrough: 0,
    driftCheckedThrough: 0,
    autoReviewDoneThrough: 0,
    ignoredIssues: [],
  };
}

function asObject(value: unknown): Record<string, unknown> | undefined {
  return isRecord(value) ? value : undefined;
}

function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}

/** A number as a count: its floor, never below 0; anything else is 0. */
function asCount(value: unknown): number {
  return isFiniteNumber(value) ? Math.max(0, Math.floor(value)) : 0;
}

function asNames(value: unknown): string[] {
  const names = asList(value).filter(isFilledText);
  return [...new Set(names.map((name) => name.trim()))];
}

function parseRecord<Value>(
  value: unknown,
  isValue: (value: unknown) => value is Value,
): Record<string, Value> | undefined {
  const kept = Object.entries(asObject(value) ?? {}).filter((entry): entry is [string, Value] => isValue(entry[1]));
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

function parseOutlineSyncEntry(value: unknown): OutlineSyncEntry | undefined {
  const stored = asObject(value);
  if (!stored || !isFilledText(stored.at) || !isFilledText(stored.snapshot)) return undefined;
  const sources = asList(stored.sources).filter((source): source is OutlineSyncSource =>
    OUTLINE_SYNC_SOURCES.some((known) => known === source),
  );
  if (sources.length === 0) return undefined;
  const items = asList(stored.items).filter(isFilledText).slice(0, OUTLINE_SYNC_ITEMS_MAX);
  return {
    at: stored.at,
    sources,
    from: asCount(stored.from),
    to: asCount(stored.to),
    applied: asCount(stored.applied),
    items: items.map((item) => truncateWithEllipsis(item, OUTLINE_SYNC_ITEM_LENGTH)),
    snapshot: stored.snapshot,
  };
}

function normalizeOutlineSyncLog(value: unknown): OutlineSyncEntry[] | undefined {
  const entries = asList(value)
    .map(parseOutlineSyncEntry)
    .filter((entry) => entry !== undefined);
  return entries.length > 0 ? entries.slice(-OUTLINE_SYNC_LOG_MAX) : undefined;
}

function normalizeOutlineSyncPending(value: unknown): OutlineSyncPending | undefined {
  const stored = asObject(value);
  if (!stored || !isFilledText(stored.at) || !isFilledText(stored.snapshot)) return undefined;
  const ids = asList(stored.ids).filter(isFilledText);
  const log = parseOutlineSyncEntry(stored.log);
  return ids.length > 0 && log ? { at: stored.at, snapshot: stored.snapshot, ids, log } : undefined;
}

function parseShelfSummary(value: unknown): ShelfSummary | undefined {
  const stored = asObject(value);
  const isCount = (count: unknown): count is number =>
    typeof count === "number" && count >= 0 && count <= Number.MAX_SAFE_INTEGER;
  if (!stored || !isCount(stored.words) || !isCount(stored.written) || !isFilledText(stored.updatedAt)) {
    return undefined;
  }
  return { words: Math.floor(stored.words), written: Math.floor(stored.written), updatedAt: stored.updatedAt };
}

/** Fails only when the text is not JSON: a member of the wrong kind falls back to its default. */
export function parseProjectMeta(text: string, defaultTitle = ""): ProjectMeta {
  // Trimmed because some editors put an invisible mark at the beginning.
  const stored = asObject(JSON.parse(text.trim())) ?? {};
  const defaults = defaultProjectMeta(defaultTitle);
  const passedOver = asNames(stored.canonPassedOver);
  const title = typeof stored.title === "string" ? stored.title.replace(DIRECTION_MARKS_RE, "") : defaultTitle;
  const meta: ProjectMeta = {
    ...defaults,
    ...stored,
    title: cutToLength(title, TITLE_MAX_LENGTH),
    batch: { ...defaults.batch, ...asObject(stored.batch) },
    canonSyncedThrough: asCount(stored.canonSyncedThrough),
    canonPatchThrough: asCount(stored.canonPatchThrough),
    driftCheckedThrough: asCount(stored.driftCheckedThrough),
    autoReviewDoneThrough: asCount(stored.autoReviewDoneThrough),
    ignoredIssues: asNames(stored.ignoredIssues),
    canonPassedOver: passedOver.length > 0 ? passedOver : undefined,
    reviewFingerprints: parseRecord(stored.reviewFingerprints, isFiniteNumber),
    outlineSyncLog: normalizeOutlineSyncLog(stored.outlineSyncLog),
    outlineSyncPending: normalizeOutlineSyncPending(stored.outlineSyncPending),
    ledgersReadThrough: parseRecord(stored.ledgersReadThrough, isFilledText),
    shelf: parseShelfSummary(stored.shelf),
  };
  return withoutAbsentMembers(meta);
}

function withoutAbsentMembers(meta: ProjectMeta): ProjectMeta {
  return Object.fromEntries(Object.entries(meta).filter(([, value]) => value !== undefined)) as ProjectMeta;
}

export function serializeProjectMeta(meta: ProjectMeta): string {
  return `${JSON.stringify(meta, null, 2)}\n`;
}

/**
 * Writes the record and makes it the book's `meta`. Callers pass a whole record, a copy of `meta` with their own members
 * changed; only those members reach the file, so that a rename during a batch, or two saves at once, both survive. Without
 * a file there is no book any more, and nothing is written: whoever still reads a deleted book must not bring it back.
 */
export function saveProjectMeta(project: ProjectMetaHolder, meta: ProjectMeta): Promise<void> {
  const before = project.meta;
  const changes = changedMembers(before, meta);
  const path = joinPath(project.root, PROJECT_META_FILE);
  return enqueueByKey(path, async () => {
    const text = await readStoredText(project);
    if (text === undefined) return;
    const stored = await parseStoredMeta(project, text);
    const changed = stored && { ...stored, ...changes };
    if (changed && changes.ignoredIssues && before !== meta) {
      changed.ignoredIssues = withListChanges(stored.ignoredIssues, before.ignoredIssues, changes.ignoredIssues);
    }
    const saved = withoutAbsentMembers(changed ?? meta);
    await project.fs.writeFile(path, serializeProjectMeta(saved));
    project.meta = saved;
    project.metaCorrupt = false;
  });
}

/** For a record that another window has written. */
export function rereadProjectMeta(project: ProjectMetaHolder): Promise<void> {
  return enqueueByKey(joinPath(project.root, PROJECT_META_FILE), async () => {
    project.meta = (await parseStoredMeta(project, (await readStoredText(project)) ?? "")) ?? project.meta;
  });
}

/** The author dismisses one finding after the other, faster than they are saved: each save adds or removes its own. */
function withListChanges(stored: readonly string[], before: readonly string[], after: readonly string[]): string[] {
  const [old, now] = [new Set(before), new Set(after)];
  const kept = stored.filter((item) => now.has(item) || !old.has(item));
  return [...new Set([...kept, ...after.filter((item) => !old.has(item))])];
}

/** What differs by value; a removed member is there as `undefined`. */
function changedMembers(before: ProjectMeta, after: ProjectMeta): Partial<ProjectMeta> {
  // A record edited in place can't be told from itself: all of it counts as changed.
  if (before === after) return { ...after };
  const old = new Map<string, unknown>(Object.entries(before));
  const changes = new Map<string, unknown>();
  for (const [key, value] of Object.entries(after)) {
    if (JSON.stringify(old.get(key)) !== JSON.stringify(value)) changes.set(key, value);
    old.delete(key);
  }
  for (const removed of old.keys()) changes.set(removed, undefined);
  return Object.fromEntries(changes);
}

/** Undefined only when there is no file: one that can't be read fails the call. */
async function readStoredText({ fs, root }: BookFolder): Promise<string | undefined> {
  try {
    return await fs.readFile(joinPath(root, PROJECT_META_FILE));
  } catch (error) {
    if (isMissingFileError(error)) return undefined;
    throw error;
  }
}

/** A text that is no record is put aside first. */
async function parseStoredMeta({ fs, root, meta }: ProjectMetaHolder, text: string): Promise<ProjectMeta | undefined> {
  if (text.trim() === "") return undefined;
  try {
    return parseProjectMeta(text, meta.title);
  } catch {
    await keepDamagedText(fs, root, "novel", text);
    return undefined;
  }
}

/** The next review looks at every text again. */
export async function clearReviewFingerprints(project: ProjectMetaHolder): Promise<void> {
  if (!project.meta.reviewFingerprints) return;
  await saveProjectMeta(project, { ...project.meta, reviewFingerprints: undefined });
}
