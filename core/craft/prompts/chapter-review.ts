/** The review of one chapter: whether it keeps its readers, and in the full review also whether it fits the book. */

import { hasFandomArchive, parseFandomArchive } from "../../project/bible/fandom-archive.ts";
import { listRosterNames } from "../../project/bible/fandom-roster.ts";
import { findMentionedNames } from "../../project/bible/person-names.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { planLine } from "../../project/outline/outline-excerpt.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import type { ReviewMode } from "../../project/review/review-cadence.ts";
import { REVIEW_FIELD_LABELS, REVIEW_KIND_LABELS } from "../../project/review/review-document.ts";
import { CONSISTENCY_DIMENSIONS, FANDOM_DIMENSIONS, PACING_DIMENSIONS } from "../../project/review/review-issues.ts";
import { parseDirectives } from "../premise-directives.ts";
import type { Prompt } from "../prompt.ts";
import { bookReadingNorms } from "../reading-norms.ts";
import { materialSection } from "./material-section.ts";
import { adviceRule, fieldLines, fillingRules, oneOf, QUOTE_RULE } from "./report-format.ts";
import { ALL_CANON_SECTIONS, buildSystem } from "./system-prompt.ts";

/**
 * What a review may draw on. The fields from timelineText down reach the prompt only in a full
 * review; a pacing review ignores them even when they are given.
 */
export interface ChapterReviewInput {
  kind: ReviewMode;
  persona: PersonaDocs;
  chapter: Pick<OutlineChapter, "index" | "title" | "summary" | "purpose">;
  /** May be cut to the budget; `truncatedNote` then says so. */
  chapterText: string;
  /**
   * Shown in front of the text in both kinds. In a full review it also bars remarks on the
   * chapter's end and on its link to the previous chapter.
   */
  truncatedNote?: string | undefined;
  /** The chapter list around this chapter. */
  outlineExcerpt?: string | undefined;
  recapText?: string | undefined;
  timelineText?: string | undefined;
  stateText?: string | undefined;
  foreshadowText?: string | undefined;
  /** What local rules found in the chapter. */
  localIssues?: string | undefined;
  /** Recent chapters in full. */
  deepRecentText?: string | undefined;
  previousTailText?: string | undefined;
  /** The source-work archive, which may be shorter here than in the persona. */
  fandomText?: string | undefined;
  /** Cards of the people and places that the chapter names, when the persona has only what always stays. */
  settingCards?: string | undefined;
}

const { pacing: PACING, consistency: CONSISTENCY } = REVIEW_KIND_LABELS;
/**
 * The addendum and the heading of the archive excerpt both take the name from here, so that they
 * speak of the same dimension.
 */
const [FANDOM_DIMENSION = ""] = FANDOM_DIMENSIONS;

/** The form of every remark. One dimension by another name, and the reader refuses the whole reply. */
function reviewOutputFormat(kind: ReviewMode): string {
  // In a full review the dimension must fit the type, so each type gets its own list. The fan
  // fiction dimension is in neither; the addendum announces it when there is an archive.
  const dimensions =
    kind === "full"
      ? [
          "- 维度只能取（必须与类型对应）：",
          `- 类型为「${CONSISTENCY}」时：${CONSISTENCY_DIMENSIONS.join("、")}`,
          `- 类型为「${PACING}」时：${PACING_DIMENSIONS.join("、")}`,
        ]
      : [`- 维度只能取：${PACING_DIMENSIONS.join("、")}`];
  // A pacing review has just one type: it stands filled in within the sample and is left out of
  // the fields that fillingRules covers.
  return [
    "输出格式（严格遵守，每条意见都是这个样子）：",
    "",
    "### 小标题",
    fieldLines(REVIEW_FIELD_LABELS, {
      类型: kind === "full" ? oneOf([PACING, CONSISTENCY]) : PACING,
      维度: "<从维度表里选一个>",
      严重度: "<高 / 中 / 低>",
      引文: "",
      问题: "<一两句话说明问题出在哪>",
      建议: "<具体怎么改，要可执行>",
    }),
    "",
    fillingRules(kind === "full" ? ["类型", "维度", "严重度"] : ["维度", "严重度"]),
    "- 小标题 8~20 字，概括这个问题。",
    ...dimensions,
    "- 读者会弃书、跟设定硬冲突、人物塌了，严重度写高；值得改、不影响追读，写中；字词和局部打磨，写低。",
    QUOTE_RULE,
    "- 严重度高的先找引文；落不到具体句子，引文留空，在问题里写明位置，例如倒数第三段。",
    "- 同一个现象只报一次，记在最贴切的维度下。",
    "- 整章挑不出问题，只输出「无问题」，别的都不写。",
    "- 反例：「对白可以更生动」，哪一章都能这么说。",
    "- 正例：「伙计问了三遍账本，掌柜三遍都照实答；第二遍让他反问伙计手上的伤，账本留到章末再露」，读过这一章才写得出来。",
    "- 别写章标题、编号、代码块、表格，别复述剧情，别解释。",
  ].join("\n");
}

