/**
 * What the desk keeps of a workspace between two openings: the reports and what was developed from them. The file travels in
 * backups and may come from anywhere, so each of its members is looked at.
 */

import { isRecord, parseJsonRecord } from "../../text/json-record.ts";
import { cutToLength } from "../../text/word-count.ts";
import { type HotListEntry, parseRankScanReport } from "../hot-list/hot-list-reply.ts";
import { snapshotScopeLine } from "../hot-list/scan-scope.ts";
import { EMPTY_STORY_ENGINE, type StoryEngine } from "../story-engine.ts";
import type { DevPackInspiration } from "../topic/market-intel.ts";
import { type KeptWork, keptWork, parseKeptWork } from "./kept-work.ts";
import type { StitchRequest } from "./rankscan-protocol.ts";
import type { RankscanWork } from "./rankscan-work.ts";

export interface SessionReport {
  id: string;
  title: string;
  text: string;
  entry: HotListEntry;
  saved: boolean;
  truncated: boolean;
  incomplete: boolean;
}

/** A premise as it was generated, so that the author can come back to it. */
export interface PremiseVersion {
  id: string;
  label: string;
  engineIndex: number;
  engineTitle: string;
  text: string;
}

/** The books that a scan has brought. */
interface KeptHotList {
  entries: HotListEntry[];
  raw: string;
  overview: string;
  truncated: boolean;
  /** What it was limited to, as snapshots say it. */
  scope: string;
  /** It stands among the snapshots. */
  isArchived: boolean;
}

export interface RankscanSession {
  version: 1;
  savedAt: string;
  hotList?: KeptHotList | undefined;
  /** A report that was still being written. */
  arriving?: { entry: HotListEntry; text: string } | undefined;
  reports: SessionReport[];
  /** The last number that a report's id was made from. */
  reportSeq: number;
  engines: StoryEngine[];
  /** The reply that they were read from. */
  enginesRawText: string;
  selectedEngineIndex: number;
  premiseText: string;
  premiseWarnings: string[];
  premiseVersions: PremiseVersion[];
  premiseVersionSeq: number;
  constraints: string;
  lastRequest?: StitchRequest | undefined;
  devPackInspiration?: DevPackInspiration | undefined;
  developed: KeptWork;
  /** The development pack stood among the materials, too. */
  isPackStored: boolean;
}

const SESSION_VERSION = 1;
export const POOL_LIMIT = 12;
export const PREMISE_VERSION_LIMIT = 5;
const INSPIRATION_TEXT_MAX = 4000;
const INSPIRATION_COUNT_MAX = 8;

/** What the file gets now. */
export function buildRankscanSession(
  work: RankscanWork,
  isPackStored = work.panel.stitch.devPackSaved,
): RankscanSession {
  const {
    candidates,
    selected,
    premiseText,
    premiseWarnings,
    inspirationCount: count,
    inspirationText,
  } = work.panel.stitch;
  const { teardown } = work.panel.research;
  const arriving = teardown.state === "streaming" && teardown.text.trim() !== "" && work.arriving;
  return {
    version: SESSION_VERSION,
    savedAt: new Date().toISOString(),
    hotList: keptHotList(work),
    ...(arriving && { arriving: { entry: arriving, text: teardown.text } }),
    reports: work.pool.map(({ insight: _, ...report }) => report),
    reportSeq: work.reportSeq,
    // What the rankings say of them is out of date the next time.
    engines: candidates.map(({ feasibility: _, ...engine }) => engine),
    enginesRawText: work.enginesRawText,
    selectedEngineIndex: selected,
    premiseText,
    premiseWarnings: [...premiseWarnings],
    premiseVersions: work.versions,
    premiseVersionSeq: work.premiseVersionSeq,
    constraints: work.lastRequest?.constraints ?? "",
    lastRequest: work.lastRequest,
    ...(count > 0 && inspirationText && { devPackInspiration: { count, text: inspirationText } }),
    developed: keptWork(work),
    isPackStored,
  };
}

