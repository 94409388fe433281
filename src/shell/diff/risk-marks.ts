/**
 * What a reviewer overlooks most easily in a long rewrite: names and numbers that came, went or changed by one
 * character. Only changed parts of lines are marked.
 */
import { differInOneCharacter, nearMissFinder } from "../../../core/checks/names/near-misses.ts";
import type { DiffRow, DiffSegment, SegmentKind } from "../../../core/text/diff/diff-types.ts";
import { escapeRegExp } from "../../../core/text/escape-regexp.ts";
import type { RiskOptions } from "../../platform/interaction.ts";
import type { DiffSide, RiskMark, RiskReport, RiskTerm } from "./review-types.ts";

const RISK_TERMS_PER_LINE = 6;
/**
 * A single character would also match inside ordinary words.
 */
const RISK_NAME_MIN_LENGTH = 2;
const RISK_VARIANT_MIN_LENGTH = 3;
/**
 * Takes ASCII digits with one decimal part: "3.5" is one number, "1.2.3" gives "1.2" and "3", and
 * "三" is not found. Sharing the global pattern is no problem, since `matchAll` works on a copy.
 */
const RISK_NUMBER_RE = /[0-9]+(?:\.[0-9]+)?/g;

/**
 * Half-open: `end` is the position just behind the stretch.
 */
interface Range {
  start: number;
  end: number;
}

interface PlacedTerm extends RiskTerm {
  start: number;
}

/**
 * Goes through the rows once. Within a row the new side comes first, because the old side needs to
 * know which misspellings were found there.
 */
export function computeRiskMarks(
  rows: readonly DiffRow[],
  baseline: string,
  modified: string,
  options: RiskOptions,
): RiskReport {
  const names = options.names.map((name) => name.trim()).filter(Boolean);
  // Cuts the terms shown on a line and is handed to the variant finder as well. New numbers and
  // added or removed names reach the summary uncut.
  const maxTerms = options.maxTermsPerLine ?? RISK_TERMS_PER_LINE;
  const namePattern = buildNamePattern(names);
  const findVariants = nearMissFinder(names, options.minNameLength ?? RISK_VARIANT_MIN_LENGTH);
  // Against an empty baseline everything is new, and marking everything tells nothing.
  const compared = baseline.trim() !== "";
  // Taken from the whole baseline, not just its changed rows: a name that stood anywhere before is
  // not new.
  const oldNames = new Set(matchesOf(namePattern, baseline).map((match) => match.text));
  const oldNumbers = new Set(matchesOf(RISK_NUMBER_RE, baseline).map((match) => match.text));
  // Asks the whole rewrite, so a name that moved to another line is not gone. The answers are kept
  // because each question searches the full text.
  const isGone = remembered((name) => !modified.includes(name));

  const marks: RiskMark[] = [];
  const addedNames = new Set<string>();
  const removedNames = new Set<string>();
  const newNumbers = new Set<string>();
  const variants = new Map<string, string>();

  const addMark = (side: DiffSide, line: number, terms: PlacedTerm[]) => {
    // A side without terms gets no mark, so an empty `marks` means that there is nothing to show.
    const shown = pickRiskTerms(terms, maxTerms);
    if (shown.length) marks.push({ side, line, terms: shown });
  };

  for (const row of rows) {
    // Empty again for each row: a new spelling excuses the missing old name only within the same
    // row.
    const rowVariants: string[] = [];
    const after = changedSideText(row, "new");
    if (after && row.newLine !== null) {
      const terms: PlacedTerm[] = [];
      const collect = (
        pattern: RegExp | null,
        known: ReadonlySet<string>,
        kind: RiskTerm["kind"],
        into: Set<string>,
      ) => {
        for (const { text, start } of matchesOf(pattern, after.text)) {
          // The pattern ran over the whole line, not just the changed stretch. When 3.5 becomes
          // 4.5 and the diff marks a single digit, "4.5" is still found whole and overlaps it.
          if (known.has(text) || !overlaps(after.ranges, start, text.length)) continue;
          terms.push({ text, kind, start });
          into.add(text);
        }
      };
      if (compared && options.numbers !== false) collect(RISK_NUMBER_RE, oldNumbers, "new-number", newNumbers);
      if (compared) collect(namePattern, oldNames, "new-name", addedNames);
      // Not tied to `compared`: a misspelt name is wrong in a first draft too.
      for (const { found, expected } of namePattern ? findVariants(after.text, maxTerms) : []) {
        // The place is looked up here, and a misspelling that stands only in unchanged text is
        // skipped.
        const start = findInRanges(after.text, found, after.ranges);
        if (start < 0) continue;
        terms.push({ text: found, kind: "name-variant", expected, start });
        rowVariants.push(found);
        variants.set(found, expected);
      }
      addMark("new", row.newLine, terms);
    }
    const before = changedSideText(row, "old");
    if (before && row.oldLine !== null && compared) {
      const terms: PlacedTerm[] = [];
      for (const { text, start } of matchesOf(namePattern, before.text)) {
        // When "陆远舟" becomes "陆远州", the old name is missing from the rewrite and passes this line,
        // but the next check finds "陆远州" among the row's variants and drops it.
        if (!overlaps(before.ranges, start, text.length) || !isGone(text)) continue;
        // The name is not gone: its new spelling is marked already.
        if (rowVariants.some((variant) => isOneCharVariant(variant, text))) continue;
        terms.push({ text, kind: "removed-name", start });
        removedNames.add(text);
      }
      addMark("old", row.oldLine, terms);
    }
  }
  return {
    marks,
    summary: {
      addedNames: [...addedNames],
      removedNames: [...removedNames],
      newNumbers: [...newNumbers],
      variants: Array.from(variants, ([found, expected]) => ({ found, expected })),
    },
  };
}