/** What a reader asks of a chapter, each under the dimension that the remark belongs to. */
const READING_RULES: readonly string[] = [
  "- 当自己是读者：开头有没有钩子，读到最后想不想翻下一章。",
  "- 「爽点与期待感」：兑现有没有比期待的更大、更意外，刚好填平就是平；有没有余波，比如旁人的反应、局面的变化、新麻烦；名场面是不是一笔带过，没有画面；压制是不是拖得太久，低谷过后有没有很快冒出反弹的芽。",
  "- 「人物动机」：配角和对手有没有自己想要的，还是只为主角服务；路人按不按自己的道理办事；关键选择是不是从他信的东西里长出来。忽然反着选，前面得有一件够重的事把他逼到这一步，否则人物就塌了。",
  "- 「章末悬念」：有没有停在临界点，问题成形，答案在即，只差最后一步；读者能不能猜到七成，太远没兴趣，太近没拉力。感情戏停在余波里、没有临界点的章自然收束，都不算毛病。",
  "- 「节奏与信息密度」：章内开的小问题有没有很快答掉；换场是不是靠「第二天」「与此同时」「另一边」重新起头，没有一根线牵过去；赶路、赴约、进门、等待这些没戏的过程，是不是一步步走完，没从起手切到结果。",
  "- 「对白」：是不是句句有问必答，话都说得完整；不想答、被逼急的人，有没有躲闪、被打断；没说完的话，露没露出关系和地位。",
  "- 「展示与讲述」：设定、规则、背景是不是成段倒出来，像说明书；是不是读者还没好奇，解释就来了。",
];

/** Asked of every remark, whatever it is about. */
const REMARK_RULES: readonly string[] = [
  adviceRule("写明动作和位置：删哪一句，哪两段合并，哪里换成什么，哪里补什么"),
  "- 每条写完自己核一遍：换成别的书的一章还说得通，就是空话，重写。",
];

/**
 * Shares READING_RULES with the full review, so a change there alters both. The 「…」： at the start
 * of a rule must name a pacing dimension, or remarks would come back under a name that isn't
 * accepted.
 */
export const PACING_REVIEW_ROLE = [
  "你是资深网文主编，审读一章正文。只提意见，别动手改写。",
  "评审要求：",
  ...READING_RULES,
  "- 只按给出的材料判断，材料里没有的剧情别猜。",
  ...REMARK_RULES,
  "- 宁少勿编：没毛病的维度跳过，一章最多 8 条。",
  "",
  reviewOutputFormat("pacing"),
].join("\n");

/**
 * Two sets of questions, one for each type, then rules common to both. The limit holds for each
 * type: up to 6 and 6, thus 12 remarks at most, against 8 in a pacing review.
 */
