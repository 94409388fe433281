/** The story line, judged before an outline is made of it. */

import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import {
  SYNOPSIS_REVIEW_DIMENSIONS,
  SYNOPSIS_REVIEW_SECTIONS,
  SYNOPSIS_REVIEW_VERDICTS,
} from "../../project/review/report-terms.ts";
import type { Prompt } from "../prompt.ts";
import { materialSection } from "./material-section.ts";
import { planReportFormat, storyShapeRule } from "./plan-review-format.ts";
import { adviceRule, scoreRule } from "./report-format.ts";
import { buildSystem, type CanonSection } from "./system-prompt.ts";

interface SynopsisReviewInput {
  persona: PersonaDocs;
  /** Cards that the story line names, where the persona has only what always stays. */
  settingCards?: string | undefined;
  synopsisText: string;
  plannedTotal: number;
  /** Who was dead before the book began. */
  deadText?: string;
}

export const SYNOPSIS_REVIEW_ROLE = [
  "你是资深网文主编，评审一部小说的故事主线。只提意见，别动手改写。",
  "故事主线是创作要求和大纲之间的脊梁：世界观和人物靠它接上大纲，大纲的卷规划和章节排布只从这里取材。",
  "",
  "评审视角：",
  "- 主线定全书的上限，大纲只能照着它铺开；毛病在动笔前挑出来，改起来最省。",
  "- 当自己是付费读者：一句话故事三秒内立不立得住（谁、想要什么、败了付什么代价）；冲突有没有一级级往上走，中点有没有真正的转折。",
  "- 对照创作要求、人物设定、世界观：世界观里没有的能力，跟人物弧光反着来的转折，跑掉的题材和基调，都是硬伤，记在对应的维度下。",
  storyShapeRule(
    "主线里",
    "主线的走势有没有偏离自己的形状，曲线是不是只升不降、没有蓄力的低谷。都记在「冲突升级链」下。",
  ),
  "- 「转折与伏笔布局」要数：转折之间有没有因果，事先有没有铺垫；结局收不收得回主要伏笔；照全书的篇幅，转折够不够分到各卷各章。",
  "- 材料里有原作档案的（同人作品），主线要守住知识边界和剧情分岔：先知要有截止点，别照搬名场面，别把原作人物写蠢。破了就是硬伤。",
  "",
  "评审纪律：",
  "- 只看给出的材料。标着「（未填写）」的小节，指出它缺着，别替作者补。",
  adviceRule("写明改哪个小节、补哪个小节"),
  scoreRule("现在就能往下写", "小改后可行", "有明显短板"),
  "",
  planReportFormat({
    sections: SYNOPSIS_REVIEW_SECTIONS,
    verdicts: SYNOPSIS_REVIEW_VERDICTS,
    dimensions: SYNOPSIS_REVIEW_DIMENSIONS,
  }),
].join("\n");

/** The story line stands in the request. */
const UNREAD_SECTIONS: ReadonlySet<CanonSection> = new Set(["synopsis"]);

export function buildSynopsisReviewPrompt(input: SynopsisReviewInput): Prompt {
  const { persona, settingCards, synopsisText, plannedTotal, deadText } = input;
  const user = [
    `请评审以下作品的故事主线（全书计划约 ${plannedTotal} 章），按约定格式输出主线评审报告。`,
    "",
    ...materialSection("相关设定", settingCards),
    ...(deadText ? [deadText, ""] : []),
    "## 被评故事主线",
    synopsisText.trim() || "（暂无故事主线）",
    "",
    "请只针对上面给出的故事主线输出评审；不要复述主线内容。",
  ];
  return {
    system: buildSystem(SYNOPSIS_REVIEW_ROLE, { ...persona, style: "" }, UNREAD_SECTIONS),
    user: user.join("\n"),
  };
}
