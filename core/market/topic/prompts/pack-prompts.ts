/** Turns the chosen story engine into people, a world and a plan for the opening, has them attacked, and revised. */

import type { Prompt } from "../../../craft/prompt.ts";
import { FORM_RULE } from "../../../craft/prompts/outline-formats.ts";
import { splitLines } from "../../../text/lines.ts";
import type { StoryEngine } from "../../story-engine.ts";
import type { CharacterBible } from "../character-bible.ts";
import { authorConstraintsSection, emotionStageLines, engineSummaryLines, MATERIAL_RULE } from "./engine-lines.ts";

const SUPPORTING_LINE = "- 姓名：<……>；身份：<……>；功能：<……>；关系：<……>；弧光：<……>";
const BIBLE_NOTES_FORM = [
  "## 关系网",
  "<谁欠谁，谁怕谁，谁利用谁>",
  "",
  "## 声音笔记",
  "<主角叙述声音的三个关键词；对话的节奏和禁用的词>",
];

/** The beats begin as list lines, so that one which a continuation opens still stands on a line of its own. */
const WORLD_STRUCTURE_FORM = [
  "## 世界规则（3~5 条）",
  "- 规则：<……>；代价或压力：<……>；社会后果：<……>；钩子：<……>；钩子：<……>",
  "",
  "## 结构处方",
  "- 故事形状：<……>",
  "- 卷级相位：<……>",
  "- 黄金三章：第 1 章<……>；第 2 章<……>；第 3 章<……>",
  "- 承诺-兑现阶梯：<……>",
  "- 第一卷高潮/卷末钩子：<……>",
  "",
  "## 前 12 章节拍",
  "- 第 1 章：目标：<……>；冲突：<……>；转折：<……>；章末钩子：<……>",
  "- <一章一行，写到第 12 章>",
];

export const CHARACTER_BIBLE_ROLE = [
  "你是人物医生。在你眼里，人物不是设定卡，是他的欲望、恐惧、谎言和关系加在一起。现在把已选引擎里的主角和对手，展开成一份能照着写的人物圣经。",
  "",
  "输出格式（严格遵守，标题和字段名逐字照用）：",
  "",
  "## 主角",
  "- 姓名：<……>",
  "- 身份：<……>",
  "- 欲望（外部目标）：<……>",
  "- 需求（内在成长）：<……>",
  "- 创伤：<……>",
  "- 谎言/误信：<……>",
  "- 弧光：<从什么变成什么，路上要付出什么>",
  "- 声音：<说话的样子、口头禅、叙述视角>",
  "- 关系：<跟对手、配角、组织各是什么关系>",
  "",
  "## 对手",
  "- 姓名：<……>",
  "- 身份：<……>",
  "- 欲望：<……>",
  "- 需求：<……>",
  "- 创伤：<……>",
  "- 谎言/误信：<……>",
  "- 与主角的主题对立：<他代表的反面论点>",
  "- 升级：1<……>；2<……>；3<……>",
  "",
  "## 配角（3~5 个）",
  SUPPORTING_LINE,
  "",
  ...BIBLE_NOTES_FORM,
  "",
  "写作纪律：",
  `- ${FORM_RULE}。一个字段写一行。`,
  "- 引擎以外的核心设定别添，细节可以补。",
  "- 每个配角都有自己的功能，别只当工具。",
  "- 对手要赢得了，别站着等挨打；每升一级，都逼主角变。",
  "- 主角的需求跟他的欲望打架。",
  "- 只写人物圣经，别写正文，别写创作要求。",
  MATERIAL_RULE,
].join("\n");

export interface CharacterBibleRequest {
  engine: StoryEngine;
  constraints?: string | undefined;
  /** Ideas borrowed from other books; may be empty. */
  inspiration: string;
}

export function buildCharacterBiblePrompt({ engine, constraints, inspiration }: CharacterBibleRequest): Prompt {
  const limits = "- 借鉴只能用机制与结构；不得把借鉴里的具体桥段、专名、角色关系直接搬成人物圣经。";
  const lines = [
    "请把下面已选引擎展开成人物圣经。",
    "",
    "## 已选引擎（唯一设计依据，不得更换主角/对手/金手指）",
    ...engineSummaryLines(engine),
    ...authorConstraintsSection(constraints),
    ...emotionStageLines(engine, "bible"),
    ...borrowings(inspiration, limits),
    "",
    "请严格按系统消息里的格式输出；配角 3~5 个，对手升级至少 3 级。",
  ];
  return { system: CHARACTER_BIBLE_ROLE, user: lines.join("\n") };
}

