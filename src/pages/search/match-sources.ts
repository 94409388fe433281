/** Which texts of a book contain all words of a search, and in how many lines. */
import { compareChinese } from "../../../core/text/collation.ts";
import { normalizeNewlines } from "../../../core/text/lines.ts";
import { lineStarts } from "../../../core/text/positions.ts";
import type { SearchGroup, SearchSource } from "../../shell/router/found-places.ts";
import { foldSearchText } from "./fold-text.ts";

/** In the order in which results are shown. */
export const SEARCH_GROUPS: readonly SearchGroup[] = ["chapter", "canon", "material", "report"];

export const SEARCH_GROUP_LABELS: Readonly<Record<SearchGroup, string>> = {
  chapter: "正文",
  canon: "设定",
  material: "素材",
  report: "报告",
};

/** One text that can be searched. */
export interface SearchableText extends Required<SearchSource> {
  /** Unique within the book. */
  key: string;
  group: SearchGroup;
  /** What a match of the title is looked for in. */
  title: string;
  text: string;
  /** Rank within the group; those without one follow, by name. */
  order?: number;
}

export interface FoldedText {
  /** With LF at the end of every line. */
  text: string;
  haystack: string;
  /** Where each line begins. */
  starts: readonly number[];
}

export interface SearchIndexEntry extends FoldedText {
  source: SearchableText;
  foldedTitle: string;
}

/** The first of the words that stands in a line. */
export interface LineMatch {
  character: number;
  length: number;
}

export interface SourceMatch {
  entry: SearchIndexEntry;
  titleMatched: boolean;
  /** By line number, in no order. */
  lines: ReadonlyMap<number, LineMatch>;
  /** The words occur so often that not all places were looked at. */
  scanTruncated: boolean;
}

export const MAX_SCAN_PER_TERM = 4000;

export function foldText(written: string): FoldedText {
  const text = normalizeNewlines(written);
  return { text, haystack: foldSearchText(text), starts: lineStarts(text) };
}

/** All of them, ranked. */
export function matchBook(
  entries: readonly SearchIndexEntry[],
  terms: readonly string[],
  maxScanPerTerm = MAX_SCAN_PER_TERM,
): SourceMatch[] {
  if (terms.length === 0) return [];
  return entries
    .filter(({ haystack }) => terms.every((term) => haystack.includes(term)))
    .map((entry) => scan(entry, terms, Math.max(1, maxScanPerTerm)))
    .sort(byRank);
}

function scan(entry: SearchIndexEntry, terms: readonly string[], limit: number): SourceMatch {
  const { haystack, starts, foldedTitle } = entry;
  const lines = new Map<number, LineMatch>();
  const titleMatched = terms.some((term) => foldedTitle.includes(term));
  let count = 0;
  for (const term of terms) {
    let line = 0;
    for (let at = haystack.indexOf(term); at >= 0; at = haystack.indexOf(term, at + term.length)) {
      while ((starts[line + 1] ?? Number.POSITIVE_INFINITY) <= at) line += 1;
      if (!lines.has(line)) lines.set(line, { character: at - (starts[line] ?? 0), length: term.length });
      count += 1;
      if (count === limit) return { entry, titleMatched, lines, scanTruncated: true };
    }
  }
  return { entry, titleMatched, lines, scanTruncated: false };
}

function byRank(a: SourceMatch, b: SourceMatch): number {
  const [one, other] = [a.entry.source, b.entry.source];
  return (
    SEARCH_GROUPS.indexOf(one.group) - SEARCH_GROUPS.indexOf(other.group) ||
    Number(b.titleMatched) - Number(a.titleMatched) ||
    (one.order ?? Number.MAX_VALUE) - (other.order ?? Number.MAX_VALUE) ||
    compareChinese(one.label, other.label)
  );
}
