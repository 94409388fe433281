/**
 * Changes to the foreshadowing ledger, text in and text out. The author writes in the same file, so a change touches only
 * the lines it is about; where nothing changes, the very same text comes back and callers can tell by that.
 */
import { replyLines } from "../../text/generated-document.ts";
import { detectLineEnding, splitLines } from "../../text/lines.ts";
import { headingSpans, sectionTitle } from "../../text/markdown-sections.ts";
import { type TableCell, withoutTables } from "../../text/reply-tables.ts";
import { removeSections } from "../../text/section-edits.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import { isNoChangeSection } from "../canon/section-patches.ts";
import { splitChapterSummary } from "../outline/scene-beats.ts";
import { keyedEntries, titleLookup, titlesIn, updateFinder } from "./clue-titles.ts";
import {
  FORESHADOW_FIELD_LABELS,
  FORESHADOW_LEDGER_TITLE,
  type ForeshadowEntry,
  type ForeshadowKind,
  isForeshadowOpen,
  parseForeshadowHeading,
  parseForeshadowLedger,
} from "./foreshadow-ledger.ts";
import { titleKey } from "./name-keys.ts";

/** What a chapter did to one entry. Every update is a mention; some also move the status. */
export interface ForeshadowUpdate {
  title: string;
  mentioned: true;
  status: "铺垫" | "回收" | "废弃" | null;
}

/** A clue that the outline plants or resolves in a chapter. */
export interface OutlineClue {
  title: string;
  chapter: number;
}

export interface NewLedgerEntry {
  kind: ForeshadowKind;
  title: string;
  lines: readonly string[];
}

export interface LedgerReconciliation {
  text: string;
  planted: string[];
  resolved: string[];
  /** Resolved by the outline, but in no entry. */
  missedResolves: string[];
  /** Resolved by the outline before the chapter that plants them. */
  invalidResolves: string[];
}

/** Updates only ever move an entry forward along these. */
const FORESHADOW_STATUS_RANK: ReadonlyMap<string, number> = new Map([
  ["埋设", 0],
  ["铺垫", 1],
  ["回收", 2],
]);

export const UPDATE_LINE_RE = /^(?:-|\d{1,2}\.)\s*(提及|铺垫|回收|废弃)\s*[：:]\s*(.+)$/s;

/** "- 玉佩：铺垫（他摸了一下）". But "- 状态：铺垫" is a field of an entry. */
const TITLE_FIRST_RE = new RegExp(
  `^([-*]\\s*)(?!(?:提及|铺垫|回收|废弃|${Object.values(FORESHADOW_FIELD_LABELS).join("|")})\\s*[：:])([^\\s：:][^：:]{0,39}?)\\s*[：:]\\s*已?(提及|铺垫|回收|废弃)了?(?![\\p{L}\\p{N}]).*$`,
  "su",
);

/** A model may copy the whole line of the checklist: 「玉佩」（伏笔，第3章埋设，当前状态：埋设）. */
const LISTED_TITLE_RE = /^「([^「」]+)」\s*（.*$/s;

/** "| 缺角灵牌 | 提及 |" as an update; undefined for a row that says more of an entry. */
export function tabledUpdate(row: readonly TableCell[]): string[] | undefined {
  const verb = row.find(({ value }) => /^已?(?:提及|铺垫|回收|废弃)$/.test(value));
  const title = row.find((cell) => cell !== verb);
  return verb && title && row.length <= 3 ? [`- ${verb.value.replace("已", "")}：${title.value}`] : undefined;
}