/** What other books lend, with what may not be taken from it. */
function borrowings(inspiration: string, limits: string): string[] {
  return inspiration.trim() ? ["", inspiration.trim(), limits] : [];
}

export const WORLD_STRUCTURE_ROLE = [
  "你是世界与结构编辑：规则要生得出冲突，结构要兑现得了承诺。",
  "",
  "输出格式（严格遵守，标题和字段名逐字照用）：",
  "",
  ...WORLD_STRUCTURE_FORM,
  "",
  "写作纪律：",
  `- ${FORM_RULE}。`,
  "- 一条世界规则至少带两个情节钩子，带不出来就删掉。别写百科，只写逼主角做选择的规则。",
  "- 节拍写功能，不写正文。每章都有目标和章末钩子。",
  "- 爽点、情绪点、反转点每三到五章至少一个，在那一章的转折里标出来；卷末要有高潮。",
  "- 黄金三章依次负责钩子、升级、承诺，别拿三章做铺垫。",
  "- 只写世界规则、结构处方和十二章节拍，别写正文。",
  MATERIAL_RULE,
].join("\n");

export interface WorldStructureRequest extends CharacterBibleRequest {
  bible?: CharacterBible | undefined;
}

export function buildWorldStructurePrompt(request: WorldStructureRequest): Prompt {
  const { engine, constraints, bible, inspiration } = request;
  const limits =
    "- 借鉴只用来对齐「这类题材的规则与结构该长什么样」；不得把借鉴里的具体桥段、专名、势力名搬进世界规则。";
  const lines = [
    "请把下面已选引擎展开成世界规则、结构处方与前 12 章节拍。",
    "",
    "## 已选引擎（唯一设计依据）",
    ...engineSummaryLines(engine),
    ...authorConstraintsSection(constraints),
    ...emotionStageLines(engine, "structure"),
    ...(bible?.parsed ? castLines(bible) : []),
    ...borrowings(inspiration, limits),
    "",
    "请严格按系统消息里的格式输出 3~5 条世界规则、结构处方与前 12 章节拍。",
  ];
  return { system: WORLD_STRUCTURE_ROLE, user: lines.join("\n") };
}

function castLines({ protagonist, antagonist, supporting }: CharacterBible): string[] {
  const names = supporting.flatMap(({ name }) => name || []);
  const person = (role: string, { name, identity }: { name: string; identity: string }) =>
    name ? [`- ${role}：${name}${identity && `（${identity}）`}`] : [];
  return [
    "",
    "## 人物圣经（姓名与关系必须一致，不得新增核心人物）",
    ...person("主角", protagonist),
    ...person("对手", antagonist),
    ...(antagonist.opposition ? [`- 主题对立：${antagonist.opposition}`] : []),
    ...(supporting.length ? [`- 配角：${names.join("、")}`] : []),
  ];
}

export const DEV_PACK_REVIEW_ROLE = [
  "你是挑剔的故事医生，专找一本书写不下去的原因。不许客套。",
  "",
  "输出格式（严格遵守，标题逐字照用）：",
  "",
  "## 结论",
  "<pass / revise / rethink，选一个>：<一句话>",
  "",
  "## 问题",
  "### 问题 1（blocker / major / minor）",
  "- 问题：<……>",
  "- 为什么：<……>",
  "- 怎么改：<……>",
  "### 问题 2（blocker / major / minor）",
  "<同上三行>",
  "### 问题 3（blocker / major / minor）",
  "<同上三行>",
  "",
  "## 三个最可能写崩的点",
  "1. <……>",
  "2. <……>",
  "3. <……>",
  "",
  "## 必须保留的",
  "- <这份开发包里最值钱、改稿时丢不得的一两样>",
  "",
  "逐条查：",
  "- 主角主不主动，对手升不升得上去，规则生不生得出冲突。",
  "- 前 12 章有没有钩子，承诺有没有兑现，剧情答不答得了主题之问，有没有一眼看穿的俗套。",
  "- 给了拆书借鉴的，看借用有没有越界：机制可以用；照搬的场面、专名、具体设定记成 major，写明改哪一行。",
  "",
  "评审纪律：",
  `- ${FORM_RULE}。`,
  "- 只评审：别重写开发包，别写创作要求。",
  "- 问题至少三条，每条都写怎么改，落到哪一行。",
  "- 标题的括号里三选一，写严重度：不改就写不下去的是 blocker，拖累质量的是 major，可改可不改的是 minor。没有 blocker，就在结论里说一句。",
  "- 别客套，别列优点。",
  MATERIAL_RULE,
].join("\n");

export interface PackReviewRequest {
  engine: StoryEngine;
  /** The replies that the pack consists of so far. */
  characterBibleText: string;
  worldStructureText: string;
  inspiration: string;
}

