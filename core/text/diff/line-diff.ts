/** Which lines of a text stayed, went and came. */
import { normalizeNewlines } from "../lines.ts";
import { type SequenceStep, sequenceSteps } from "./common-sequence.ts";

/** Above this many cells the table of the exact comparison costs too much. */
const LCS_CELL_LIMIT = 4_000_000;

/** `old` and `next` are line indexes from 0. */
export type LineOp =
  { type: "equal"; old: number; next: number } | { type: "delete"; old: number } | { type: "insert"; next: number };

/** A last line break ends the last line; it does not begin an empty one. */
export function splitDiffLines(text: string): string[] {
  const lines = normalizeNewlines(text).replace(/\n$/, "");
  return lines ? lines.split("\n") : [];
}

export function lineDiff(old: readonly string[], next: readonly string[]): LineOp[] {
  let i = 0;
  let j = 0;
  return (fitsTable(old, next) ? sequenceSteps(old, next) : longTextSteps(old, next)).map((type): LineOp => {
    if (type === "equal") return { type, old: i++, next: j++ };
    return type === "delete" ? { type, old: i++ } : { type, next: j++ };
  });
}

function fitsTable(old: readonly string[], next: readonly string[]): boolean {
  return (old.length + 1) * (next.length + 1) <= LCS_CELL_LIMIT;
}

/** Most changes leave a long text as it is but for one place, and only that place has to be searched. */
function longTextSteps(old: readonly string[], next: readonly string[]): SequenceStep[] {
  const shorter = Math.min(old.length, next.length);
  let start = 0;
  while (start < shorter && old[start] === next[start]) start++;
  let end = 0;
  while (end < shorter - start && old[old.length - 1 - end] === next[next.length - 1 - end]) end++;
  const changed = stepsBetweenSingleLines(old.slice(start, old.length - end), next.slice(start, next.length - end));
  return [...Array(start).fill("equal"), ...changed, ...Array(end).fill("equal")];
}

/**
 * Lines that stand only once in either text lead the way, in the old text's order; the lines between them are compared
 * among themselves. An outline repeats the same short lines in every chapter: matched first, they would tie one chapter
 * to the next, and a single changed chapter would show as a whole new outline.
 */
function stepsBetweenSingleLines(old: readonly string[], next: readonly string[]): SequenceStep[] {
  const steps: SequenceStep[] = [];
  let i = 0;
  let j = 0;
  const compareTo = (oldEnd: number, nextEnd: number) => {
    for (; i < oldEnd && j < nextEnd && old[i] === next[j]; i++, j++) steps.push("equal");
    if (i === oldEnd && j === nextEnd) return;
    const [left, right] = [old.slice(i, oldEnd), next.slice(j, nextEnd)];
    for (const step of fitsTable(left, right) ? sequenceSteps(left, right) : greedySteps(left, right)) steps.push(step);
    i = oldEnd;
    j = nextEnd;
  };
  const places = singleLines(next);
  for (const [line, index] of singleLines(old)) {
    const match = places.get(line);
    // The line itself is compared with those that follow it.
    if (match !== undefined && match >= j) compareTo(index, match);
  }
  compareTo(old.length, next.length);
  return steps;
}

/** Where each line stands that the text has only once, in order. */
function singleLines(lines: readonly string[]): Map<string, number> {
  const places = new Map<string, number>();
  const repeated = new Set<string>();
  lines.forEach((line, index) => {
    if (places.has(line)) repeated.add(line);
    else places.set(line, index);
  });
  for (const line of repeated) places.delete(line);
  return places;
}

/** Each old line takes the first equal new line after the last one taken. */
function greedySteps(old: readonly string[], next: readonly string[]): SequenceStep[] {
  const places = new Map<string, { at: number[]; from: number }>();
  next.forEach((line, index) => {
    const known = places.get(line);
    if (known) known.at.push(index);
    else places.set(line, { at: [index], from: 0 });
  });
  const steps: SequenceStep[] = [];
  let i = 0;
  let j = 0;
  const skipTo = (oldEnd: number, nextEnd: number) => {
    for (; i < oldEnd; i++) steps.push("delete");
    for (; j < nextEnd; j++) steps.push("insert");
  };
  old.forEach((line, index) => {
    const place = places.get(line);
    if (!place) return;
    // Everything before j is matched or skipped already; the reading position moves, the list stays.
    while (place.from < place.at.length && (place.at[place.from] as number) < j) place.from++;
    const match = place.at[place.from];
    if (match === undefined) return;
    skipTo(index, match);
    steps.push("equal");
    i++;
    j++;
  });
  skipTo(old.length, next.length);
  return steps;
}