export const FULL_REVIEW_ROLE = [
  "你是资深网文主编，兼做设定校对。一遍读完这一章，既核对它跟已定的设定打不打架，也判断它留不留得住读者。只提意见，别动手改写。",
  "",
  `审校要求（类型：${CONSISTENCY}）：`,
  "- 对照人物设定、世界观、故事主线、故事时间线、人物当前状态、伏笔台账、上一章结尾，找出冲突；同人作品还要对照原作档案，「改编说明」里声明过的偏离不算。",
  "- 本章内部的硬伤也要报：时间倒流，状态突变，称呼或身份前后不一，叙述跟事实打架。",
  "- 「章间衔接」只看跟上一章的接口：在场的人、地点、故事时间、没做完的动作、没落定的情绪，对不对得上；上一章说过的，这一章有没有再说一遍。上一章的章末钩子要马上接住，先兑现，再从变化里长出新钩子；换地图、换人物、插一段日常把它冲淡了，就报。",
  "",
  `评审要求（类型：${PACING}）：`,
  ...READING_RULES,
  "- 对照伏笔台账：该长线吊着的核心谜团，有没有在这一章提前揭开。",
  "",
  "共同要求：",
  "- 只按给出的材料判断：材料没提到的不算冲突，别拿常识和真实历法去补。",
  ...REMARK_RULES,
  "- 宁少勿编，两类意见各最多 6 条。",
  "",
  reviewOutputFormat("full"),
].join("\n");

/**
 * Follows the full role when the book has a filled archive. It adds a dimension to the consistency
 * type, since the format above it lists the ordinary ones only.
 */
export const FANDOM_CHAPTER_REVIEW_ADDENDUM = [
  "同人专项审校（本书为同人作品，以下要求与上文同等生效）：",
  `- 「${CONSISTENCY}」多一个维度「${FANDOM_DIMENSION}」，下面几条都记在它名下。对照原作档案：原作人物的性格、关系、身份、能力有没有走样，原作的关键设定和「原作红线」有没有被破；「改编说明」声明过的偏离不算。`,
  "- 知识边界：主角知道了穿越（重生）那一刻之后的原作剧情；有人靠手机、网络、书籍读到原著，或翻出主角来之前的作品和痕迹。「改编说明」写明原著存在、可以查阅的除外。",
  "- 原作人物被写蠢、写坏，无缘无故向着主角，或成了道具；该他们做的关键决定，被主角抢走。",
  "- 原作剧情重讲一遍，名场面照搬，主角插了手，经过和结果都没变。",
  "- 台词认不认得出人：一句原作人物的台词，换到别人嘴里照样成立，就是口吻没有辨识度。",
  "- 名单里带「说话」「说话方式」「口癖」「绝不」的主要人物，逐个核对本章的言行：口吻走没走样，有没有犯「绝不」。只查「本章登场原作人物」里的人。",
  "- 原作人物忽然反着自己信的东西选，前面没有一件够重的事。",
].join("\n");

/**
 * Collects the request from the chapter's place in the book, the material and the text, with the
 * text near the end and the instruction on quotes right after it. The kind of review decides three
 * things: the role, the extra material and which canon sections the system message gets.
 */