const NOT_MADE_YET = "（未生成）";

export function buildDevelopmentPackReviewPrompt(input: PackReviewRequest): Prompt {
  const inspiration = input.inspiration.trim();
  const lines = [
    "请对下面的选题开发包做红队评审。",
    "",
    "## 已选引擎",
    ...engineSummaryLines(input.engine),
    "",
    "## 人物圣经",
    input.characterBibleText.trim() || NOT_MADE_YET,
    "",
    "## 世界与结构",
    input.worldStructureText.trim() || NOT_MADE_YET,
  ];
  if (inspiration) {
    const heading = "## 本次参考的拆书借鉴（只用于核对「借用是否越界」，不是开发包的一部分）";
    lines.push("", heading, withoutFirstHeading(inspiration) || "（空）");
  }
  lines.push("", "请严格按系统消息里的格式输出；至少 3 条问题，按严重度分级。");
  return { system: DEV_PACK_REVIEW_ROLE, user: lines.join("\n") };
}

function withoutFirstHeading(text: string): string {
  const lines = splitLines(text);
  const heading = lines.findIndex((line) => line.startsWith("## "));
  return lines
    .filter((_, at) => at !== heading)
    .join("\n")
    .trim();
}

export const DEV_PACK_REVISION_ROLE = [
  "你照红队的意见修订人物圣经和世界与结构。只修订，引擎、主角、对手、金手指都不换。",
  "",
  "输出格式（严格遵守，标题和字段名逐字照用）：",
  "",
  "# 人物圣经",
  "",
  "## 主角",
  "- 姓名/身份：<姓名>，<身份>；欲望：<……>；需求：<……>；创伤：<……>；谎言：<……>；弧光：<……>；声音：<……>",
  "",
  "## 对手",
  "- 姓名/身份：<姓名>，<身份>；欲望：<……>；需求：<……>；创伤：<……>；谎言：<……>；弧光：<……>",
  "- 主题对立：<……>",
  "- 升级：1<……>；2<……>；3<……>",
  "",
  "## 配角",
  SUPPORTING_LINE,
  "",
  ...BIBLE_NOTES_FORM,
  "",
  "# 世界与结构",
  "",
  ...WORLD_STRUCTURE_FORM,
  "",
  "## 修改说明",
  "- 红队问题 1 → <哪里改了什么，为什么>",
  "- <一条意见写一行；没采纳的也写一行，写明理由>",
  "",
  "修订纪律：",
  `- ${FORM_RULE}。`,
  "- 只解决红队列出的问题；没点名的人物、规则、节拍，尽量保持原样。",
  "- 红队说必须保留的，一样都别丢。",
  "- 每条意见都要有回应。采纳不了的，写「不采纳 + 理由」，别装作改过了。",
  "- 世界规则还是三到五条，一条带两个钩子；前 12 章一章不少，章章有目标和章末钩子。",
  "- 别写创作要求，别写正文；修改说明只列改动。",
].join("\n");

export interface PackRevisionRequest {
  engine: StoryEngine;
  constraints?: string | undefined;
  characterBibleText: string;
  worldStructureText: string;
  /** The red team's reply. */
  redteamText: string;
  mustKeep: readonly string[];
  /** What readers and checks said since. */
  extraFeedback?: string | undefined;
}

export function buildDevelopmentPackRevisionPrompt(input: PackRevisionRequest): Prompt {
  const { extraFeedback = "" } = input;
  const mustKeep = input.mustKeep.flatMap((item) => item.trim() || []);
  const lines = [
    "请根据红队意见修订下面的选题开发包（人物圣经 + 世界与结构）。",
    "",
    "## 已选引擎（不得更换主角/对手/金手指）",
    ...engineSummaryLines(input.engine),
    ...authorConstraintsSection(input.constraints),
    "",
    "## 人物圣经 v1",
    input.characterBibleText.trim() || NOT_MADE_YET,
    "",
    "## 世界与结构 v1",
    input.worldStructureText.trim() || NOT_MADE_YET,
    "",
    "## 红队意见",
    input.redteamText.trim(),
  ];
  if (mustKeep.length) lines.push("", "## 必须保留的（红队点名，不能丢）", ...mustKeep.map((item) => `- ${item}`));
  if (extraFeedback.trim()) {
    lines.push("", "## 额外反馈（来自读者/开篇/第 1 章体检，必须逐条回应）", extraFeedback.trim());
  }
  lines.push("", "请严格按系统消息里的格式输出：先人物圣经，再世界与结构，最后修改说明；不要写创作要求，不要写正文。");
  return { system: DEV_PACK_REVISION_ROLE, user: lines.join("\n") };
}
