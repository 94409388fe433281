/**
 * One recap per accepted chapter, weighted by how much it matters later. A prompt can't carry all recaps of a long book,
 * so the newest and the weightiest that fit its budget are picked here.
 */

import { tidyReply, withoutBold } from "../../text/generated-document.ts";
import { generatedText } from "../../text/generated-prose.ts";
import { splitLines } from "../../text/lines.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";
import { cutToBytes, truncateWithEllipsis, utf8Length } from "../../text/word-count.ts";
import {
  type Outline,
  type OutlineChapter,
  outlineChapters,
  PLACEHOLDER_CHAPTER_SUMMARY,
} from "../outline/outline-model.ts";
import { splitChapterSummary } from "../outline/scene-beats.ts";
import { readNumberedEntries, withNumberedEntry } from "./numbered-entries.ts";
import type { TimelineEvent } from "./timeline.ts";

export interface RecapEntry {
  /** Book-wide chapter number, unique within the list. */
  index: number;
  title: string;
  summary: string;
  /** 1 to 3, 3 matters most. */
  weight: number;
}

interface ToldBook {
  recap: readonly RecapEntry[];
  outline: Outline;
  timeline: readonly Pick<TimelineEvent, "chapter" | "title" | "content">[];
}

const DEFAULT_RECAP_WEIGHT = 2;
/** As long as a recap is meant to be. */
const MISSING_RECAP_CHARS = 200;
/** Room for the whole book in a request that goes through all of it. */
const TOLD_BOOK_MAX_TOKENS = 24_000;
const RECAP_SUMMARY_MAX_BYTES = 3072;
/** The newest recaps that a chapter prompt tries before it goes by weight. */
export const RECAP_GUARANTEED_RECENT = 5;

/** Group 1 is the chapter number, group 2 what `parseRecapTitle` reads. */
export const RECAP_HEADING_RE = /^##\s*第([0-9]+)章\s*(.*)$/s;