export function buildChapterReviewPrompt(input: ChapterReviewInput): Prompt {
  const { kind, chapter, fandomText = "" } = input;
  // Style is blanked on a copy, for both kinds, and the caller's persona stays as it was.
  const persona = { ...input.persona, style: "" };
  // The plan without its beats; a chapter planned only by its aim yields that aim instead.
  const summary = planLine(chapter);
  const body = input.chapterText.trim();
  const note = input.truncatedNote?.trim() ?? "";
  const full = kind === "full";
  // Empty in a pacing review, and also when the archive is still an unfilled form. The addendum
  // and the excerpt both depend on it.
  const archive = full && hasFandomArchive(fandomText) ? fandomText : "";

  const lines = [
    full
      ? "请审校并审读下面这一章：核对它是否违背已定设定，同时评估它是否留得住读者，按约定格式输出两类意见条目。"
      : "请审读下面这一章，按约定格式输出体检意见。",
    "",
    "## 本章定位",
    `- 第${chapter.index}章 ${chapter.title}`,
    `- 大纲梗概：${summary || "（无）"}`,
  ];
  if (chapter.index <= 3) lines.push("- 本章属于全书前三章，请额外用「黄金三章」维度审视开篇的留人能力");
  if (full && note) {
    lines.push("- 本次正文被截断：不要评「章末悬念」与「章间衔接」两个维度（未读到的部分无法判断，空评等于噪声）");
  }
  // The directives are read afresh from the premise, so platform, romance and tone shape the norms
  // for this book. They stand before the text so that it is read with them in mind.
  lines.push(
    ...bookReadingNorms(persona.premise.genre, "chapter", parseDirectives(persona.premise.directives)),
    "",
    ...materialSection("本卷章节列表", input.outlineExcerpt),
    ...materialSection("前情提要", input.recapText),
  );
  // Headings of earlier prose forbid quoting from it, because a quote has to be found word for
  // word in the chapter under review.
  if (full) {
    lines.push(
      ...materialSection("故事时间锚点与最近事件", input.timelineText),
      ...materialSection("人物当前状态", input.stateText),
      ...materialSection("仍未回收的伏笔", input.foreshadowText),
      ...materialSection(
        "本地规则已发现的问题（供参考；已列出的不要重复报告，你只需补它看不见的语义冲突）",
        input.localIssues,
      ),
      ...materialSection("前文原文（深审读档，供逐段对照设定与衔接；不要从这一节取引文）", input.deepRecentText),
      ...materialSection("上一章结尾（仅供衔接对照，不要从这一节取引文）", input.previousTailText),
      ...materialSection("本章相关设定", input.settingCards),
      ...archiveExcerpt(archive, `${summary}\n${body}`, input.settingCards === undefined),
    );
  }
  // The placeholder keeps the section in place for an empty chapter, as the closing line refers to
  // it by name.
  lines.push(
    ...materialSection("本章正文", `${note}\n${body || "（本章暂无正文）"}`),
    `请只针对第${chapter.index}章输出意见条目；引文必须逐字摘自上面的「本章正文」。`,
  );

  // With ALL_CANON_SECTIONS a pacing review's system message holds the role and the premise but
  // not the story bible. A full review passes undefined there, as it needs the settings to check
  // against.
  const role = full ? FULL_REVIEW_ROLE : PACING_REVIEW_ROLE;
  return {
    system: buildSystem(
      archive ? `${role}\n${FANDOM_CHAPTER_REVIEW_ADDENDUM}` : role,
      persona,
      full ? undefined : ALL_CANON_SECTIONS,
    ),
    user: lines.join("\n"),
  };
}

/** What the chapter is held against, in front of its text: the red lines, the roster, and who of it appears. */
function archiveExcerpt(archive: string, chapterText: string, isWholeInSystem: boolean): string[] {
  // The roster's names are looked for in the plan as well as in the prose, so someone who is only
  // planned for the chapter is listed too. A part of a name can be enough: 青禾 finds 沈青禾.
  const { redline, roster } = parseFandomArchive(archive);
  const present = findMentionedNames(listRosterNames(roster), chapterText).map((name) => `- ${name}`);
  const parts = [
    ...materialSection("原作红线", redline, "###"),
    ...materialSection("原作人物名单", roster, "###"),
    ...materialSection("本章登场原作人物", present.join("\n"), "###"),
  ];
  // Separate setting cards mean that the persona was cut down to what always stays, so the heading
  // then no longer calls the archive in the system message complete.
  const heading = `## 原作档案摘录（同人准绳，供「${FANDOM_DIMENSION}」维度对账；${isWholeInSystem ? "完整" : ""}原作档案已在系统消息）`;
  // No heading without content: an archive that yields none of the three parts adds nothing to the
  // request.
  return parts.length > 0 ? [heading, "", ...parts] : [];
}
