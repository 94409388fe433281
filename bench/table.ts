/** The table of results, row by row as they come. */
import type { RowFacts } from "./page.ts";
import type { Finding, Measure } from "./row.ts";

/** Twice the book may take twice the time, or no more at all; a little beyond that is noise. */
const MOST_GROWTH = { linear: 2.6, none: 1.5 };
/**
 * Of its bound. With less, a row may grow with the square of the book: for one twice as long it would still hold, and what
 * looks like growth in a few milliseconds is mostly the browser's memory, which has room for half the book.
 */
const GROWTH_COUNTS_FROM = 0.25;
/** Where there is no bound. */
const GROWTH_COUNTS_FROM_MS = 2;
/** So much slower than a package is as fast. */
const RIVAL_TOLERANCE = 1.1;

const TITLE_WIDTH = 84;

export function tableHead(): string {
  return columns("", "full", "half", "growth", "bound");
}

function columns(title: string, ...cells: string[]): string {
  return title.padEnd(TITLE_WIDTH) + cells.map((cell) => cell.padStart(9)).join("");
}

/** The row's lines, and whether everything in it holds. `half` is absent where there is no smaller book to compare. */
export function tableRow(row: RowFacts, full: Measure, half?: Measure): { text: string; holds: boolean } {
  const growth = half && full.ms / half.ms;
  const growthCounts = full.ms > (row.bound ? row.bound * GROWTH_COUNTS_FROM : GROWTH_COUNTS_FROM_MS);
  const faults: string[] = [];
  if (row.bound !== undefined && full.ms > row.bound) faults.push("too slow");
  const mostGrowth = row.growth ? MOST_GROWTH[row.growth] : Number.POSITIVE_INFINITY;
  if (growth && growth > mostGrowth && growthCounts) faults.push("grows too fast");
  const cells = [
    duration(full.ms),
    half ? duration(half.ms) : "",
    growth ? `${growth.toFixed(1)}×` : "",
    row.bound === undefined ? "" : duration(row.bound),
  ];
  const notes = [...full.rivals.map(compareWithRival), ...full.findings];
  return {
    text: [
      columns(`${row.id}: ${row.title}`, ...cells) + faults.map((fault) => `  ✗ ${fault}`).join(""),
      ...notes.map(({ text, holds }) => `    ${text}${holds ? "" : "  ✗"}`),
    ].join("\n"),
    holds: faults.length === 0 && notes.every(({ holds }) => holds),
  };
}

function compareWithRival({ name, what, ours, theirs }: Measure["rivals"][number]): Finding {
  const text = `${what}: ${duration(ours)}, with the package ${name} ${duration(theirs)}`;
  return { text, holds: ours <= theirs * RIVAL_TOLERANCE };
}

function duration(ms: number): string {
  if (ms < 1000) return `${ms.toFixed(ms < 10 ? 1 : 0)} ms`;
  return `${(ms / 1000).toFixed(ms < 10_000 ? 1 : 0)} s`;
}
