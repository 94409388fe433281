/** What the comparison page works out of a review: the blocks to step through, and where a line's risky words stand. */
import type { DiffReview, RiskReport, RiskTerm } from "../../../src/shell/diff/review-types.ts";
import type { DiffRow } from "../../text/diff/diff-types.ts";

/** A longer change is stepped through in parts. */
const BLOCK_SPLIT_MAX = 40;

/** For each row the number of its change block, from 0; unchanged rows and added empty lines belong to none. */
export function changeBlocks(rows: readonly DiffRow[]): (number | undefined)[] {
  let block = -1;
  let size = BLOCK_SPLIT_MAX;
  return rows.map((row) => {
    if (row.kind === "context" || (row.kind === "add" && !row.text)) {
      size = BLOCK_SPLIT_MAX;
      return undefined;
    }
    if (size === BLOCK_SPLIT_MAX) {
      block++;
      size = 0;
    }
    size++;
    return block;
  });
}

interface PlacedRisk {
  start: number;
  end: number;
  term: RiskTerm;
}

/** Every place in a line where one of its terms stands; where several begin, the longest counts. */
export function placeRisks(line: string, terms: readonly RiskTerm[]): PlacedRisk[] {
  const longestFirst = [...terms].sort((a, b) => b.text.length - a.text.length);
  const places: PlacedRisk[] = [];
  for (let start = 0; start < line.length; ) {
    const term = longestFirst.find(({ text }) => text && line.startsWith(text, start));
    const end = start + (term?.text.length ?? 1);
    if (term) places.push({ start, end, term });
    start = end;
  }
  return places;
}

const RISK_LABELS: Readonly<Record<RiskTerm["kind"], string>> = {
  "new-name": "新增人名",
  "removed-name": "消失的人名",
  "new-number": "新数字",
  "name-variant": "疑似人名漂移",
};

export function describeRisk({ kind, expected }: RiskTerm): string {
  return expected ? `${RISK_LABELS[kind]}：${expected}` : RISK_LABELS[kind];
}

export function describeRisks({ summary }: RiskReport): string {
  const { addedNames, removedNames, newNumbers, variants } = summary;
  const parts = [
    ["新增人名", addedNames.slice(0, 5)],
    ["消失人名", removedNames.slice(0, 5)],
    ["新数字", newNumbers.slice(0, 5)],
    ["疑似漂移", variants.slice(0, 3).map(({ found, expected }) => `${found}→${expected}`)],
  ] as const;
  const named = parts.filter(([, items]) => items.length).map(([label, items]) => `${label}：${items.join("、")}`);
  return named.length ? `${named.join("；")}。点击或按 F8 逐处核对` : "本版改动了人名或数字";
}

export function isUnchanged({ stats }: Pick<DiffReview, "stats">): boolean {
  return stats.addedLines + stats.deletedLines + stats.changedLines === 0;
}