export function parseForeshadowUpdates(reply: string): ForeshadowUpdate[] {
  return replyLines(withoutTables(reply, (row) => tabledUpdate(row) ?? [])).flatMap((line) => {
    const [, verb, quoted = ""] = UPDATE_LINE_RE.exec(line.trim().replace(TITLE_FIRST_RE, "$1$3：$2")) ?? [];
    const listed = LISTED_TITLE_RE.exec(quoted)?.[1] ?? quoted;
    const title = trimEndOf(listed.replace(/^(?:(?:伏笔|悬念)[：:]\s?)?[「『"'`]*/, ""), "」』\"'`").trim();
    if (!title) return [];
    return { title, mentioned: true, status: verb === "提及" ? null : (verb as ForeshadowUpdate["status"]) };
  });
}

/**
 * Applies what a chapter did, or what the chapters from `since` on did together. A title matches exactly, or loosely when
 * only one entry and one update can be meant.
 */
export function applyForeshadowUpdates(
  text: string,
  updates: readonly ForeshadowUpdate[],
  chapter: number,
  since = chapter,
): string {
  return applyUpdatesByChapter(text, [{ chapter, since, updates }]);
}

/** Titles of what a chapter has resolved or dropped, but the ledger doesn't have. A mention of something else is no loss. */
export function closedWithoutEntry(ledger: string, updates: readonly ForeshadowUpdate[]): string[] {
  const isKnown = titleLookup(keyedEntries(splitLedger(ledger).entries));
  return updates
    .filter(({ status, title }) => (status === "回收" || status === "废弃") && !isNoChangeSection(title))
    .flatMap(({ title }) => titlesIn(title, isKnown).filter((other) => !isKnown(other)));
}

/** The same for many chapters, in their order, in one pass over the ledger. */
export function applyUpdatesByChapter(
  text: string,
  chapters: readonly { chapter: number; since?: number; updates: readonly ForeshadowUpdate[] }[],
): string {
  if (!text || chapters.every(({ updates }) => updates.length === 0)) return text;
  const ledger = splitLedger(text);
  const entries = keyedEntries(ledger.entries);
  const isKnown = titleLookup(entries);
  for (const { chapter, since = chapter, updates } of chapters) {
    const find = updateFinder(updates);
    const others = updates.filter(({ title }) => !isKnown(title));
    const findOther = updateFinder(
      others.flatMap((update) => titlesIn(update.title, isKnown).map((title) => ({ ...update, title }))),
    );
    for (const entry of entries) {
      const { lines } = entry;
      const update = find(entry) ?? findOther(entry);
      if (!update) continue;
      // Of several chapters nobody says which one it was, but the notes made after each of them may know.
      const noted = readChapter(lines, "lastMentionAt");
      const isNoted = noted >= since && noted <= chapter;
      if (isNoted || since === chapter) notePlanting(lines, update.status, noted ? Math.min(noted, chapter) : chapter);
      // What the chapter that planted it noted is no payoff.
      const isPlanting = update.status === "回收" && noted === readChapter(lines, "plantedAt");
      recordMention(lines, update.status, isNoted && !isPlanting ? noted : chapter);
    }
  }
  return joinLedger(text, ledger);
}

/** The clues of the outline's beats and marker lines, each at the first chapter that names it. */
export function collectOutlineForeshadow(chapters: readonly { index: number; summary: string }[]): {
  plants: OutlineClue[];
  resolves: OutlineClue[];
} {
  const plants = new Map<string, OutlineClue>();
  const resolves = new Map<string, OutlineClue>();
  const collect = (clues: Map<string, OutlineClue>, titles: readonly string[], chapter: number) => {
    for (const title of titles) {
      const key = titleKey(title);
      if (key && !clues.has(key)) clues.set(key, { title, chapter });
    }
  };
  for (const { index, summary } of [...chapters].sort((a, b) => a.index - b.index)) {
    const { beats, foreshadow } = splitChapterSummary(summary);
    for (const beat of beats) {
      collect(plants, beat.foreshadowPlant, index);
      collect(resolves, beat.foreshadowResolve, index);
    }
    collect(plants, foreshadow.plant, index);
    collect(resolves, foreshadow.resolve, index);
  }
  return { plants: [...plants.values()], resolves: [...resolves.values()] };
}

function entryKey({ kind, title }: Pick<ForeshadowEntry, "kind" | "title">): string {
  const key = titleKey(title);
  return key && `${kind}：${key}`;
}

/** Adds the entries whose key the ledger doesn't hold yet; an entry with an empty key is left out. */
export function appendLedgerEntries(
  text: string,
  entries: readonly NewLedgerEntry[],
  keyOf: (entry: Pick<ForeshadowEntry, "kind" | "title">) => string = entryKey,
): string {
  if (entries.length === 0) return text;
  const lineEnding = detectLineEnding(text);
  const taken = new Set(["", ...parseForeshadowLedger(text).map(keyOf)]);
  const blocks: string[] = [];
  for (const entry of entries) {
    const key = keyOf(entry);
    if (taken.has(key)) continue;
    taken.add(key);
    const body = entry.lines.join(lineEnding).trim();
    blocks.push(`## ${entry.kind}：${entry.title}${body && lineEnding + body}`);
  }
  if (blocks.length === 0) return text;
  const gap = lineEnding + lineEnding;
  return [text.trimEnd() || FORESHADOW_LEDGER_TITLE, ...blocks].join(gap) + lineEnding;
}

/**
 * Brings the ledger up to what the outline plants and resolves. In a chapter that isn't written yet nothing has been
 * resolved: there the entry stays open and only learns for which chapter its payoff is planned.
 */
export function reconcileLedgerWithOutline(
  text: string,
  { plants, resolves }: { plants: readonly OutlineClue[]; resolves: readonly OutlineClue[] },
  isWritten: (chapter: number) => boolean = () => true,
): LedgerReconciliation {
  const known = new Set(["", ...parseForeshadowLedger(text).map(({ title }) => titleKey(title))]);
  const planted = plants.filter(({ title }) => {
    const key = titleKey(title);
    return !known.has(key) && known.add(key);
  });
  const withPlants = appendLedgerEntries(text, planted.map(plantedEntry));

  const entries = new Map<string, ForeshadowEntry>();
  for (const entry of parseForeshadowLedger(withPlants)) {
    const key = titleKey(entry.title);
    if (!entries.has(key)) entries.set(key, entry);
  }
  const payoffs = new Map<string, number>();
  const missedResolves: string[] = [];
  const invalidResolves: string[] = [];
  for (const { title, chapter } of resolves) {
    const entry = entries.get(titleKey(title));
    if (!entry) missedResolves.push(title);
    else if (!isForeshadowOpen(entry) || payoffs.has(entry.title)) continue;
    else if (entry.plantedAt !== null && entry.plantedAt > chapter) invalidResolves.push(title);
    else payoffs.set(entry.title, chapter);
  }

  const ledger = splitLedger(withPlants);
  for (const { title, lines } of ledger.entries) {
    const chapter = payoffs.get(title);
    if (chapter === undefined) continue;
    if (isWritten(chapter)) recordMention(lines, "回收", chapter);
    else if (canAdvanceStatus(currentStatus(lines), "回收")) setChapter(lines, "resolvedAt", chapter);
  }
  return {
    text: joinLedger(withPlants, ledger),
    planted: planted.map(({ title }) => title),
    resolved: [...payoffs].filter(([, chapter]) => isWritten(chapter)).map(([title]) => title),
    missedResolves,
    invalidResolves,
  };
}

/**
 * Takes out the discarded clues, but only those that stand just as the outline entered them: whatever else an entry holds
 * is somebody's work.
 */
export function removePlannedEntries(
  text: string,
  isDiscarded: (title: string) => boolean,
): { text: string; removed: string[] } {
  const entries = parseForeshadowLedger(text);
  const sections = headingSpans(text).filter((_, at) => {
    const entry = entries[at];
    return entry && isOnlyPlanned(entry) && isDiscarded(entry.title);
  });
  if (!sections.length) return { text, removed: [] };
  return {
    text: removeSections(text, sections),
    removed: sections.map(({ heading }) => parseForeshadowHeading(heading).title),
  };
}

/**
 * A clue that no chapter has told of yet stands under the chapter that plants it by the present outline. Under that of an
 * older plan it would pass for planted before its time, and nobody would plant it.
 */
export function movePlannedEntries(
  text: string,
  plants: readonly OutlineClue[],
  isWritten: (chapter: number) => boolean,
): string {
  const chapters = new Map(plants.map(({ title, chapter }) => [titleKey(title), chapter]));
  const ledger = splitLedger(text);
  for (const { title, lines } of ledger.entries) {
    const chapter = chapters.get(titleKey(title));
    const planned = readChapter(lines, "plantedAt");
    const isOpen = planned ? !isWritten(planned) : !readField(lines, "plantedAt").trim();
    const isTold = currentStatus(lines) !== "埋设" || readField(lines, "lastMentionAt").trim() !== "";
    if (chapter !== undefined && isOpen && !isTold) setChapter(lines, "plantedAt", chapter);
  }
  return joinLedger(text, ledger);
}

function isOnlyPlanned({ kind, status, lastMentionAt, related, content, extra }: ForeshadowEntry): boolean {
  return kind === "伏笔" && status === "埋设" && lastMentionAt === null && !related && !content && !extra.length;
}

function plantedEntry({ title, chapter }: OutlineClue): NewLedgerEntry {
  const values: Partial<Record<keyof typeof FORESHADOW_FIELD_LABELS, string>> = {
    status: "埋设",
    plantedAt: String(chapter),
  };
  const lines = Object.entries(FORESHADOW_FIELD_LABELS).map(
    ([field, label]) => `- ${label}：${values[field as keyof typeof FORESHADOW_FIELD_LABELS] ?? ""}`,
  );
  return { kind: "伏笔", title, lines };
}

interface LedgerLines {
  head: string[];
  /** Each entry's own lines, its heading first. */
  entries: { title: string; lines: string[] }[];
}

function splitLedger(text: string): LedgerLines {
  const ledger: LedgerLines = { head: [], entries: [] };
  for (const line of splitLines(text)) {
    const heading = sectionTitle(line);
    if (heading !== null) ledger.entries.push({ title: parseForeshadowHeading(heading).title, lines: [line] });
    else (ledger.entries.at(-1)?.lines ?? ledger.head).push(line);
  }
  return ledger;
}

/** The ledger's text after edits, or `before` itself when they came to nothing. */
function joinLedger(before: string, { head, entries }: LedgerLines): string {
  const lines = [...head, ...entries.flatMap((entry) => entry.lines)];
  return lines.join("\n") === splitLines(before).join("\n") ? before : lines.join(detectLineEnding(before));
}

const EDITED_FIELDS = {
  plantedAt: editedField(FORESHADOW_FIELD_LABELS.plantedAt),
  status: editedField(FORESHADOW_FIELD_LABELS.status),
  lastMentionAt: editedField(FORESHADOW_FIELD_LABELS.lastMentionAt),
  resolvedAt: editedField(FORESHADOW_FIELD_LABELS.resolvedAt),
};
type EditedField = keyof typeof EDITED_FIELDS;

/** Matches the field's line; the groups are everything before the value, and the value. */
function editedField(label: string): RegExp {
  return new RegExp(`^([-*]\\s*${label}\\s*[：:]\\s*)(.*)$`, "s");
}

function recordMention(lines: string[], status: ForeshadowUpdate["status"], chapter: number): void {
  const advances = status !== null && canAdvanceStatus(currentStatus(lines), status);
  if (advances) setField(lines, "status", status);
  // An old chapter may be revised long after the entry was mentioned again.
  setChapter(lines, "lastMentionAt", Math.max(readChapter(lines, "lastMentionAt"), chapter));
  if (advances && status === "回收") setChapter(lines, "resolvedAt", chapter);
}

/** A clue of which nobody knew where it would be planted is there from its first mention on, and has to be remembered. */
function notePlanting(lines: string[], status: ForeshadowUpdate["status"], chapter: number): void {
  const staysOpen = status === null || status === "铺垫";
  if (staysOpen && !readField(lines, "plantedAt").trim()) setChapter(lines, "plantedAt", chapter);
}

function currentStatus(lines: readonly string[]): string {
  return readField(lines, "status").trim() || "埋设";
}

function canAdvanceStatus(current: string, next: string): boolean {
  if (current === next || current === "回收" || current === "废弃") return false;
  if (next === "废弃") return true;
  const from = FORESHADOW_STATUS_RANK.get(current);
  const to = FORESHADOW_STATUS_RANK.get(next);
  return from !== undefined && to !== undefined && to > from;
}

function readField(lines: readonly string[], field: EditedField): string {
  const line = lines.findLast((candidate) => EDITED_FIELDS[field].test(candidate));
  return EDITED_FIELDS[field].exec(line ?? "")?.[2] ?? "";
}

/** 0 for none. */
function readChapter(lines: readonly string[], field: EditedField): number {
  return Number.parseInt(readField(lines, field), 10) || 0;
}

/** Keeps what the author noted after the old number. */
function setChapter(lines: string[], field: EditedField, chapter: number): void {
  const note = /^[0-9]+(.*)$/s.exec(readField(lines, field))?.[1] ?? "";
  setField(lines, field, `${chapter}${note}`);
}

function setField(lines: string[], field: EditedField, value: string): void {
  const at = lines.findLastIndex((line) => EDITED_FIELDS[field].test(line));
  const before = EDITED_FIELDS[field].exec(lines[at] ?? "")?.[1];
  if (before !== undefined) {
    lines[at] = before + value;
  } else {
    const lastText = lines.findLastIndex((line) => line.trim() !== "");
    lines.splice(Math.max(0, lastText) + 1, 0, `- ${FORESHADOW_FIELD_LABELS[field]}：${value}`);
  }
}