/** One side's line and its changed stretches; nothing where that side has none. */
function changedSideText(row: DiffRow, side: DiffSide): { text: string; ranges: Range[] } | null {
  if (row.kind === "change") {
    return side === "new" ? joinSideSegments(row.after, "insert") : joinSideSegments(row.before, "delete");
  }
  // An added row has just a new side and a deleted one just an old side. Unchanged rows and empty
  // lines give null.
  if (row.kind !== (side === "new" ? "add" : "delete") || !row.text) return null;
  return { text: row.text, ranges: [{ start: 0, end: row.text.length }] };
}

/**
 * Positions count in the joined line. Unchanged "他走了", inserted "4" and unchanged ".5里路。" give the
 * full line with one range from 3 to 4.
 */
function joinSideSegments(segments: readonly DiffSegment[], changed: SegmentKind) {
  const ranges: Range[] = [];
  let text = "";
  for (const segment of segments) {
    const start = text.length;
    text += segment.text;
    if (segment.kind === changed && segment.text) ranges.push({ start, end: text.length });
  }
  return ranges.length ? { text, ranges } : null;
}

/** Longest names first, so that the longest one matches wherever several begin. */
function buildNamePattern(names: readonly string[]): RegExp | null {
  const usable = [...new Set(names.filter((name) => name.length >= RISK_NAME_MIN_LENGTH))];
  if (!usable.length) return null;
  // An alternation takes the first branch that fits, so "林青山" has to stand before "林青". Names of
  // equal length are ordered by their text, which makes the pattern independent of the order
  // given.
  usable.sort((a, b) => b.length - a.length || (a < b ? -1 : 1));
  return new RegExp(usable.map(escapeRegExp).join("|"), "g");
}

function matchesOf(pattern: RegExp | null, text: string): { text: string; start: number }[] {
  return pattern ? Array.from(text.matchAll(pattern), (match) => ({ text: match[0], start: match.index })) : [];
}

function overlaps(ranges: readonly Range[], start: number, length: number): boolean {
  // Touching is not overlapping: a term at 3 with length 3 ends at 6 and misses a range that
  // starts at 6.
  return ranges.some((range) => start < range.end && start + length > range.start);
}

/** Where `needle` first touches a changed stretch, or -1. */
function findInRanges(text: string, needle: string, ranges: readonly Range[]): number {
  let start = text.indexOf(needle);
  // Moves on by one position, not by the needle's length, so that occurrences overlapping each
  // other are tried too.
  while (start >= 0 && !overlaps(ranges, start, needle.length)) start = text.indexOf(needle, start + 1);
  return start;
}

function isOneCharVariant(a: string, b: string): boolean {
  // The first character has to agree as well, and anything under three characters is too short to
  // count as a variant.
  return a.length >= 3 && a[0] === b[0] && differInOneCharacter(a, b);
}

/** Of equal texts the first counts; terms that don't fit on the line any more are left out. */
function pickRiskTerms(terms: readonly PlacedTerm[], maxTerms: number): RiskTerm[] {
  const texts = new Set<string>();
  // `add` returns the set, which is truthy, so one condition both lets a new text pass and notes
  // it. The cut follows the sort: of 1 to 8 on a line, the six that stand first remain.
  return terms
    .filter((term) => !texts.has(term.text) && texts.add(term.text))
    .sort((a, b) => a.start - b.start)
    .slice(0, maxTerms)
    .map(({ start: _, ...term }) => term);
}

function remembered(ask: (name: string) => boolean): (name: string) => boolean {
  const answers = new Map<string, boolean>();
  return (name) => {
    // With `??` a remembered false counts as an answer; `||` would ask again.
    const answer = answers.get(name) ?? ask(name);
    answers.set(name, answer);
    return answer;
  };
}
