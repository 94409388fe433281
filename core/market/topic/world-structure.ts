/** The rules of a new book's world, the shape of its story, and what its first twelve chapters have to do. */

import type { ChapterBeat } from "../../craft/prompts/outline-prompt-sections.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem } from "../../text/list-marks.ts";
import type { StructurePrescription } from "../story-engine.ts";
import { FIRST_BEATS, parseBeatLines } from "./beat-lines.ts";
import {
  findLabelValue,
  type InlineLabels,
  inlineLabelPairs,
  joinedFields,
  type LabelledValue,
  labelledListLines,
  linesWithoutBold,
  nestedReplySection,
  replySection,
  splitSemicolons,
  stripReplyFence,
} from "./reply-reading.ts";

interface WorldRule {
  rule: string;
  /** What it costs, or where its pressure comes from. */
  cost: string;
  consequence: string;
  /** Conflicts that it is good for. */
  hooks: string[];
}

export interface WorldStructure {
  worldRules: WorldRule[];
  structure: StructurePrescription;
  /** By chapter. */
  first12Beats: ChapterBeat[];
  /** Some of the twelve are missing. */
  truncated: boolean;
  /** The reply, from which the same record can be read again. */
  raw: string;
  /** The essentials were found. */
  parsed: boolean;
}

export function parseWorldStructure(reply: string): WorldStructure {
  const raw = stripReplyFence(reply);
  const lines = linesWithoutBold(raw);
  const worldRules = splitLines(replySection(lines, "世界规则")).flatMap(parseWorldRule);
  const structure = parseStructureFields(replySection(lines, "结构处方"));
  const first12Beats = parseBeatLines(nestedReplySection(lines, "前 12 章节拍"));
  const parsed = worldRules.length > 0 && structure.shape !== "" && first12Beats.length > 0;
  return { worldRules, structure, first12Beats, truncated: first12Beats.length < FIRST_BEATS, raw, parsed };
}

function parseWorldRule(line: string): WorldRule[] {
  const content = listItem(line);
  if (!content) return [];
  const fields = inlineLabelPairs(content, RULE_LABELS);
  const { rule = "", cost = "", consequence = "" } = Object.fromEntries(joinedFields(fields));
  const hooks = fields.flatMap(({ field, value }) => (field === "hooks" ? splitSemicolons(value) : []));
  return rule || cost || hooks.length > 0 ? [{ rule, cost, consequence, hooks }] : [];
}

const RULE_LABELS: InlineLabels<keyof WorldRule> = [
  ["rule", /^规则|世界规则/],
  ["cost", /代价|压力|张力/],
  ["consequence", /后果/],
  ["hooks", /钩子/],
];

const STRUCTURE_LABELS = ["故事形状", "卷级相位", "卷相位", "黄金三章", "承诺", "第一卷高潮", "卷末钩子"];

/** A value may go on over the following lines, list lines included: 黄金三章 often has one for each chapter. */
function parseStructureFields(section: string): StructurePrescription {
  const fields: LabelledValue[] = [];
  for (const line of splitLines(section)) {
    const [pair] = labelledListLines([line]);
    const open = fields.at(-1);
    if (pair && STRUCTURE_LABELS.some((label) => pair.label.includes(label))) fields.push(pair);
    else if (open && line.trim()) open.value += (open.value && "\n") + line.trim();
  }
  return {
    shape: findLabelValue(fields, /形状/),
    volumePhases: findLabelValue(fields, /卷级相位|卷相位/),
    goldenThree: findLabelValue(fields, /黄金三章/),
    promiseLadder: findLabelValue(fields, /承诺/),
    firstVolumeClimax: findLabelValue(fields, /第一卷高潮|卷末钩子/),
  };
}

const STRUCTURE_NAMES = [
  ["shape", "故事形状"],
  ["volumePhases", "卷级相位"],
  ["goldenThree", "黄金三章"],
  ["promiseLadder", "承诺-兑现阶梯"],
  ["firstVolumeClimax", "第一卷高潮/卷末钩子"],
] as const;

export function validateWorldStructure({ worldRules, structure, first12Beats, parsed }: WorldStructure): string[] {
  const warnings: string[] = [];
  if (!parsed) warnings.push("世界/结构包解析不完整：已保留原文，可手动补全或重试。");
  const count = worldRules.length;
  if (count < 3) warnings.push(`世界规则只有 ${count} 条，至少 3 条。`);
  if (count > 5) warnings.push(`世界规则有 ${count} 条，建议收敛到 3~5 条。`);
  for (const { rule, cost, consequence, hooks } of worldRules) {
    const name = `世界规则「${rule || "未命名"}」`;
    if (!cost) warnings.push(`${name}缺少代价或压力来源。`);
    if (!consequence) warnings.push(`${name}缺少社会后果。`);
    if (hooks.length < 2) warnings.push(`${name}只有 ${hooks.length} 个钩子，至少 2 个。`);
  }
  const missing = STRUCTURE_NAMES.flatMap(([field, label]) => (structure[field].trim() ? [] : label));
  if (missing.length) warnings.push(`结构处方缺少 ${missing.join("、")}。`);
  if (first12Beats.length < FIRST_BEATS) {
    warnings.push(`前 12 章节拍只解析到 ${first12Beats.length} 章（可能被截断）。`);
  }
  for (const { chapter, goal, hook } of first12Beats) {
    if (!goal || !hook) warnings.push(`第 ${chapter} 章缺少目标或章末钩子。`);
  }
  return [...new Set(warnings)];
}
