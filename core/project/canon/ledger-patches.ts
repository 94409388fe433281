/** Changes to the foreshadowing ledger and the timeline as a model writes them once it has read new chapters. */
import { fieldLine } from "../../text/field-lines.ts";
import { replyLines, withLedgerFields } from "../../text/generated-document.ts";
import { isLeftAsIs } from "../../text/left-as-is.ts";
import { splitLines } from "../../text/lines.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";
import { entryWriter, withoutTables, withTabledEntries } from "../../text/reply-tables.ts";
import { CHANGE_VERBS } from "../ledgers/change-headings.ts";
import {
  appendLedgerEntries,
  applyForeshadowUpdates,
  closedWithoutEntry,
  type ForeshadowUpdate,
  type NewLedgerEntry,
  parseForeshadowUpdates,
  tabledUpdate,
  UPDATE_LINE_RE,
} from "../ledgers/foreshadow-edits.ts";
import {
  FORESHADOW_FIELD_LABELS,
  FORESHADOW_STATUSES,
  type ForeshadowEntry,
  type ForeshadowKind,
} from "../ledgers/foreshadow-ledger.ts";
import { nameKey, stripNameQuotes } from "../ledgers/name-keys.ts";
import { eventTitles, serializeTimeline, TIMELINE_FIELD_LABELS } from "../ledgers/timeline.ts";
import {
  type CanonSectionOp,
  mergeCanonSections,
  parseCanonSectionPatches,
  updatesWithoutSection,
} from "./section-patches.ts";

/** A clue is the same whatever marks its title is written with: 玉佩(残) is 玉佩（残）. */
export function clueKey({ kind, title }: Pick<ForeshadowEntry, "kind" | "title">): string {
  const key = nameKey(title);
  return key && `${kind}：${key}`;
}

/**
 * New entries under "## 新增伏笔：标题"; every other line may say what became of an entry that is there. The model has read
 * the chapters from `since` to `chapter`.
 */
export function mergeForeshadowPatch(ledger: string, patch: string, chapter: number, since = chapter): string {
  const { added, updates } = readForeshadowPatch(patch);
  return appendLedgerEntries(applyForeshadowUpdates(ledger, updates, chapter, since), added, clueKey);
}

/** Titles of what the patch closes, but the ledger doesn't have. */
export function unmatchedClues(ledger: string, patch: string): string[] {
  return closedWithoutEntry(ledger, readForeshadowPatch(patch).updates);
}

/** Whether the patch says anything that the ledger can take up. */
export function hasForeshadowChanges(patch: string): boolean {
  const { added, updates } = readForeshadowPatch(patch);
  return added.length + updates.length > 0;
}

function readForeshadowPatch(patch: string): { added: NewLedgerEntry[]; updates: ForeshadowUpdate[] } {
  const added: (NewLedgerEntry & { lines: string[] })[] = [];
  const updates: string[] = [];
  let open: { lines: string[] } | undefined;
  /** The title of an entry that is there, of which the lines below tell. */
  let updated = "";
  const choices = { [FORESHADOW_FIELD_LABELS.status]: FORESHADOW_STATUSES };
  const writeEntry = entryWriter([...NEW_ENTRY_KINDS.keys(), "更新"]);
  const listed = withoutTables(patch, (row) => tabledUpdate(row) ?? writeEntry(row));
  for (const line of withLedgerFields(replyLines(listed), Object.values(FORESHADOW_FIELD_LABELS), choices)) {
    const heading = sectionTitle(line);
    if (heading !== null) {
      const entry = newEntry(heading);
      if (entry) added.push(entry);
      open = entry;
      updated = updatedTitle(heading);
    } else if (updated && STATUS_LINE_RE.test(line)) {
      updates.push(line.replace(STATUS_LINE_RE, (_, status) => `- ${status === "埋设" ? "提及" : status}：${updated}`));
    } else if (open && !UPDATE_LINE_RE.test(line.trim())) {
      if (line.trim()) open.lines.push(line.trimEnd());
    } else {
      updates.push(line);
    }
  }
  return { added, updates: parseForeshadowUpdates(updates.join("\n")) };
}

/** How a heading opens a new entry, before its colon. */
const NEW_ENTRY_KINDS: ReadonlyMap<string, ForeshadowKind> = new Map([
  ["新增伏笔", "伏笔"],
  ["新增悬念", "悬念"],
  ["新增", "伏笔"],
  ["伏笔", "伏笔"],
  ["悬念", "悬念"],
]);

const UPDATED_ENTRY_RE = /^(?:更新|修改)(?:伏笔|悬念)?\s?[：:]/;
const STATUS_LINE_RE = new RegExp(
  `^- ${FORESHADOW_FIELD_LABELS.status}：已?(${FORESHADOW_STATUSES.join("|")}).*$`,
  "s",
);

function updatedTitle(heading: string): string {
  const [opening = ""] = UPDATED_ENTRY_RE.exec(heading) ?? [];
  return opening && stripNameQuotes(heading.slice(opening.length));
}

function newEntry(heading: string): (NewLedgerEntry & { lines: string[] }) | undefined {
  const colon = heading.search(/[：:]/);
  const kind = NEW_ENTRY_KINDS.get(heading.slice(0, Math.max(0, colon)).replace(/\s/g, ""));
  const title = stripNameQuotes(heading.slice(colon + 1));
  return kind && title ? { kind, title, lines: [] } : undefined;
}

/** Of an event that is there, only the fields that the patch names change. */
export function mergeTimelinePatch(timeline: string, patch: string): string {
  const started = timeline.trim() ? timeline : serializeTimeline([]);
  const merged = mergeCanonSections(started, readTimelinePatch(started, patch), {
    mergeBody: mergeFieldLines,
    isLedger: true,
  });
  return merged === started ? timeline : merged;
}

/** Titles of the events that the patch updates, but the timeline doesn't have. */
export function unmatchedEvents(timeline: string, patch: string): string[] {
  return updatesWithoutSection(timeline, readTimelinePatch(timeline, patch), { isLedger: true });
}

export function hasTimelineChanges(patch: string): boolean {
  return readTimelinePatch("", patch).length > 0;
}

function readTimelinePatch(timeline: string, patch: string): CanonSectionOp[] {
  const titleOf = eventTitles(timeline);
  const listed = withTabledEntries(patch, [...CHANGE_VERBS.keys()]);
  const lines = withLedgerFields(replyLines(listed), Object.values(TIMELINE_FIELD_LABELS));
  return parseCanonSectionPatches(lines.join("\n"), ({ op, name, body }) =>
    op === "add" || op === "upsert" ? titleOf(name, `## ${name}\n${body}`) : name,
  );
}

function mergeFieldLines(body: string, patch: string): string {
  const lines = splitLines(body);
  for (const line of splitLines(patch)) {
    if (!line.trim()) continue;
    const { label, value = line } = fieldLine(line) ?? {};
    // The form has all labels, and a model that changes one may leave the others empty.
    if (!value.trim() || isLeftAsIs(value)) continue;
    // Of two lines with one label the later is in force.
    const at = label === undefined ? -1 : lines.findLastIndex((old) => fieldLine(old)?.label === label);
    if (at < 0) lines.push(line);
    else lines[at] = line;
  }
  return lines.join("\n");
}