/** The first list counts as soon as it arrives; a later one only takes its place once it is there. */
function keptHotList({ panel, scanScope }: RankscanWork): KeptHotList | undefined {
  const { scan, entries, raw, overview, snapshotSaved } = panel.research;
  const scope = snapshotScopeLine(scanScope);
  if (entries.length > 0) {
    return { entries: [...entries], raw, overview, truncated: scan.truncated, scope, isArchived: snapshotSaved };
  }
  if (scan.state !== "streaming") return undefined;
  const { rawText, ...list } = parseRankScanReport(scan.text, { truncated: true });
  if (list.entries.length === 0) return undefined;
  return { entries: list.entries, overview: list.overview, raw: rawText, truncated: true, scope, isArchived: false };
}

export interface LoadedSession {
  session: RankscanSession;
  /** Titles of reports for which there was no room. */
  droppedTitles: string[];
}

/** Null for a text that is no session of this version. */
export function parseRankscanSession(text: string): LoadedSession | null {
  const stored = parseJsonRecord(text);
  if (stored?.version !== SESSION_VERSION) return null;
  const all = listOf(stored.reports, parseSessionReport);
  const { kept, droppedTitles } = capReportPool(all);
  const premiseVersions = listOf(stored.premiseVersions, parsePremiseVersion).slice(-PREMISE_VERSION_LIMIT);
  const lastSeq = (seq: unknown, items: readonly { id: string }[]) =>
    Math.max(0, numberOr(seq, 0), ...items.map(({ id }) => sessionIdNumber(id)));
  const session: RankscanSession = {
    version: SESSION_VERSION,
    savedAt: textOr(stored.savedAt),
    hotList: parseHotList(stored.hotList),
    arriving: parseArriving(stored.arriving),
    reports: kept,
    reportSeq: lastSeq(stored.reportSeq, all),
    engines: listOf(stored.engines, parseEngine),
    enginesRawText: textOr(stored.enginesRawText),
    selectedEngineIndex: numberOr(stored.selectedEngineIndex, -1),
    premiseText: textOr(stored.premiseText),
    premiseWarnings: textList(stored.premiseWarnings),
    premiseVersions,
    premiseVersionSeq: lastSeq(stored.premiseVersionSeq, premiseVersions),
    constraints: textOr(stored.constraints),
    lastRequest: parseStitchRequest(stored.lastRequest),
    devPackInspiration: parseDevPackInspiration(stored.devPackInspiration),
    developed: parseKeptWork(stored),
    isPackStored: stored.isPackStored === true,
  };
  return { session, droppedTitles };
}

/** The number in an id of the desk's own making; 0 for any other. */
function sessionIdNumber(id: string): number {
  return Number(/^(?:r|seed-|pv)(\d{1,9})$/.exec(id)?.[1] ?? 0);
}

/** The newest reports that are nowhere else, then the newest that stand among the materials as well. */
export function capReportPool<Report extends { title: string; saved: boolean }>(
  reports: readonly Report[],
  limit = POOL_LIMIT,
): { kept: Report[]; droppedTitles: string[] } {
  // A later report takes the place of an earlier one on the same book.
  const all = [...new Map(reports.map((report) => [report.title, report])).values()];
  const newestOf = (saved: boolean, count: number) =>
    count > 0 ? all.filter((report) => report.saved === saved).slice(-count) : [];
  const unsaved = newestOf(false, limit);
  const kept = new Set([...unsaved, ...newestOf(true, limit - unsaved.length)]);
  return {
    kept: all.filter((report) => kept.has(report)),
    droppedTitles: all.flatMap((report) => (kept.has(report) ? [] : report.title)),
  };
}

// Members

type Stored = Readonly<Record<string, unknown>>;

function listOf<Item>(value: unknown, parse: (stored: Stored) => Item | undefined): Item[] {
  return Array.isArray(value) ? value.flatMap((item) => (isRecord(item) ? (parse(item) ?? []) : [])) : [];
}