const STAR = "★";
const WEIGHT_LINE_RE = /^(?:[-*#（(【]+\s*)?重要性[：:]\s*([123])/;
/** Some put it behind the last sentence. */
const WEIGHT_BEHIND_RE = /([。！？…])\s?(重要性[：:]\s?[123])[。）)】]?$/;
const SENTENCE_ENDS = ["。", "！", "？", "…", "；", "\n"];

/** Splits the end of a recap heading into title and weight; `marker` is the run of stars as written, "" without one. */
export function parseRecapTitle(rest: string): { title: string; weight: number; marker: string } {
  const text = rest.trim();
  let stars = 0;
  while (stars < 3 && text.charAt(text.length - 1 - stars) === STAR) stars++;
  return {
    title: text.slice(0, text.length - stars).trim(),
    weight: stars || DEFAULT_RECAP_WEIGHT,
    marker: STAR.repeat(stars),
  };
}

export function parseRecap(text: string): RecapEntry[] {
  return readNumberedEntries(text, RECAP_HEADING_RE).map(({ number, rest, body }) => {
    const { title, weight } = parseRecapTitle(rest);
    return { index: number, title, summary: body, weight };
  });
}

export function serializeRecap(entries: readonly RecapEntry[]): string {
  const lines = ["# 前情提要", ""];
  for (const entry of [...entries].sort(byIndex)) lines.push(recapHeading(entry), "", entry.summary, "");
  return lines.join("\n");
}

function recapHeading({ index, title, weight }: Omit<RecapEntry, "summary">): string {
  return `## 第${index}章 ${title} ${STAR.repeat(Math.min(3, Math.max(1, Math.round(weight))))}`;
}

/**
 * The ledger with a chapter's recap in the place of its old one. Every other section stays to the byte, also that of a
 * chapter that is gone: it has another title, and the new recap goes behind it, where it is the one that counts.
 */
export function withRecapEntry(text: string, entry: RecapEntry): string {
  const block = `${recapHeading(entry)}\n\n${entry.summary}`;
  const isOfChapter = (rest: string) => parseRecapTitle(rest).title === entry.title.trim();
  const ledger = text.trim() ? text : serializeRecap([]);
  return withNumberedEntry(ledger, RECAP_HEADING_RE, { number: entry.index, block }, isOfChapter);
}

function byIndex(a: RecapEntry, b: RecapEntry): number {
  return a.index - b.index;
}

/**
 * Reads the model's recap of one chapter. Heading lines are dropped: written to "recap.md" they would open a section of
 * their own there, and could take the place of another chapter's recap.
 */
export function parseRecapReply(written: string): { summary: string; weight: number } {
  const reply = written.trimEnd().replace(WEIGHT_BEHIND_RE, "$1\n$2");
  const weightLine = splitLines(withoutBold(tidyReply(reply))).find((line) => WEIGHT_LINE_RE.test(line)) ?? "";
  return {
    summary: splitLines(withoutBold(generatedText(reply)))
      .filter((line) => !WEIGHT_LINE_RE.test(line.trim()))
      .join("\n")
      .trim(),
    weight: Number(WEIGHT_LINE_RE.exec(weightLine)?.[1] ?? DEFAULT_RECAP_WEIGHT),
  };
}

/**
 * What is known of each chapter. Those that were imported, or that the author wrote by himself, have no recap: the timeline
 * says what happens in them, or else the outline what they were to tell. Without `written` the outline's word isn't taken.
 */
export function toldChapters(
  { recap, outline, timeline }: ToldBook,
  written?: ReadonlySet<number>,
): readonly RecapEntry[] {
  const chapters = outlineChapters(outline);
  // One that was cut out of the outline leaves its recap under a number that is now that of a chapter to come.
  const toCome = new Map(
    chapters.flatMap(({ index, title }) => (written?.has(index) === false ? [[index, title]] : [])),
  );
  const isOwn = ({ index, title }: RecapEntry) => !title || (toCome.get(index) ?? title) === title;
  const own = recap.every(isOwn) ? recap : recap.filter(isOwn);
  const told = new Set(own.map(({ index }) => index));
  const events = new Map<number, string[]>();
  for (const { chapter, title, content } of timeline) {
    if (chapter === null) continue;
    const event = collapseBlanks(content) || title;
    events.set(chapter, [...(events.get(chapter) ?? []), event]);
  }
  const untold = chapters.filter(({ index }) => !told.has(index) && !toCome.has(index));
  const added = untold.flatMap((chapter) => {
    const { index, title } = chapter;
    const happened = truncateWithEllipsis((events.get(index) ?? []).join(" "), MISSING_RECAP_CHARS);
    const summary = happened || (written ? plannedRecap(chapter) : "");
    return summary ? [{ index, title, summary, weight: DEFAULT_RECAP_WEIGHT }] : [];
  });
  return added.length > 0 ? [...own, ...added].sort(byIndex) : own;
}

function plannedRecap({ summary, purpose = "" }: OutlineChapter): string {
  const plan = collapseBlanks(splitChapterSummary(summary).prose) || collapseBlanks(purpose);
  if (!plan || summary.trim() === PLACEHOLDER_CHAPTER_SUMMARY) return "";
  return `（按大纲）${truncateWithEllipsis(plan, MISSING_RECAP_CHARS)}`;
}

export interface CappedSummary {
  summary: string;
  bytes: number;
  originalBytes: number;
  truncated: boolean;
}

/** Cuts a summary to a size in UTF-8 bytes, after a sentence when one ends in the second half of what fits. */
export function capSummaryBytes(text: string, maxBytes = RECAP_SUMMARY_MAX_BYTES): CappedSummary {
  const originalBytes = utf8Length(text);
  if (originalBytes <= maxBytes) return { summary: text, bytes: originalBytes, originalBytes, truncated: false };
  const fitting = cutToBytes(text, maxBytes - utf8Length("…"));
  const lastSentence = Math.max(...SENTENCE_ENDS.map((mark) => fitting.lastIndexOf(mark))) + 1;
  const endsLate = lastSentence > 0 && lastSentence >= Math.floor(fitting.length / 2);
  const summary = `${(endsLate ? fitting.slice(0, lastSentence) : fitting).trimEnd()}…`;
  return { summary, bytes: utf8Length(summary), originalBytes, truncated: true };
}

export function formatRecapLines(entries: readonly RecapEntry[]): string {
  return entries.map(({ index, title, summary }) => `- 第${index}章 ${title}：${collapseBlanks(summary)}`).join("\n");
}

const tokensOfEntry = new WeakMap<RecapEntry, number>();

/** Remembered per entry, because building one prompt tests the same entries many times. */
export function recapEntryTokens(entry: RecapEntry): number {
  let tokens = tokensOfEntry.get(entry);
  if (tokens === undefined) {
    tokens = estimateTokens(formatRecapLines([entry]));
    tokensOfEntry.set(entry, tokens);
  }
  return tokens;
}

export interface RecapPickOptions {
  /** Chapters right before this one whose full text is in the prompt already. */
  excludeRecentCount?: number;
  /** How many of the newest entries are tried before the weightiest. */
  guaranteeRecentCount?: number;
}

export function pickRecapEntries(
  entries: readonly RecapEntry[],
  chapterIndex: number,
  tokenBudget: number,
  { excludeRecentCount = 0, guaranteeRecentCount = 0 }: RecapPickOptions = {},
): RecapEntry[] {
  const newestFirst = entries
    .filter(({ index }) => index < chapterIndex - excludeRecentCount)
    .sort((a, b) => b.index - a.index);
  const recent = newestFirst.slice(0, Math.max(0, guaranteeRecentCount));
  const byWeight = newestFirst.slice(recent.length).sort((a, b) => b.weight - a.weight);
  return takeWithinBudget([...recent, ...byWeight], tokenBudget, recapEntryTokens).sort(byIndex);
}

/** The recaps of chapters that no picked volume summary speaks for. */
export function excludeCoveredRecap(entries: readonly RecapEntry[], covered: ReadonlySet<number>): RecapEntry[] {
  return entries.filter(({ index }) => !covered.has(index));
}

/** For ledgers that are drawn up once a book is written: much of what they list began, or was settled, long ago. */
export function toldWithinRequest(book: ToldBook): readonly RecapEntry[] {
  return pickRecapEntries(toldChapters(book), Number.POSITIVE_INFINITY, TOLD_BOOK_MAX_TOKENS);
}
