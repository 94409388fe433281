/** The opening of the book, read as the signing editor of its platform reads a submission. */

import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import {
  CONTRACT_DIMENSION_FIELDS,
  CONTRACT_DIMENSIONS,
  CONTRACT_SECTIONS,
  CONTRACT_VERDICTS,
  CONTRACT_VETO_ITEMS,
  VERDICT_FIELDS,
  VETO_FIELDS,
  VETO_HIT_LEVELS,
} from "../../project/review/report-terms.ts";
import { type PacingPlatform, parseDirectives } from "../premise-directives.ts";
import type { Prompt } from "../prompt.ts";
import { materialSection } from "./material-section.ts";
import {
  adviceRule,
  dimensionsRule,
  fieldLines,
  fillingRules,
  oneOf,
  QUOTE_RULE,
  scoreRule,
  TEN_POINT_SCORE,
} from "./report-format.ts";
import { buildSystem, type CanonSection } from "./system-prompt.ts";

/**
 * A blank chapter text is allowed and turns into a placeholder, so the request keeps its 开篇正文
 * section either way.
 */
interface ContractReviewInput {
  persona: PersonaDocs;
  /** Which chapters the opening is, such as 第1~3章. */
  rangeLabel: string;
  /** Each under its own heading; may be cut, and `truncatedNote` then says so. */
  chaptersText: string;
  /**
   * Background on where the story goes; its heading tells the model not to judge it.
   */
  outlineExcerpt?: string | undefined;
  truncatedNote?: string | undefined;
}

interface Platform {
  persona: string;
  /** How the platform signs, and what its editors look for first. */
  context: readonly string[];
}

/**
 * Ends in a semicolon because both platforms continue the same bullet with their own demands on
 * the opening chapters.
 */
const FIRST_IMPRESSION = "- 编辑看第一印象：前 500 字写天气、写背景、写日常琐事，是最常见的错；";

/**
 * Keyed by the platform type, so a platform added to that type does not compile until it has an
 * entry here.
 */
const PLATFORMS: Record<PacingPlatform, Platform> = {
  fanqie: {
    persona: "你是免费平台「番茄小说」的资深签约编辑",
    context: [
      "- 番茄的签约评估一共三次机会，满 2 万、5 万、8 万字各一次。一旦判成剧情弱、主线不清、节奏慢，就用掉一次；三次都没过，签约资格永久取消。",
      "- 你的判定要回答：原样提交，会不会白费一次机会。",
      `${FIRST_IMPRESSION}第一章必须停在钩子上；前三章（黄金三章）的冲突密度定去留。`,
    ],
  },
  qidian: {
    persona: "你是付费平台「起点小说」的资深签约编辑",
    context: [
      "- 起点签约看开篇的四样：题材对不对路，人物有没有辨识度，长线期待立没立住，文笔过不过关。没有 2 万、5 万、8 万字的关卡，编辑给的是具体的修改意见。",
      "- 你的判定要回答：原样提交，值不值得签。",
      `${FIRST_IMPRESSION}第一章要立住主角和核心钩子，前三章要给读者追下去的理由。人物的辨识度、撑得起长线的冲突，分量重过黄金三章的密度。`,
    ],
  },
};

/**
 * The keys have to match the veto items word for word: `roleFor` looks each item up by name, and a
 * missing one would print "undefined" in the prompt.
 */
const VETO_SYMPTOMS: Record<(typeof CONTRACT_VETO_ITEMS)[number], string> = {
  "AI 痕迹与原创性": "没有自己的创意，内容不完整；句式重复、模板拼接、机械复述，这类 AI 痕迹超过 30% 就不过。",
  结构失常: "写成了大纲，拿剧情梗概顶替场面；分章古怪。",
  空洞水文: "硬凑字数，内容空，信息稀。",
  格式与文本硬伤: "标点错乱，排版乱，语病成堆，逻辑断裂，大段照搬别人的情节。",
  题材与安全红线: "平台明确不收的题材，如灵异、涉政擦边、校园暴力、过度黑暗；色情、暴力，对学生的不良引导。",
};

/**
 * Headings, labels and allowed values come from the shared report terms. The keys written out
 * here, and the names given to `fillingRules`, have to follow when a label is renamed there.
 */
