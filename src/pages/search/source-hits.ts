/** The lines of a found text that contain the words, as they are shown: a piece around the first mark. */
import { cutToLength, cutToTail } from "../../../core/text/word-count.ts";
import type { SearchHit } from "../../shell/router/found-places.ts";
import type { LineMatch, SearchIndexEntry, SourceMatch } from "./match-sources.ts";

export interface HitOptions {
  /** The most lines that are wanted. */
  maxHits?: number;
  /** Characters on each side of the first mark. */
  snippetRadius?: number;
}

/**
 * The end is exclusive, as in slice().
 */
interface Range {
  start: number;
  end: number;
}

const MAX_MARKS = 8;

/**
 * Puts the matched lines in the order of the text before cutting, so the earliest ones are kept. A
 * limit of 0 still gives one hit, and a radius below 4 counts as 4.
 */
export function sourceHits(
  { entry, lines }: SourceMatch,
  terms: readonly string[],
  { maxHits = 20, snippetRadius = 26 }: HitOptions = {},
): SearchHit[] {
  return [...lines]
    .sort(([a], [b]) => a - b)
    .slice(0, Math.max(1, maxHits))
    .map(([line, match]) => makeSearchHit(entry, terms, line, match, Math.max(4, snippetRadius)));
}

function makeSearchHit(
  { text, haystack, starts }: SearchIndexEntry,
  terms: readonly string[],
  line: number,
  { character, length }: LineMatch,
  radius: number,
): SearchHit {
  const start = starts[line] ?? 0;
  const next = starts[line + 1];
  const end = next === undefined ? text.length : next - 1;
  const written = text.slice(start, end);
  const lineText = written.trim();
  const indent = written.length - written.trimStart().length;
  // The haystack is read at the offsets of the text, so both must have equal length. Marks move
  // left by the indent, since lineText is trimmed: 42 becomes 40 after two blanks.
  const marks = markTermsInLine(haystack.slice(start, end), terms)
    .map((mark) => ({ start: mark.start - indent, end: mark.end - indent }))
    .filter((mark) => mark.start >= 0 && mark.end <= lineText.length);

  // Without a mark the snippet starts at the beginning of the line.
  const first = marks[0] ?? { start: 0, end: 0 };
  const before = cutToTail(lineText.slice(0, first.start), radius);
  const after = cutToLength(lineText.slice(first.end), radius);
  const from = first.start - before.length;
  const to = first.end + after.length;
  const opening = from > 0 ? "…" : "";
  // Turns places in the line into places in the snippet. With from = 35 and an ellipsis in front,
  // the shift is -34, and a mark at 40 stands at 6.
  const shift = opening.length - from;
  return {
    line,
    character,
    length,
    lineText,
    snippet: `${opening}${lineText.slice(from, to)}${to < lineText.length ? "…" : ""}`,
    marks: marks
      .filter((mark) => mark.start >= from && mark.end <= to)
      .map((mark) => ({ start: mark.start + shift, end: mark.end + shift })),
  };
}

/** Marks that overlap or touch are one. */
function markTermsInLine(line: string, terms: readonly string[]): Range[] {
  const places: Range[] = [];
  for (const term of terms) {
    // A term must not be empty: the search would then stay at the same place forever.
    for (let at = line.indexOf(term); at >= 0; at = line.indexOf(term, at + term.length)) {
      places.push({ start: at, end: at + term.length });
    }
  }
  const marks: Range[] = [];
  // Sorted by start, a place can touch no mark but the last one. Once eight marks are full, the
  // first place apart from them ends the work, as all later ones start no earlier.
  for (const place of places.sort((a, b) => a.start - b.start || b.end - a.end)) {
    const last = marks.at(-1);
    if (last && place.start <= last.end) last.end = Math.max(last.end, place.end);
    else if (marks.length === MAX_MARKS) break;
    else marks.push(place);
  }
  return marks;
}
