/** Who learned which fact in which chapter, and who still does not know it. */

import { LIST_MARKER_RE } from "../../text/field-lines.ts";
import { replyLines } from "../../text/generated-document.ts";
import { isRecord, parseJsonRecord } from "../../text/json-record.ts";
import { withoutTables } from "../../text/reply-tables.ts";
import { withoutNameNote } from "../bible/person-names.ts";

export interface KnowledgeRecord {
  person: string;
  /** The keywords joined with "、". */
  fact: string;
  keywords: string[];
}

/** What one chapter changed. */
export interface KnowledgeNote {
  known: KnowledgeRecord[];
  unknown: KnowledgeRecord[];
}

/** The stored form; keys are chapter numbers in decimal. A chapter without changes is registered too. */
export interface KnowledgeLedger {
  v: 1;
  chapters: Record<string, KnowledgeNote>;
}

export interface KnowledgeChapter extends KnowledgeNote {
  chapter: number;
}

const KNOWLEDGE_KEYWORDS_MAX = 4;
/** A keyword that is any shorter occurs in every text by chance. */
const MIN_KEYWORD_LENGTH = 2;
const VERB_RE = /^[-\s]*(?:已知|知道|未知|不知道)\s*[：:]\s?\S/;
const NOTE_LINE_RE = /^(?:-|\d{1,2}\.)\s*(已知|知道|未知|不知道)\s*[：:](.*)$/s;

export function emptyKnowledgeLedger(): KnowledgeLedger {
  return { v: 1, chapters: {} };
}

