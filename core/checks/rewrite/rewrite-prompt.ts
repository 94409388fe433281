/** The request that has one passage rewritten, with what stands right before and behind it. */
import type { Prompt } from "../../craft/prompt.ts";
import { materialSection } from "../../craft/prompts/material-section.ts";
import { ALL_CANON_SECTIONS, buildSystem } from "../../craft/prompts/system-prompt.ts";
import { CONDENSE_ROLE, EXPAND_ROLE, POLISH_ROLE, REWRITE_ROLE } from "../../craft/prompts/writing-roles.ts";
import type { RewriteMode } from "../../craft/rewrite/rewrite-flavors.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { headByTokens, tailByTokens } from "../../text/token-budget.ts";

export interface RewritePromptInput extends PersonaDocs {
  selectedText: string;
  mode: RewriteMode;
  /** For "instruction". */
  instruction?: string | undefined;
  surrounding?: { before: string; after: string } | undefined;
  /** Setting cards that the passage names, where the persona has only what always stays. */
  settingCards?: string | undefined;
}

const REWRITE_SURROUNDING_TOKENS = 600;

/** The end of what stands before the passage and the beginning of what stands behind it, for the seams. */
export function surroundingOf(before: string, after: string): { before: string; after: string } {
  return {
    before: tailByTokens(before, REWRITE_SURROUNDING_TOKENS).trim(),
    after: headByTokens(after, REWRITE_SURROUNDING_TOKENS).trim(),
  };
}

/** `keep` is told with every request, so that the plot stays what it was. */
const MODES: Readonly<Record<RewriteMode, { role: string; verb: string; keep: string }>> = {
  polish: { role: POLISH_ROLE, verb: "润色", keep: "保持原意和情节不变" },
  expand: { role: EXPAND_ROLE, verb: "扩写", keep: "保持情节走向不变，丰富细节描写" },
  condense: { role: CONDENSE_ROLE, verb: "缩写", keep: "删繁就简但保留全部关键信息" },
  instruction: { role: REWRITE_ROLE, verb: "改写", keep: "" },
};

export function buildRewritePrompt(input: RewritePromptInput): Prompt {
  const { selectedText, mode, instruction = "", surrounding, settingCards, ...persona } = input;
  const { role, verb, keep } = MODES[mode];
  const order = instruction.trim();
  if (mode === "instruction" && !order) throw new Error("自定义改写指令不能为空。");
  // The wording alone is at stake: what the passage is about stands in it.
  const isWording = mode === "polish" || mode === "condense";
  const system = isWording
    ? buildSystem(role, { ...persona, style: "" }, ALL_CANON_SECTIONS)
    : buildSystem(role, persona);

  const before = surrounding?.before.trim() ?? "";
  const after = surrounding?.after.trim() ?? "";
  const cards = materialSection("相关设定", settingCards);
  if (!before && !after) {
    const lead = keep ? `请${verb}以下小说片段，${keep}：` : `请按以下要求改写小说片段：${order}\n片段原文：`;
    return { system, user: [...cards, lead, selectedText].join("\n") };
  }
  const task = keep ? `请${verb}下面「待改写片段」，${keep}。` : `请按以下要求改写下面「待改写片段」：${order}`;
  const section = (title: string, text: string) => (text ? [`## ${title}`, "", text, ""] : []);
  const lines = [
    task,
    "",
    ...cards,
    ...section("前文（仅供衔接参考，不要改写）", before),
    ...section("待改写片段", selectedText),
    ...section("后文（仅供衔接参考，不要改写）", after),
    "只输出「待改写片段」的改写结果本身：不要复述或改写前文与后文，不要输出任何说明；结果要与前文结尾、后文开头自然衔接。",
  ];
  return { system, user: lines.join("\n") };
}
