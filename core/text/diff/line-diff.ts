/** Which lines of a text stayed, went and came. */
import { normalizeNewlines } from "../lines.ts";
import { sequenceSteps } from "./common-sequence.ts";

/** Above this many cells the table of the exact comparison costs too much, and lines are matched greedily. */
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
  return (old.length + 1) * (next.length + 1) <= LCS_CELL_LIMIT ? exactDiff(old, next) : greedyDiff(old, next);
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