const REPORT_FORMAT = [
  "输出格式（严格遵守，不要输出约定之外的内容）：",
  "",
  `## ${CONTRACT_SECTIONS.verdict}`,
  fieldLines(VERDICT_FIELDS, { 判定: oneOf(CONTRACT_VERDICTS), 总评: "<三两句话，编辑第一印象>" }),
  "",
  `## ${CONTRACT_SECTIONS.veto}`,
  "### <否决项>",
  fieldLines(VETO_FIELDS, {
    命中: oneOf(VETO_HIT_LEVELS),
    依据: "<命中或疑似：症状，加引文或章节位置；无：写「未发现」>",
  }),
  "",
  `## ${CONTRACT_SECTIONS.dimension}`,
  "### <维度>",
  fieldLines(CONTRACT_DIMENSION_FIELDS, {
    评分: TEN_POINT_SCORE,
    引文: "<逐字摘自正文的一句；落不到哪一句就留空>",
    问题: "<一两句话说明问题出在哪；做得好就写亮点>",
    建议: "<具体怎么改，要可执行；无需改就写「保持」>",
  }),
  "",
  `## ${CONTRACT_SECTIONS.priority}`,
  "1. <改什么，为什么，一句话>",
  "",
  fillingRules(["判定", "命中", "评分"]),
  `- ${CONTRACT_VETO_ITEMS.length} 个否决项都要写，一个一节，小标题逐字照用上面的名字。`,
  dimensionsRule(CONTRACT_DIMENSIONS),
  QUOTE_RULE,
  "- 修改优先级最多 5 条，对签约影响最大的排最前；没有就写「无」。",
  "- 别写章节标题、代码块、表格，别复述剧情，别解释。",
].join("\n");

/**
 * The veto list has to stand before the report format, whose rules tell the model to copy the item
 * names "above" as subheadings.
 */
function roleFor(platform: PacingPlatform): string {
  const { persona, context } = PLATFORMS[platform];
  return [
    `${persona}，审新书的签约申请。现在读的是一份投稿的开篇，只给评估，别动手改写。`,
    "",
    "评估语境：",
    ...context,
    "",
    "低质否决项（命中即拒签，逐项排查）：",
    ...CONTRACT_VETO_ITEMS.map((item) => `- ${item}：${VETO_SYMPTOMS[item]}`),
    "",
    "优质内容要求（评分时对照）：",
    "- 题材角度、开场事件、人物设定有新鲜感，很快勾起好奇。",
    "- 三观正，立意化在故事里。",
    "- 文字清楚流畅，结构完整，主线清晰，节奏稳，撑得起长线。",
    "- 「金手指或情感线」看这本书靠什么推着走，别按男频女频分。力量向看金手指清不清楚、有没有反差；情感向看感情线或成长线转不转得起来；悬疑看谜面和真相链；文学、现实向看人物弧光和困境；日常向看生活的压力和关系。有一样立住就过，一样都没有才扣分。",
    "",
    "评估纪律：",
    "- 只看给出的材料。",
    adviceRule("写明动哪里"),
    "- 否决项没中就老实写「无」，别为了凑表硬套。",
    scoreRule("现在就能提交", "小改后提交", "有明显短板，改好再提交"),
    "- 6 分及以下要有引文；落不到哪一句，就在问题里写明位置。",
    "",
    REPORT_FORMAT,
  ].join("\n");
}

/**
 * Built once at load, so it has to stay below the constants that `roleFor` reads; placed above
 * them, the module would fail to load.
 */
export const CONTRACT_REVIEW_ROLE = roleFor("fanqie");

/** `directives` is the premise's text of that name. A book without a platform is read for 番茄. */
export function contractReviewRole(directives = ""): string {
  // Only 起点 gets a role of its own. 平台：番茄 and a text without any platform, such as 关系线：无CP, both
  // end at the default role.
  return parseDirectives(directives).pacing === "qidian" ? roleFor("qidian") : CONTRACT_REVIEW_ROLE;
}

/** An editor knows a submission by its premise, its story line and its text. */
const UNREAD_SECTIONS: ReadonlySet<CanonSection> = new Set(["characters", "world", "fandom"]);

/**
 * The system text carries the editor's role and what the persona has left after the cuts; the user
 * text carries the opening. For a book with genre 玄幻 and a synopsis, the system text is the role,
 * then 创作要求, then 故事主线.
 */
export function buildContractReviewPrompt(input: ContractReviewInput): Prompt {
  const { persona, rangeLabel, chaptersText, outlineExcerpt, truncatedNote = "" } = input;
  // The closing sentence quotes the heading 开篇正文 as the only source of quotations, so the two have
  // to be renamed together. The truncation note goes inside that section, ahead of the chapters.
  const user = [
    `请审读以下作品的开篇（${rangeLabel}），按约定格式输出签约评估报告。`,
    "",
    ...materialSection("本卷章节列表（仅供了解后续走向，不是评估对象）", outlineExcerpt),
    ...materialSection("开篇正文", `${truncatedNote.trim()}\n${chaptersText.trim() || "（暂无正文）"}`),
    "请只针对上面给出的开篇正文输出评估；引文必须逐字摘自「开篇正文」。",
  ];
  const role = contractReviewRole(persona.premise.directives);
  // Style is blanked in a copy, which leaves the caller's persona as it was; the other unread
  // documents are dropped by section name.
  return { system: buildSystem(role, { ...persona, style: "" }, UNREAD_SECTIONS), user: user.join("\n") };
}
