/** Where a reviewed chapter says what an issue quotes. Models often lose a line break of it, or set other marks. */

import { columnAtOffset, lineAtOffset, type TextPosition } from "../../text/positions.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import type { ReviewIssue } from "./review-issues.ts";

export interface QuotePosition extends TextPosition {
  length: number;
}

/**
 * The first place that holds the quote exactly, else the first that does when white space doesn't count. A quote that is
 * nowhere is looked for once more without what models put around it, and then by its words alone.
 */
export function locateQuote(text: string, quote: string): QuotePosition | null {
  const bare = bareQuote(quote);
  // 雨下到三更……翻进后墙。
  const part = bare.split(/[…⋯]+|\.{3,}/).find(({ length }) => length >= WORDS_MIN) ?? bare;
  const wordings = new Set([quote.trim(), bare, part]);
  for (const find of [findQuote, findWords]) {
    for (const wording of wordings) {
      const place = find(text, wording);
      if (place) return place;
    }
  }
  return null;
}

const QUOTE_MARKS = "“”‘’\"'「」『』…⋯ \u3000";
const NOTE_AT_END = /[（(][^（()）]{0,24}[）)]$/;

/** Without the remark that some models put behind a quote, such as the chapter's number. */
export function stripQuoteNote(text: string): string {
  return text.trim().replace(NOTE_AT_END, "").trim();
}

/** Also without quotation marks and the dots of what was left out. */
function bareQuote(quote: string): string {
  const text = trimEndOf(stripQuoteNote(quote), QUOTE_MARKS);
  let start = 0;
  while (start < text.length && QUOTE_MARKS.includes(text.charAt(start))) start++;
  return text.slice(start);
}

function findQuote(text: string, wanted: string): QuotePosition | null {
  if (!wanted) return null;
  const exact = text.indexOf(wanted);
  return exact >= 0
    ? positionOf(text, exact, exact + wanted.length)
    : findLoosely(text, wanted, /[^ \t\r\n\u3000]+/g, 1);
}

/** Fewer letters would be found in many places. */
const WORDS_MIN = 5;

/** Models set "" or 「」 for “”, and : for ：. */
function findWords(text: string, wanted: string): QuotePosition | null {
  return findLoosely(text, wanted, /[\p{L}\p{N}]+/gu, WORDS_MIN);
}

/** Where nothing but these characters counts. */
function findLoosely(text: string, quote: string, counted: RegExp, minLength: number): QuotePosition | null {
  const wanted = quote.match(counted)?.join("") ?? "";
  if (wanted.length < minLength) return null;
  const places: number[] = [];
  let dense = "";
  for (const { 0: run, index } of text.matchAll(counted)) {
    for (let i = 0; i < run.length; i++) places.push(index + i);
    dense += run;
  }
  const found = dense.indexOf(wanted);
  const [start, last] = [places[found], places[found + wanted.length - 1]];
  return start === undefined || last === undefined ? null : positionOf(text, start, last + 1);
}

function positionOf(text: string, start: number, end: number): QuotePosition {
  return { line: lineAtOffset(text, start), character: columnAtOffset(text, start), length: end - start };
}

/**
 * `locateQuote` for whoever asks again and again: answers are kept until the chapter's text changes. The search belongs
 * to one book.
 */
export function createQuoteSearch(): (chapter: number, text: string, quote: string) => QuotePosition | null {
  const chapters = new Map<number, { text: string; positions: Map<string, QuotePosition | null> }>();
  return (chapter, text, quote) => {
    let known = chapters.get(chapter);
    if (known?.text !== text) {
      known = { text, positions: new Map() };
      chapters.set(chapter, known);
    }
    let position = known.positions.get(quote);
    if (position === undefined) {
      position = locateQuote(text, quote);
      known.positions.set(quote, position);
    }
    return position;
  };
}

/** Issues whose quote the chapter doesn't hold were made up. */
export function partitionByQuote(
  issues: readonly ReviewIssue[],
  text: string,
): { kept: ReviewIssue[]; dropped: ReviewIssue[] } {
  const kept: ReviewIssue[] = [];
  const dropped: ReviewIssue[] = [];
  for (const issue of issues)
    (!stripQuoteNote(issue.quote) || locateQuote(text, issue.quote) ? kept : dropped).push(issue);
  return { kept, dropped };
}
