/** Lines up two story engines, or two versions of a creative brief, field by field. */

import { PREMISE_SECTION_KEYS, parsePremise } from "../../project/bible/premise.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import type { StoryEngine } from "../story-engine.ts";

/**
 * The values are ready to show: blanks are collapsed and a missing one is "—".
 */
interface AbRow {
  label: string;
  a: string;
  b: string;
  same: boolean;
}

export interface AbComparison {
  aLabel: string;
  bLabel: string;
  /** Without the fields that neither side has. */
  rows: AbRow[];
  /** Numbers of equal rows and of the others. */
  same: number;
  /**
   * Also counts the rows that only one side has, so same and diff add up to the number of rows.
   */
  diff: number;
}

/**
 * The order here is the order of the rows. Lists are joined into one text before they are
 * compared, so the same entries in another order count as a difference.
 */
const ENGINE_DIMENSIONS: readonly (readonly [label: string, value: (engine: StoryEngine) => string])[] = [
  ["暂定名", ({ title }) => title],
  ["一句话故事", ({ logline }) => logline],
  ["题材壳", ({ genre }) => genre],
  ["读者承诺", ({ promise }) => promise],
  ["核心机制", ({ mechanism }) => mechanism],
  ["机制形态", ({ mechanismForm }) => mechanismForm],
  ["机制代价", ({ mechanismCost }) => mechanismCost],
  ["机制边界", ({ mechanismLimit }) => mechanismLimit],
  ["冲突用法", ({ mechanismUses }) => mechanismUses.join("；")],
  ["主角内核", ({ protagonist }) => protagonist],
  ["对手", ({ antagonist }) => antagonist],
  ["对手升级", ({ escalation }) => escalation.join(" → ")],
  ["差异化", ({ differentiation }) => differentiation],
  ["主题", ({ theme }) => theme],
  ["世界规则", ({ worldRules }) => worldRules.join("；")],
  ["故事形状", ({ structure }) => structure.shape],
  ["卷级相位", ({ structure }) => structure.volumePhases],
  ["黄金三章", ({ structure }) => structure.goldenThree],
  ["承诺-兑现阶梯", ({ structure }) => structure.promiseLadder],
  ["第一卷高潮", ({ structure }) => structure.firstVolumeClimax],
  ["可持续性", ({ sustainability }) => sustainability.join("；")],
  ["最大风险", ({ risk }) => risk],
];

export function compareEnginesAb(a: StoryEngine, b: StoryEngine): AbComparison {
  const nameOf = ({ index, title }: StoryEngine) => `候选 ${index} · ${title}`;
  const fields = ENGINE_DIMENSIONS.map(([label, value]) => [label, value(a), value(b)] as const);
  return compareFields(nameOf(a), nameOf(b), fields);
}

/**
 * Each label has its own default, so a caller may name one side and leave the other.
 */
export function comparePremisesAb(a: string, b: string, { a: aLabel = "A 版", b: bLabel = "B 版" } = {}): AbComparison {
  const [one, other] = [parsePremise(a), parsePremise(b)];
  const fields = [...PREMISE_SECTION_KEYS].map(([label, field]) => [label, one[field], other[field]] as const);
  // As text even a count of 0 isn't empty, so this row stays where an empty field would be
  // dropped.
  const counts = ["计划章数", String(one.chapterCount), String(other.chapterCount)] as const;
  return compareFields(aLabel, bLabel, [...fields, counts]);
}

function compareFields(
  aLabel: string,
  bLabel: string,
  fields: readonly (readonly [label: string, a: string, b: string])[],
): AbComparison {
  // Equality is settled on the collapsed texts, before the dash goes in. "" against "复仇" gives "—"
  // and "复仇" with same false; a field that is empty on both sides yields no row, so it isn't
  // counted as equal.
  const rows = fields.flatMap(([label, ...values]): AbRow[] => {
    const [a, b] = [collapseBlanks(values[0]), collapseBlanks(values[1])];
    return a || b ? [{ label, a: a || "—", b: b || "—", same: a === b }] : [];
  });
  const same = rows.filter((row) => row.same).length;
  return { aLabel, bLabel, rows, same, diff: rows.length - same };
}