function textOr(value: unknown, otherwise = ""): string {
  return typeof value === "string" ? value : otherwise;
}

function textList(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
}

function numberOr(value: unknown, otherwise: number): number {
  return Number.isFinite(value) ? (value as number) : otherwise;
}

function parseSessionReport(stored: Stored): SessionReport | undefined {
  const [id, title, text] = [textOr(stored.id), textOr(stored.title), textOr(stored.text)];
  if (!id || !title || !text.trim()) return undefined;
  const { saved, truncated, incomplete } = stored;
  return {
    id,
    title,
    text,
    entry: parseEntry(stored.entry, title),
    saved: saved === true,
    truncated: truncated === true,
    incomplete: incomplete === true,
  };
}

function parseHotList(value: unknown): KeptHotList | undefined {
  if (!isRecord(value)) return undefined;
  const entries = listOf(value.entries, (entry) => (textOr(entry.title) ? parseEntry(entry, "") : undefined));
  if (entries.length === 0) return undefined;
  return {
    entries,
    raw: textOr(value.raw),
    overview: textOr(value.overview),
    truncated: value.truncated === true,
    scope: textOr(value.scope),
    isArchived: value.isArchived === true,
  };
}

function parseArriving(value: unknown): RankscanSession["arriving"] {
  if (!isRecord(value)) return undefined;
  const [entry, text] = [parseEntry(value.entry, ""), textOr(value.text)];
  return entry.title && text.trim() ? { entry, text } : undefined;
}

function parseEntry(value: unknown, title: string): HotListEntry {
  if (!isRecord(value) || typeof value.title !== "string") return { title };
  const entry: HotListEntry = { title: value.title };
  for (const field of ["author", "platform", "genre", "hook", "source"] as const) {
    const text = textOr(value[field]);
    if (text) entry[field] = text;
  }
  if (value.unverified === true) entry.unverified = true;
  return entry;
}

function parsePremiseVersion(stored: Stored): PremiseVersion | undefined {
  const [id, text] = [textOr(stored.id), textOr(stored.text)];
  if (!id || !text.trim()) return undefined;
  const { label, engineIndex, engineTitle } = stored;
  return {
    id,
    label: textOr(label),
    engineIndex: numberOr(engineIndex, -1),
    engineTitle: textOr(engineTitle),
    text,
  };
}

function parseStitchRequest(value: unknown): StitchRequest | undefined {
  if (!isRecord(value)) return undefined;
  const [reports, primary, constraints] = [textList(value.reports), textOr(value.primary), textOr(value.constraints)];
  if (reports.length === 0 || !primary) return undefined;
  return { reports, primary, ...(constraints && { constraints }) };
}

function parseDevPackInspiration(value: unknown): DevPackInspiration | undefined {
  if (!isRecord(value)) return undefined;
  const count = Math.min(Math.floor(numberOr(value.count, 0)), INSPIRATION_COUNT_MAX);
  const text = cutToLength(textOr(value.text), INSPIRATION_TEXT_MAX);
  return count > 0 && text.trim() ? { count, text } : undefined;
}

/** What an older version or another hand left out is empty: every screen reads all of an engine. */
function parseEngine(stored: Stored): StoryEngine | undefined {
  if (!Number.isInteger(stored.index) || typeof stored.title !== "string") return undefined;
  return filledLike(EMPTY_STORY_ENGINE, stored);
}

function filledLike<Model extends object>(model: Model, stored: Stored): Model {
  const members = Object.entries(model).map(([name, empty]) => {
    const value = Object.hasOwn(stored, name) ? stored[name] : undefined;
    if (Array.isArray(empty)) return [name, textList(value)];
    if (isRecord(empty)) return [name, filledLike(empty, isRecord(value) ? value : {})];
    return [name, typeof value === typeof empty ? value : empty];
  });
  return Object.fromEntries(members);
}
