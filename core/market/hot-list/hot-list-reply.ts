/** Reads the list of current books that a model made from a search: what can't be read is left out, nothing fails. */

import { bareTitle } from "../../text/bare-title.ts";
import type { Folding } from "../../text/folded-lines.ts";
import { replyLines } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem } from "../../text/list-marks.ts";
import { withTitlesInList } from "../../text/reply-headings.ts";
import {
  endsSection,
  findHeadingLine,
  HOT_LIST_SECTIONS,
  isMarkdownHeading,
  sectionText,
} from "../web-teardown/report-sections.ts";

/** One book of a scanned list. */
export interface HotListEntry {
  title: string;
  author?: string;
  platform?: string;
  genre?: string;
  /** Why it is read. */
  hook?: string;
  /** A web address. */
  source?: string;
  /** The model named it, but nothing that was searched does. */
  unverified?: boolean;
}

interface RankScanReport {
  overview: string;
  entries: HotListEntry[];
  /** No book could be read from the reply. */
  unparsed: boolean;
  rawText: string;
}

/** How the fields of a book are labelled, in their order. A model may use the second name. */
const HOT_LIST_FIELDS = {
  author: ["作者"],
  platform: ["平台"],
  genre: ["题材"],
  hook: ["亮点", "一句话"],
  source: ["来源", "出处"],
} as const satisfies Partial<Record<keyof HotListEntry, readonly string[]>>;

const TITLE_MAX_LENGTH = 60;
const FIELD_RE = new RegExp(`^(?:${Object.values(HOT_LIST_FIELDS).flat().join("|")})\\s?[：:]`);

/** The fields of a book may stand below its title, and the books below the name of their platform. */
const FOLDING: Folding = {
  between: withBookPart,
  standsAlone: isBook,
  isField: (_, below) => FIELD_RE.test(below),
  isGroup: () => true,
};

function isBook(line: string): boolean {
  return /^《|[｜|]/.test(line);
}

function withBookPart(line: string, part: string): string {
  if (isBook(line) || FIELD_RE.test(part)) return `${line.replace(/：$/, "")}｜${part}`;
  return line.endsWith("：") ? line + part : `${line}；${part}`;
}

/** A list that was cut off ends in half a book, which is left out. */
export function parseRankScanReport(reply: string, { truncated = false } = {}): RankScanReport {
  const rawText = reply.trim();
  const listed = withTitlesInList(splitLines(rawText), (_, below) => FIELD_RE.test(below));
  const lines = replyLines(listed.join("\n"), FOLDING);
  const entries = readEntries(truncated ? lines.slice(0, -1) : lines);
  const overview = sectionText(lines, HOT_LIST_SECTIONS.overview);
  return { overview, entries, unparsed: entries.length === 0, rawText };
}

function readEntries(lines: readonly string[]): HotListEntry[] {
  const entries: HotListEntry[] = [];
  const heading = findHeadingLine(lines, HOT_LIST_SECTIONS.books);
  let isFurtherGroup = false;
  for (const line of lines.slice(heading + 1)) {
    if (isMarkdownHeading(line) && entries.length > 0) {
      if (heading < 0 || endsSection(line, lines[heading])) break;
      isFurtherGroup = true;
    }
    const text = listItem(line) ?? "";
    // The last group may be the model's notes on its list.
    const entry = isFurtherGroup && !/^《|[｜|]/.test(text) ? undefined : readEntry(text);
    if (entry) entries.push(entry);
  }
  return entries;
}

function readEntry(text: string): HotListEntry | undefined {
  const [name = "", ...fields] = text.split(/[｜|]/).map((field) => field.trim());
  // Behind the title there may be the author's name, or how far the book has come.
  const title = bareTitle(name.replace(/^(《.*》)\s*(?:[（(][^（()）]*[）)]|[-—–/／][^《》]{1,20})$/s, "$1"));
  if (!title || title.length > TITLE_MAX_LENGTH) return undefined;
  const entry: HotListEntry = { title };
  for (const [name, labels] of Object.entries(HOT_LIST_FIELDS)) {
    const value = labels.map((label) => barField(fields, label)).find(Boolean);
    if (value) entry[name as keyof typeof HOT_LIST_FIELDS] = value;
  }
  // [起点热榜](https://x.test/b)
  entry.source = entry.source?.replace(/^\[[^\]]*\]\((.*)\)$/s, "$1");
  if (!/^https?:\/\/\S+$/i.test(entry.source ?? "")) delete entry.source;
  return entry;
}

function barField(fields: readonly string[], label: string): string | undefined {
  const field = fields.find((text) => text.startsWith(label) && /^\s*[：:]/.test(text.slice(label.length)));
  return field?.slice(label.length).trimStart().slice(1).trim();
}

/** Marks the books that the searched pages don't mention: the model may have made them up. */
export function markUnverifiedEntries(entries: readonly HotListEntry[], material: string): HotListEntry[] {
  const searched = withoutMarks(material);
  if (!searched) return [...entries];
  return entries.map((entry) => {
    const title = withoutMarks(entry.title);
    return title && !searched.includes(title) ? { ...entry, unverified: true } : entry;
  });
}

function withoutMarks(text: string): string {
  return text.replace(/[\s《》「」『』·・、，。！？!?.,：:；;()（）\-—～~]+/g, "");
}

/** The present fields of a book as labelled texts, without its title. */
export function hotListFieldTexts(entry: HotListEntry): string[] {
  return Object.entries(HOT_LIST_FIELDS).flatMap(([name, [label]]) => {
    const value = entry[name as keyof typeof HOT_LIST_FIELDS];
    return value ? [`${label}：${value}`] : [];
  });
}
