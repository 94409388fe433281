/**
 * What the scans found, as it outlives the program: "scan-cache.json". The file travels in backups, also a stranger's, and
 * everything in it reaches the studio; so one member that isn't as it should be makes the whole worthless.
 */
import type { DegenerationIssue, LintIssue, PhraseIssue } from "../../project/review/check-issue.ts";
import { isRecord, parseJsonRecord } from "../../text/json-record.ts";
import { pauseWhenDue } from "../../text/long-work.ts";
import type { ChapterConsistency } from "../names/consistency.ts";
import type { TermHit } from "../words/term-scanner.ts";

/** Results of other rules, or of another version of the program, are not used. */
export interface ScanStamp {
  rules: number;
  app: string;
}

/** Members as they are called in the file. */
export interface ChapterResults {
  l: LintIssue[];
  p: TermHit[];
  c: TermHit[];
  s: ChapterConsistency;
  g: DegenerationIssue[];
  x: PhraseIssue[];
}

export type ResultField = keyof ChapterResults;

export interface ScanSnapshot extends ScanStamp {
  /** What each family had been given besides the chapters. */
  keys: Record<InputName, string>;
  /** By chapter number; `h` is the fingerprint of the text that the results belong to. */
  chapters: Map<number, { h: number } & Partial<ChapterResults>>;
}

const FORMAT_VERSION = 1;
const INPUT_NAMES = ["lint", "profanity", "cliche", "consistency", "phrase"] as const;
export type InputName = (typeof INPUT_NAMES)[number];

/** In the order in which they go when the file would grow too large. Names are dearest to find again, so they stay. */
const EXPENDABLE: readonly ResultField[] = ["l", "p", "c", "x", "g"];

/** Undefined for anything but a sound snapshot. */
export function parseScanCacheSnapshot(text: string): ScanSnapshot | undefined {
  const { v, rules, app, keys, chapters } = parseJsonRecord(text) ?? {};
  if (v !== FORMAT_VERSION || !Number.isInteger(rules) || typeof app !== "string") return undefined;
  if (!isRecord(keys) || !hasTexts(keys, INPUT_NAMES) || !isRecord(chapters)) return undefined;
  const read: ScanSnapshot["chapters"] = new Map();
  for (const [name, member] of Object.entries(chapters)) {
    if (!/^[1-9][0-9]*$/.test(name) || !isRecord(member) || !isInt32(member.h)) return undefined;
    const fields = Object.entries(RESULT_TESTS).filter(([field]) => member[field] !== undefined);
    if (!fields.every(([field, test]) => test(member[field]))) return undefined;
    const results = Object.fromEntries(fields.map(([field]) => [field, member[field]])) as Partial<ChapterResults>;
    read.set(Number(name), { h: member.h as number, ...results });
  }
  const ownKeys = Object.fromEntries(INPUT_NAMES.map((name) => [name, keys[name]])) as Record<InputName, string>;
  return { rules: rules as number, app, keys: ownKeys, chapters: read };
}

type Test = (value: unknown) => boolean;

const isWhole = (value: unknown) => Number.isInteger(value) && (value as number) >= 0;
const isInt32 = (value: unknown) => Number.isInteger(value) && (value as number) === ((value as number) | 0);

function hasTexts(record: Record<string, unknown>, names: readonly string[]): boolean {
  return names.every((name) => typeof record[name] === "string");
}

const isPlace: Test = (value) =>
  isRecord(value) && [value.chapter, value.line, value.character, value.length].every(isWhole);

const listOf =
  (test: (record: Record<string, unknown>) => boolean): Test =>
  (value) =>
    Array.isArray(value) && value.every((element) => isRecord(element) && test(element));

const issues = (severities: readonly string[], texts: readonly string[]) =>
  listOf(
    (issue) =>
      hasTexts(issue, ["id", "message", ...texts]) &&
      severities.includes(issue.severity as string) &&
      Array.isArray(issue.occurrences) &&
      issue.occurrences.length > 0 &&
      issue.occurrences.every(isPlace),
  );

const termHits = listOf(
  ({ word, level, occurrence }) =>
    typeof word === "string" && (level === "error" || level === "warn") && isPlace(occurrence),
);
const driftCandidates = listOf(
  (drift) => hasTexts(drift, ["word", "entity"]) && isWhole(drift.distance) && isPlace(drift.occurrence),
);
const resurrectionHits = listOf((hit) => hasTexts(hit, ["title"]) && isPlace(hit.occurrence));

/** What the later steps of each family rely on. */
const RESULT_TESTS: Readonly<Record<ResultField, Test>> = {
  l: issues(["warning", "info"], ["rule"]),
  p: termHits,
  c: termHits,
  s: (value) => isRecord(value) && driftCandidates(value.drift) && resurrectionHits(value.resurrection),
  g: issues(["blocking", "advisory"], ["kind", "quote"]),
  x: issues(["blocking", "advisory"], ["rule", "review", "advice", "quote"]),
};

/** Results are never changed in place, so what one takes in the file is reckoned once. */
const writtenLengths = new WeakMap<object, number>();

function writtenLength(result: object): number {
  let length = writtenLengths.get(result);
  if (length === undefined) {
    length = JSON.stringify(result).length;
    writtenLengths.set(result, length);
  }
  return length;
}

/** The text of the file, without as many kinds of results as it takes to stay within the limit. */
export async function writeScanSnapshot(
  { rules, app, keys, chapters }: ScanSnapshot,
  maxLength: number,
): Promise<string> {
  const write = (members: readonly (readonly [number, object])[]) =>
    JSON.stringify({ v: FORMAT_VERSION, rules, app, keys, chapters: Object.fromEntries(members) });
  const members = [...chapters].sort(([a], [b]) => a - b);
  const lengths = new Map<string, number>();
  for (const [, { h: _, ...results }] of members) {
    await pauseWhenDue();
    for (const [field, result] of Object.entries(results)) {
      lengths.set(field, (lengths.get(field) ?? 0) + writtenLength(result) + `,"${field}":`.length);
    }
  }
  let length = write(members.map(([index, { h }]) => [index, { h }])).length;
  for (const part of lengths.values()) length += part;
  const dropped = new Set<string>();
  for (const field of EXPENDABLE) {
    if (length <= maxLength) break;
    dropped.add(field);
    length -= lengths.get(field) ?? 0;
  }
  return write(
    members.map(([index, member]) => [
      index,
      Object.fromEntries(Object.entries(member).filter(([field]) => !dropped.has(field))),
    ]),
  );
}
