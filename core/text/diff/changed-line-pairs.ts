/**
 * Which deleted and inserted lines of one change are two versions of the same line. Pairs keep their order, and together
 * they are as similar as possible.
 */
import { type DiffToken, tokenizeDiffLine } from "./line-tokens.ts";

/** The least similarity (Dice coefficient of the two lines' tokens) of a pair. */
const PAIR_MIN_DICE = 0.5;
/** The fewest tokens that both lines of a pair have. */
const PAIR_MIN_COMMON_TOKENS = 2;
/** The shorter line of a pair has at least this share of the longer one's tokens. */
const PAIR_MIN_LENGTH_RATIO = 0.35;
/** With more possible pairs than this a change is a rewrite: its lines stay unpaired. */
const MAX_ELIGIBLE_PAIRS = 300;
/** So do those of a change with more combinations of a deleted and an inserted line. */
const MAX_COMBINATIONS = 4_000_000;

export interface LineRef {
  /** From 0, on the line's own side. */
  index: number;
  text: string;
}

export type PairPlanItem =
  { kind: "del"; ref: LineRef } | { kind: "ins"; ref: LineRef } | { kind: "pair"; del: LineRef; ins: LineRef };

export function pairChangedLines(deleted: readonly LineRef[], inserted: readonly LineRef[]): PairPlanItem[] {
  const rows = eligiblePairs(deleted, inserted);
  if (!rows) {
    return [
      ...deleted.map((ref): PairPlanItem => ({ kind: "del", ref })),
      ...inserted.map((ref): PairPlanItem => ({ kind: "ins", ref })),
    ];
  }
  return bestPlan(deleted, inserted, rows);
}

/** For each deleted line the inserted lines that it may pair with, and how similar they are. */
type EligibleRows = Map<number, number>[];

/** Nothing when no pair, or too many, are possible. */
function eligiblePairs(deleted: readonly LineRef[], inserted: readonly LineRef[]): EligibleRows | null {
  if (deleted.length * inserted.length > MAX_COMBINATIONS) return null;
  const lines = inserted.map((ref) => tokenizeDiffLine(ref.text));
  const index = indexTokens(lines);
  const common = new Int32Array(inserted.length);
  const rows: EligibleRows = [];
  let eligible = 0;
  for (const ref of deleted) {
    const tokens = tokenizeDiffLine(ref.text);
    // Only lines that share a token are ever looked at, which most combinations of two lines hardly do.
    common.fill(0);
    for (const [key, count] of countKeys(tokens)) {
      for (const place of index.get(key) ?? []) {
        common[place.line] = (common[place.line] as number) + Math.min(count, place.count);
      }
    }
    const row = new Map<number, number>();
    for (let line = 0; line < common.length; line++) {
      const shared = common[line] as number;
      if (shared < PAIR_MIN_COMMON_TOKENS) continue;
      const other = (lines[line] as DiffToken[]).length;
      const dice = (2 * shared) / (tokens.length + other);
      if (dice < PAIR_MIN_DICE) continue;
      if (Math.min(tokens.length, other) / Math.max(tokens.length, other) < PAIR_MIN_LENGTH_RATIO) continue;
      if (ref.text !== inserted[line]?.text) row.set(line, dice);
    }
    eligible += row.size;
    if (eligible > MAX_ELIGIBLE_PAIRS) return null;
    rows.push(row);
  }
  return eligible ? rows : null;
}

function countKeys(tokens: readonly DiffToken[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { key } of tokens) counts.set(key, (counts.get(key) ?? 0) + 1);
  return counts;
}

function indexTokens(lines: readonly DiffToken[][]): Map<string, { line: number; count: number }[]> {
  const index = new Map<string, { line: number; count: number }[]>();
  lines.forEach((tokens, line) => {
    for (const [key, count] of countKeys(tokens)) {
      const places = index.get(key);
      if (places) places.push({ line, count });
      else index.set(key, [{ line, count }]);
    }
  });
  return index;
}

/** Where several plans are equally good, a pair comes before a lone deleted line, and that before an inserted one. */
function bestPlan(deleted: readonly LineRef[], inserted: readonly LineRef[], rows: EligibleRows): PairPlanItem[] {
  const width = inserted.length + 1;
  const table = new Float64Array((deleted.length + 1) * width);
  const cell = (index: number) => table[index] as number;
  rows.forEach((row, i) => {
    const start = (i + 1) * width;
    for (let at = start + 1; at < start + width; at++) table[at] = cell(at - width);
    for (const [j, similarity] of row) {
      const at = start + j + 1;
      table[at] = Math.max(cell(at), cell(at - width - 1) + similarity);
    }
    for (let at = start + 1; at < start + width; at++) table[at] = Math.max(cell(at), cell(at - 1));
  });
  const plan: PairPlanItem[] = [];
  let i = deleted.length;
  let j = inserted.length;
  while (i > 0 || j > 0) {
    const at = i * width + j;
    const del = deleted[i - 1];
    const ins = inserted[j - 1];
    const similarity = rows[i - 1]?.get(j - 1);
    if (del && ins && similarity !== undefined && cell(at - width - 1) + similarity >= cell(at) - 1e-9) {
      plan.push({ kind: "pair", del, ins });
      i--;
      j--;
    } else if (del && (!ins || cell(at - width) >= cell(at - 1))) {
      plan.push({ kind: "del", ref: del });
      i--;
    } else if (ins) {
      plan.push({ kind: "ins", ref: ins });
      j--;
    }
  }
  return plan.reverse();
}
