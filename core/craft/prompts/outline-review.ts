/** The outline, judged before chapters are written: it sets how good the book can become. */

import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { OVERDUE_AFTER_CHAPTERS } from "../../project/ledgers/foreshadow-ledger.ts";
import { withoutHeadingIds } from "../../project/outline/chapter-id.ts";
import {
  OUTLINE_REVIEW_DIMENSIONS,
  OUTLINE_REVIEW_SECTIONS,
  OUTLINE_REVIEW_VERDICTS,
  VOLUME_NOTE_FIELDS,
} from "../../project/review/report-terms.ts";
import type { Prompt } from "../prompt.ts";
import { bookReadingNorms } from "../reading-norms.ts";
import { planReportFormat, storyShapeRule } from "./plan-review-format.ts";
import { adviceRule, fieldLines, scoreRule } from "./report-format.ts";
import { buildSystem, type CanonSection } from "./system-prompt.ts";

/**
 * `outlineText` may be empty, and the request then says that there is no outline yet. The ledger
 * and `deadText` are optional and leave no trace when they are missing.
 */
interface OutlineReviewInput {
  persona: PersonaDocs;
  /** What is reviewed, such as the whole outline or the volume plan alone. */
  scopeLabel: string;
  plannedTotal: number;
  outlineText: string;
  foreshadowText?: string | undefined;
  /** Who must not come back. */
  deadText?: string;
}

/** The reading norms of other genres take back the two thresholds in 「」 by these very words. */
export const OUTLINE_REVIEW_ROLE = [
  "你是资深网文主编，评审一部小说的大纲。只提意见，别动手改写。",
  "",
  "评审视角：",
  "- 大纲定全书的上限：主线立不立得住，读者留不留得下，结构撑不撑得起计划的篇幅，都要在动笔前看清。",
  "- 当自己是付费读者：第一卷多久进入核心冲突；每卷末尾有没有钩子，把人带进下一卷。",
  "- 对照故事主线、人物设定、创作要求：主线的关键转折和伏笔，大纲都要落实。走偏了，记在「主线贯穿度」下。",
  "- 「爽点密度」要数，别凭感觉。有章节梗概的，一轮完整的期待、压制、反转、打脸算一个兑现点，逐卷数：不到「每 3 章一个兑现点」的卷、没有卷高潮的卷，点名，并写明补在这一卷的哪里。只有卷规划的，看每卷走向有没有兑现得了的阶段高潮。",
  "- 「情节多样性与新鲜感」按八类情节数：对抗、揭秘、关系、资源、探索、成长、日常、规则。有章节梗概的，看覆盖了几类，有没有同一类连着 4 章以上，有没有守住「单卷某类不超过 40%」，相邻两卷的主类型是不是重样，逐处写出章号。只有卷规划的，找换张地图再打一遍的卷，让它在舞台、对手层级、赌注里至少换两样。",
  storyShapeRule(
    "故事主线和各卷走向",
    "各卷的排布有没有偏离自己的形状（自称斩妖除魔，排出来却一路下跌，就是偏离），曲线是不是只升不降、没有蓄力的低谷。都记在「卷间节奏与高潮分布」下。",
  ),
  `- 「伏笔与反转布局」：给了伏笔台账就逐条对账，找出沉睡 ${OVERDUE_AFTER_CHAPTERS} 章以上的、到全书完还没安排回收的、只埋不收的、挤在一卷里回收的，还有事先没埋伏笔的反转。没给台账，只看大纲。`,
  "",
  "评审纪律：",
  "- 只看给出的材料。",
  adviceRule("写明动哪一卷"),
  scoreRule("现在就能动笔", "小改后可行", "有明显短板"),
  "- 逐卷意见只写要改的卷，落到卷内的哪几章，别笼统说这一卷节奏如何。",
  "",
  planReportFormat({
    sections: OUTLINE_REVIEW_SECTIONS,
    verdicts: OUTLINE_REVIEW_VERDICTS,
    dimensions: OUTLINE_REVIEW_DIMENSIONS,
    ownSections: [
      `## ${OUTLINE_REVIEW_SECTIONS.volume}`,
      "### <卷标题>",
      fieldLines(VOLUME_NOTE_FIELDS, {
        问题: "<这卷的结构问题出在哪>",
        建议: "<具体怎么调：拆并卷、调换卷序、补强卷末钩子、增减容量等>",
      }),
      "",
    ],
    ownRules: ["- 卷标题从大纲里逐字抄。没有要改的卷，逐卷意见下面只写一行：（各卷均无结构性问题）"],
  }),
].join("\n");

/**
 * Handed to buildSystem along with the persona; the planning requests pass no such set. The
 * CanonSection type makes a misspelt name fail to compile.
 */
const UNREAD_SECTIONS: ReadonlySet<CanonSection> = new Set(["fandom", "world"]);

/**
 * Puts the outline first, then the genre's reading norms, the ledger and the dead, and ends with
 * the limit on what to judge. The role goes through buildSystem with the style emptied, since a
 * plan has no prose to hold against a sample.
 */
export function buildOutlineReviewPrompt(input: OutlineReviewInput): Prompt {
  const { persona, scopeLabel, plannedTotal, outlineText, foreshadowText = "", deadText } = input;
  const lines = [
    `请评审以下作品的${scopeLabel}（全书计划约 ${plannedTotal} 章），按约定格式输出大纲评审报告。`,
    "",
    "## 被评大纲",
    // In a long book the ids alone would cost thousands of tokens.
    withoutHeadingIds(outlineText).trim() || "（暂无大纲）",
    ...bookReadingNorms(persona.premise.genre, "outline"),
  ];
  // The role has two ways to judge foreshadowing: entry by entry against a ledger, or from the
  // outline alone when none is given. The heading must therefore stay away for a blank ledger, or
  // the model would be sent to check an empty list. It also quotes the name of the dimension that
  // the role uses.
  if (foreshadowText.trim()) {
    lines.push("", "## 伏笔台账（对账清单，供「伏笔与反转布局」维度逐条核对）", foreshadowText.trim());
  }
  // Added as it comes, with no heading from here, so the text has to explain itself.
  if (deadText) lines.push("", deadText);
  // Pushed after the optional sections so that it stays the last line whichever of them are
  // present.
  lines.push("", "请只针对上面给出的大纲输出评审；不要复述大纲内容。");
  return {
    system: buildSystem(OUTLINE_REVIEW_ROLE, { ...persona, style: "" }, UNREAD_SECTIONS),
    user: lines.join("\n"),
  };
}
