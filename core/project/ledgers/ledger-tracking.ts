/**
 * A snapshot of the foreshadowing ledger as the program last wrote it. Compared with the ledger of today it shows what
 * the author changed by hand since.
 */

import { isRecord, parseJsonRecord } from "../../text/json-record.ts";
import { fnv1a32 } from "../../text/text-hash.ts";
import { FORESHADOW_FIELD_LABELS, type ForeshadowEntry } from "./foreshadow-ledger.ts";

export type TrackedEntry = Pick<ForeshadowEntry, "title" | "status" | "plantedAt" | "lastMentionAt" | "resolvedAt">;

export interface LedgerSnapshot {
  version: 1;
  /** One more at each write. */
  stateRevision: number;
  /** ISO 8601, UTC. */
  updatedAt: string;
  /** The last chapter whose bookkeeping wrote the ledger. */
  lastCommittedChapter?: number;
  ledgerHash: string;
  entries: TrackedEntry[];
}

const LEDGER_TRACKED_FIELDS = (["status", "plantedAt", "lastMentionAt", "resolvedAt"] as const).map((key) => ({
  key,
  label: FORESHADOW_FIELD_LABELS[key],
}));

export interface LedgerDrift {
  /** Titles that only the ledger has. */
  added: string[];
  /** Titles that only the snapshot has. */
  removed: string[];
  /** `field` is the field's label, `from` what the snapshot shows and `to` what the ledger does. */
  changed: { title: string; field: string; from: string; to: string }[];
  total: number;
}

export interface LedgerSnapshotStatus {
  hasSnapshot: boolean;
  stateRevision: number;
  updatedAt: string;
  lastCommittedChapter?: number;
  snapshotEntries: number;
  ledgerEntries: number;
  drift: LedgerDrift;
  summary: string;
  editedSinceSnapshot: boolean;
}

export const EMPTY_LEDGER_STATUS: Readonly<LedgerSnapshotStatus> = {
  hasSnapshot: false,
  stateRevision: 0,
  updatedAt: "",
  snapshotEntries: 0,
  ledgerEntries: 0,
  drift: { added: [], removed: [], changed: [], total: 0 },
  summary: "",
  editedSinceSnapshot: false,
};

/** Stored in every snapshot: the value for a text must never change. */
export function ledgerTextHash(text: string): string {
  return fnv1a32(text).toString(16);
}

export function buildLedgerSnapshot(
  entries: readonly ForeshadowEntry[],
  source: { ledgerText: string; stateRevision: number; updatedAt: string; chapter?: number | undefined },
): LedgerSnapshot {
  return {
    version: 1,
    stateRevision: source.stateRevision,
    updatedAt: source.updatedAt,
    ...(source.chapter !== undefined && { lastCommittedChapter: source.chapter }),
    ledgerHash: ledgerTextHash(source.ledgerText),
    entries: entries.map(({ title, status, plantedAt, lastMentionAt, resolvedAt }) => ({
      title,
      status,
      plantedAt,
      lastMentionAt,
      resolvedAt,
    })),
  };
}

export function serializeLedgerSnapshot(snapshot: LedgerSnapshot): string {
  return `${JSON.stringify(snapshot, null, 2)}\n`;
}

/** Null for anything that is no snapshot of this version: it is then taken anew. */
export function parseLedgerSnapshot(text: string): LedgerSnapshot | null {
  const file = parseJsonRecord(text);
  if (file?.version !== 1 || typeof file.ledgerHash !== "string" || !Array.isArray(file.entries)) {
    return null;
  }
  const entries = file.entries.map(readTrackedEntry);
  if (!entries.every((entry) => entry !== null)) return null;
  return {
    version: 1,
    stateRevision: numberOrNull(file.stateRevision) ?? 0,
    updatedAt: typeof file.updatedAt === "string" ? file.updatedAt : "",
    ...(typeof file.lastCommittedChapter === "number" && { lastCommittedChapter: file.lastCommittedChapter }),
    ledgerHash: file.ledgerHash,
    entries,
  };
}

function numberOrNull(value: unknown): number | null {
  return typeof value === "number" ? value : null;
}

function readTrackedEntry(value: unknown): TrackedEntry | null {
  if (!isRecord(value) || typeof value.title !== "string") return null;
  return {
    title: value.title,
    status: typeof value.status === "string" ? value.status : "",
    plantedAt: numberOrNull(value.plantedAt),
    lastMentionAt: numberOrNull(value.lastMentionAt),
    resolvedAt: numberOrNull(value.resolvedAt),
  };
}

/** A clue and a question may share a title: the first of that title is compared with the first, and so on. */
function diffLedgerSnapshot(snapshot: LedgerSnapshot, ledger: readonly ForeshadowEntry[]): LedgerDrift {
  const unmatched = new Map<string, TrackedEntry[]>();
  for (const entry of snapshot.entries) {
    const namesakes = unmatched.get(entry.title);
    if (namesakes) namesakes.push(entry);
    else unmatched.set(entry.title, [entry]);
  }
  const added: string[] = [];
  const changed: LedgerDrift["changed"] = [];
  for (const entry of ledger) {
    const known = unmatched.get(entry.title)?.shift();
    if (!known) {
      added.push(entry.title);
      continue;
    }
    for (const { key, label } of LEDGER_TRACKED_FIELDS) {
      const from = ledgerFieldText(known[key]);
      const to = ledgerFieldText(entry[key]);
      if (from !== to) changed.push({ title: entry.title, field: label, from, to });
    }
  }
  const left = new Set([...unmatched.values()].flat());
  const removed = snapshot.entries.filter((entry) => left.has(entry)).map(({ title }) => title);
  return { added, removed, changed, total: added.length + removed.length + changed.length };
}

function ledgerFieldText(value: string | number | null): string {
  return value === null || value === "" ? "—" : String(value);
}

function describeLedgerDrift({ added, removed, changed }: LedgerDrift): string {
  return [
    changed.length > 0 && `${changed.length} 处字段不一致`,
    added.length > 0 && `新增 ${added.length} 条`,
    removed.length > 0 && `原有 ${removed.length} 条不在台账里（改名或删除）`,
  ]
    .filter((part) => part)
    .join(" · ");
}

export function compareWithSnapshot(
  snapshot: LedgerSnapshot | null,
  ledger: readonly ForeshadowEntry[],
  ledgerText: string,
): LedgerSnapshotStatus {
  if (!snapshot) return { ...EMPTY_LEDGER_STATUS, ledgerEntries: ledger.length };
  const { stateRevision, updatedAt, lastCommittedChapter, ledgerHash, entries } = snapshot;
  const drift = diffLedgerSnapshot(snapshot, ledger);
  return {
    hasSnapshot: true,
    stateRevision,
    updatedAt,
    ...(lastCommittedChapter !== undefined && { lastCommittedChapter }),
    snapshotEntries: entries.length,
    ledgerEntries: ledger.length,
    drift,
    summary: describeLedgerDrift(drift),
    editedSinceSnapshot: ledgerHash !== ledgerTextHash(ledgerText),
  };
}
