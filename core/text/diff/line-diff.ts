/** Which lines of a text stayed, went and came. */
import { normalizeNewlines } from "../lines.ts";
import { sequenceSteps } from "./common-sequence.ts";

/** Above this many cells the table of the exact comparison costs too much. */
export const LCS_CELL_LIMIT = 4_000_000;

/** `old` and `next` are line indexes from 0. */
export type LineOp =
  { type: "equal"; old: number; next: number } | { type: "delete"; old: number } | { type: "insert"; next: number };

/** A last line break ends the last line; it does not begin an empty one. */
export function splitDiffLines(text: string): string[] {
  const lines = normalizeNewlines(text).replace(/\n$/, "");
  return lines ? lines.split("\n") : [];
}

export function lineDiff(old: readonly string[], next: readonly string[]): LineOp[] {
  return fitsTable(old.length, next.length) ? exactDiff(old, next) : longDiff(old, next);
}

function fitsTable(oldCount: number, nextCount: number): boolean {
  return (oldCount + 1) * (nextCount + 1) <= LCS_CELL_LIMIT;
}

/**
 * Lines that stand once in either text lead the way, in the old text's order; the lines between them are compared among
 * themselves. An outline repeats the same short lines in every chapter: matched first, they would tie one chapter to the
 * next from the first change on.
 */
function longDiff(old: readonly string[], next: readonly string[]): LineOp[] {
  const ops: LineOp[] = [];
  let i = 0;
  let j = 0;
  const keepEqual = (oldEnd: number, nextEnd: number) => {
    while (i < oldEnd && j < nextEnd && old[i] === next[j]) ops.push({ type: "equal", old: i++, next: j++ });
  };
  const compareTo = (oldEnd: number, nextEnd: number) => {
    keepEqual(oldEnd, nextEnd);
    if (i === oldEnd && j === nextEnd) return;
    const [from, to] = [old.slice(i, oldEnd), next.slice(j, nextEnd)];
    for (const op of fitsTable(from.length, to.length) ? exactDiff(from, to) : greedyDiff(from, to)) {
      if (op.type === "equal") ops.push({ type: "equal", old: i++, next: j++ });
      else ops.push(op.type === "delete" ? { type: "delete", old: i++ } : { type: "insert", next: j++ });
    }
  };

  keepEqual(old.length, next.length);
  let [oldEnd, nextEnd] = [old.length, next.length];
  while (oldEnd > i && nextEnd > j && old[oldEnd - 1] === next[nextEnd - 1])
    [oldEnd, nextEnd] = [oldEnd - 1, nextEnd - 1];
  const places = singleLines(next, j, nextEnd);
  for (const [line, index] of singleLines(old, i, oldEnd)) {
    const match = places.get(line);
    if (match === undefined || match < j) continue;
    compareTo(index, match);
    keepEqual(index + 1, match + 1);
  }
  compareTo(oldEnd, nextEnd);
  keepEqual(old.length, next.length);
  return ops;
}

/** Where each line stands that stands only once between two places, in order. */
function singleLines(lines: readonly string[], start: number, end: number): Map<string, number> {
  const places = new Map<string, number>();
  const repeated = new Set<string>();
  for (let index = start; index < end; index++) {
    const line = lines[index] as string;
    if (places.has(line)) repeated.add(line);
    else places.set(line, index);
  }
  for (const line of repeated) places.delete(line);
  return places;
}

function exactDiff(old: readonly string[], next: readonly string[]): LineOp[] {
  let i = 0;
  let j = 0;
  return sequenceSteps(old, next).map((type): LineOp => {
    if (type === "equal") return { type, old: i++, next: j++ };
    return type === "delete" ? { type, old: i++ } : { type, next: j++ };
  });
}

/** Each old line takes the first equal new line after the last one taken. */
function greedyDiff(old: readonly string[], next: readonly string[]): LineOp[] {
  const places = new Map<string, { at: number[]; from: number }>();
  next.forEach((line, index) => {
    const known = places.get(line);
    if (known) known.at.push(index);
    else places.set(line, { at: [index], from: 0 });
  });
  const ops: LineOp[] = [];
  let i = 0;
  let j = 0;
  const skipTo = (oldEnd: number, nextEnd: number) => {
    while (i < oldEnd) ops.push({ type: "delete", old: i++ });
    while (j < nextEnd) ops.push({ type: "insert", next: j++ });
  };
  old.forEach((line, index) => {
    const place = places.get(line);
    if (!place) return;
    // Everything before j is matched or skipped already; the reading position moves, the list stays.
    while (place.from < place.at.length && (place.at[place.from] as number) < j) place.from++;
    const match = place.at[place.from];
    if (match === undefined) return;
    skipTo(index, match);
    ops.push({ type: "equal", old: i++, next: j++ });
  });
  skipTo(old.length, next.length);
  return ops;
}
