/** The ways in which a passage can be rewritten at one tap, and how long the result may get. */

import type { CustomPreset } from "./custom-presets.ts";

export interface RewriteFlavor {
  id: string;
  label: string;
  instruction: string;
  source: "builtin" | "preset";
}

export type RewriteMode = "polish" | "expand" | "condense" | "instruction";

const REWRITE_TOKEN_FACTORS: Record<RewriteMode, number> = { polish: 2, expand: 3, condense: 1.2, instruction: 2.5 };
const REWRITE_MIN_TOKENS = 1024;
const REWRITE_MAX_TOKENS = 8192;

export const BUILTIN_REWRITE_FLAVORS: readonly RewriteFlavor[] = (
  [
    ["colloquial", "更口语化", "把书面化、生硬的表达改得更口语自然，人物对白尤其要符合日常说话习惯"],
    ["tension", "加强张力", "加强戏剧张力与紧迫感：收紧节奏、突出冲突、强化悬念，但不要改变情节结果"],
    ["detail", "补充细节", "补充具体的细节描写（动作、神态、环境、感官），让画面更可感，但不要改变情节走向"],
    ["pov", "转换视角", "从在场另一人物的视角重述原文，保持事件经过不变，叙事人称与原文一致"],
    [
      "senses",
      "五感描写",
      "调动视觉之外的感官（听觉、嗅觉、触觉、味觉）补充具体可感的细节，让场景身临其境，但不要改变情节走向",
    ],
    [
      "show",
      "展示不讲述",
      "把概括转述（如「他很愤怒」「场面很混乱」）换成具体的动作、神态与细节来表现，让读者自己得出结论，信息量与情节走向不变",
    ],
    [
      "conflict",
      "加强冲突",
      "强化人物之间的矛盾与对抗：立场碰撞更直接、言行更有火药味、代价更明确，但不要改变冲突的胜负与结果",
    ],
    ["pace", "加快节奏", "加快叙事节奏：删减冗余铺垫与重复信息，多用短句和动作推进，过渡从略，保留关键信息与情节走向"],
    [
      "inner",
      "加深内心戏",
      "加深内心描写：展现人物的情绪波动、顾虑与盘算，让外在行为有内在动机支撑，但不要改变人物的决定与情节走向",
    ],
    ["de-ai", "去 AI 味", "删去套话、空泛形容词与四字词堆砌，换成具体、有画面感的表达，情节与信息量不变"],
  ] as const
).map(([id, label, instruction]) => ({ id, label, instruction, source: "builtin" }));

/** The author's preset wins over a built-in flavour of its name, and stands behind them all under any other. */
export function mergeRewriteFlavors(
  builtins: readonly RewriteFlavor[],
  presets: readonly CustomPreset[],
): RewriteFlavor[] {
  const own = new Map(presets.map(({ name, instruction }) => [name.trim(), instruction]));
  const merged = builtins.map((flavor) => ({
    ...flavor,
    instruction: own.get(flavor.label.trim()) ?? flavor.instruction,
  }));
  const labels = new Set(builtins.map(({ label }) => label.trim()));
  for (const [name, instruction] of own) {
    if (!labels.has(name)) merged.push({ id: `preset:${name}`, label: name, instruction, source: "preset" });
  }
  return merged;
}

/** Room for the rewritten passage, from the tokens of the old one. */
export function rewriteMaxTokens(mode: RewriteMode, tokens: number): number {
  const wanted = Math.ceil(Math.max(0, tokens) * REWRITE_TOKEN_FACTORS[mode]);
  return Math.min(REWRITE_MAX_TOKENS, Math.max(REWRITE_MIN_TOKENS, wanted));
}