/** Above several lines there may stand what they have in common: 【已知】, or a name. */
const TITLE_RE = /^[-#\s【]*([^\s：:｜|，。；【】]{1,12})[】：:]*$/;
const VERBS: readonly string[] = ["已知", "知道", "未知", "不知道"];

/** "| 已知 | 林青 | 密信 |", or a column for each. */
function withListedFacts(text: string): string {
  return withoutTables(text, (row) => {
    const verb = row.find(({ value }) => VERBS.includes(value));
    const [person, ...facts] = row.filter((cell) => cell !== verb);
    if (!person) return [];
    if (verb) return [`- ${verb.value}：${person.value}｜${facts[0]?.value ?? ""}`];
    const known = facts.filter(({ label }) => VERBS.includes(label));
    if (known.length === 0) return [`- ${row.map(({ value }) => value).join("｜")}`];
    return known.map(({ label, value }) => `- ${label}：${person.value}｜${value}`);
  });
}

/** "- 林青已知：密信", "- 林青（未知）：玉佩" */
const PERSON_FIRST_RE =
  /^(-\s*)(?!不知道)([^-\s*：:｜|][^：:｜|]{0,11}?)\s*[（(]?(?:已经|[都还仍])?(已知|未知|知道|不知道)[）)]?\s*[：:]\s*(?=[^\s｜|][^｜|]*$)/;

/** Each line as "- 未知：林青｜密信、玉佩", with what stands above it put in. */
function noteLines(text: string): string[] {
  let verb = "";
  let person = "";
  return replyLines(withListedFacts(text), { between: "｜", standsAlone: (line) => VERB_RE.test(line) }).map(
    (written) => {
      const line = written.trim().replace(PERSON_FIRST_RE, "$1$3：$2｜");
      const title = TITLE_RE.exec(line)?.[1] ?? "";
      // 好的： is nobody.
      if (title)
        [verb, person] = VERBS.includes(title) ? [title, ""] : ["", /^[-#]/.test(line) && title !== "无" ? title : ""];
      const [, own = "", value = ""] = NOTE_LINE_RE.exec(line) ?? [];
      if (own) return person && !/[｜|：:]/.test(value) ? `- ${own}：${person}｜${value}` : line;
      return verb && /[｜|：:]/.test(line) ? `- ${verb}：${line.replace(LIST_MARKER_RE, "")}` : line;
    },
  );
}

/** Reads a model's note, "- 未知：林青｜密信、玉佩" line by line. Whatever has another form is left out. */
export function parseKnowledgeNote(text: string): KnowledgeNote {
  const note: KnowledgeNote = { known: [], unknown: [] };
  for (const line of noteLines(text)) {
    const [, verb = "", value = ""] = NOTE_LINE_RE.exec(line) ?? [];
    // "沈晚：玉佩、出城" and "沈晚——玉佩、出城" say the same.
    const marks = [/[｜|]/, /[：:]/, /—/].map((mark) => value.search(mark));
    const bar = marks.find((at) => at >= 0) ?? -1;
    const keywords = splitKnowledgeKeywords(value.slice(bar + 1).replace(/^\s*(?:—|关键词\s?[：:])/, ""));
    if (keywords.length === 0) continue;
    const records = verb === "已知" || verb === "知道" ? note.known : note.unknown;
    // What several learned together often stands in one line.
    for (const name of value.slice(0, Math.max(0, bar)).split(/[、，,/]/)) {
      const person = withoutNameNote(name) ?? name.trim();
      if (person) records.push({ person, fact: keywords.join("、"), keywords });
    }
  }
  return { known: dedupeKnowledgeRecords(note.known), unknown: dedupeKnowledgeRecords(note.unknown) };
}

function splitKnowledgeKeywords(text: string): string[] {
  const words = text.split(/[、,，;；/|｜]/).map((word) => word.trim());
  return [...new Set(words)].filter((word) => word.length >= MIN_KEYWORD_LENGTH).slice(0, KNOWLEDGE_KEYWORDS_MAX);
}

function dedupeKnowledgeRecords(records: readonly KnowledgeRecord[]): KnowledgeRecord[] {
  return [...new Map(records.map((record) => [`${record.person}\0${record.fact}`, record])).values()];
}

/** Null for anything but a sound ledger: one bad entry makes the whole file doubtful. */
export function parseKnowledgeLedger(text: string): KnowledgeLedger | null {
  const ledger = parseJsonRecord(text);
  if (ledger?.v !== 1 || !isRecord(ledger.chapters)) return null;
  const sound = Object.entries(ledger.chapters).every(
    ([chapter, note]) => /^[1-9][0-9]{0,14}$/.test(chapter) && isNote(note),
  );
  return sound ? (ledger as unknown as KnowledgeLedger) : null;
}

function isNote(value: unknown): boolean {
  if (!isRecord(value)) return false;
  return [value.known, value.unknown].every((list) => Array.isArray(list) && list.every(isKnowledgeRecord));
}

function isKnowledgeRecord(value: unknown): boolean {
  if (!isRecord(value) || typeof value.person !== "string" || typeof value.fact !== "string") return false;
  return Array.isArray(value.keywords) && value.keywords.every((word) => typeof word === "string");
}

export function listKnowledgeChapters(ledger: KnowledgeLedger | null): KnowledgeChapter[] {
  return Object.entries(ledger?.chapters ?? {})
    .map(([chapter, note]) => ({ chapter: Number(chapter), ...note }))
    .sort((a, b) => a.chapter - b.chapter);
}

/**
 * The ledger after the outline moved its chapters. `numbers` gives the new number of an old one: that of the survivor
 * for a merged chapter, null for a removed one. Chapters that it does not name stay.
 */
export function renumberKnowledge(
  ledger: KnowledgeLedger,
  numbers: ReadonlyMap<number, number | null>,
): KnowledgeLedger {
  const chapters: Record<string, KnowledgeNote> = {};
  for (const { chapter, known, unknown } of listKnowledgeChapters(ledger)) {
    const number = numbers.has(chapter) ? numbers.get(chapter) : chapter;
    if (!number) continue;
    const merged = chapters[number];
    chapters[number] = {
      known: dedupeKnowledgeRecords([...(merged?.known ?? []), ...known]),
      unknown: dedupeKnowledgeRecords([...(merged?.unknown ?? []), ...unknown]),
    };
  }
  return { v: 1, chapters };
}
