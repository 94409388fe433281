/** Brings a chapter that came out too long back into its word band. */
import { wordCountBand } from "../../ai/model-limits.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { buildSystem, type CanonSection } from "../../craft/prompts/system-prompt.ts";
import { CHAPTER_CONDENSE_ROLE } from "../../craft/prompts/writing-roles.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { planLine } from "../../project/outline/outline-excerpt.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { fillBeatWords, splitChapterSummary } from "../../project/outline/scene-beats.ts";

export interface CondenseInput {
  persona: PersonaDocs;
  chapter: OutlineChapter;
  fullText: string;
  targetWords: number;
  tolerancePercent: number;
  /** The clues whose sentences must stay. */
  foreshadowKeepText: string;
}

/** Nothing new is to be written, so what the book says of its world isn't needed. */
const EXCLUDED: ReadonlySet<CanonSection> = new Set(["fandom", "world"]);

export function buildCondensePrompt(input: CondenseInput): Prompt {
  const { persona, chapter, fullText, targetWords, tolerancePercent, foreshadowKeepText } = input;
  const { lower, upper } = wordCountBand(targetWords, tolerancePercent);
  const { beats } = splitChapterSummary(chapter.summary);
  const words = fillBeatWords(beats, targetWords);
  const lines = [
    `第${chapter.index}章《${chapter.title}》写超了，请压到 ${lower}~${upper} 字，绝不能超过 ${upper} 字。`,
    "",
    "## 保留清单（这些内容不得删除或弱化）",
    `- 本章全部情节推进，尤其是梗概所列事件：${planLine(chapter) || "（无梗概，请自行识别主要事件）"}`,
  ];
  if (foreshadowKeepText.trim()) {
    lines.push("- 涉及下面这些伏笔的句子，后面要兑现，必须留着：", foreshadowKeepText.trim());
  }
  lines.push("- 关键对白：寒暄和重复可以去，推动剧情、透露信息的那几句要留住。");
  if (beats.length > 0) {
    lines.push(
      "",
      "## 场景节拍与字数预算（各节拍的目标与结果必须保留；对照预算，超预算最多的节拍优先压缩）",
      ...beats.map(({ text }, at) => `${at + 1}. ${text}（预算约${words[at]}字）`),
    );
  }
  lines.push(
    "",
    "## 压缩手段",
    "- 删多余的写景和内心独白，合并重复的情绪，去掉不影响看懂的过渡。",
    "- 对白留信息、去口水；打斗和动作留关键的几下。",
    "",
    "## 正文",
    fullText,
  );
  return { system: buildSystem(CHAPTER_CONDENSE_ROLE, persona, EXCLUDED), user: lines.join("\n") };
}
