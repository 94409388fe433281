/** Has the creative brief that came of a story engine attacked, and then revised by what was found. */

import type { Prompt } from "../../../craft/prompt.ts";
import { FORM_RULE } from "../../../craft/prompts/outline-formats.ts";
import type { StoryEngine } from "../../story-engine.ts";
import { authorConstraintsSection, emotionStageLines, MATERIAL_RULE } from "./engine-lines.ts";

export const PREMISE_REDTEAM_ROLE = [
  "你是最挑剔的读者，也是最难伺候的编辑，来审这份创作要求值不值得追。十项各打 0 到 2 分，每项写理由。只挑毛病，别夸。",
  "",
  "十项看什么：",
  "- 一句话故事：主角、目标、阻碍、代价、时机都在不在。",
  "- 主角主动：剧情由他的选择推动，选了就要付出什么。",
  "- 对手/阻力升级：至少三级压力，每一级都逼他变。",
  "- 核心机制：能做什么，属于使用代价、处境代价、无代价设定型里的哪一种，边界在哪，至少三种冲突用法。",
  "- 世界规则：三到五条，每条都生得出情节。",
  "- 差异化：改得动选择、关系或代价；换层皮不算。",
  "- 承诺一致：开头许的，就是全书卖的；黄金三章和承诺阶梯接得上。",
  "- 可持续性：至少三个卷级冲突源，撑得过 100 章。",
  "- 具体度：有具体的东西、数字和动作，少用「最强」「震撼」这种空话。",
  "- 原创性：只借机制；没有参考书的书名、人名和场面。",
  "",
  "输出格式（严格遵守，标题逐字照用）：",
  "",
  "## 结论",
  "<pass / revise / rethink，选一个>：<一句话理由>",
  "",
  "## 评分",
  "- 一句话故事：<0、1 或 2> —— <理由>",
  "- 主角主动：<同上>",
  "- 对手/阻力升级：<同上>",
  "- 核心机制：<同上>",
  "- 世界规则：<同上>",
  "- 差异化：<同上>",
  "- 承诺一致：<同上>",
  "- 可持续性：<同上>",
  "- 具体度：<同上>",
  "- 原创性：<同上>",
  "",
  "## 硬伤",
  "<哪几项是 0 分，为什么致命；没有就写「无」>",
  "",
  "## 问题与改法",
  "1. 问题：<……>；为什么：<……>；怎么改：<……>",
  "",
  "## 与参考书的重合",
  "- 重合点：<……>",
  "- 判断：<clean / borrowed-mechanism / too-close，选一个>",
  "",
  "评审纪律：",
  `- ${FORM_RULE}。`,
  "- 「主角主动」「对手/阻力升级」「核心机制」「差异化」「原创性」有一项 0 分，结论就是 revise；总分不到 14，也是 revise。",
  "- 机制用一次不用付一次，不扣分，无代价设定型站得住；没说清张力从哪来，才扣。",
  "- 问题至少三条，一条写一行。改法落到句子：改哪句，添哪句，删哪句。",
  "- 只审给出的创作要求和参考摘要，别添引擎以外的核心设定。",
  "- 别复述创作要求，别写正文。",
  MATERIAL_RULE,
].join("\n");

export interface PremiseRedTeamRequest {
  premiseText: string;
  engine: StoryEngine;
  /** A line on each reference book. */
  sourceBriefs: readonly string[];
  /** What the people, the world and the structure look like so far. */
  devPackText?: string | undefined;
}

export function buildPremiseRedTeamPrompt(input: PremiseRedTeamRequest): Prompt {
  const { premiseText, engine, devPackText = "" } = input;
  const briefs = input.sourceBriefs.flatMap((brief) => brief.trim() || []);
  const lines = [
    "请对下面的创作要求做红队评审。",
    "",
    "## 创作要求（待评审）",
    premiseText.trim(),
    "",
    "## 已选引擎（核对信息有没有丢，不要重写引擎）",
    `- 暂定名：${engine.title}`,
    `- 一句话故事：${engine.logline}`,
    `- 核心机制：${engine.mechanism}`,
    `- 主角内核：${engine.protagonist}`,
    `- 对手与升级：${engine.antagonist}`,
    `- 机制形态：${engine.mechanismForm || "未填"}`,
    `- 机制代价/边界：${engine.mechanismCost} / ${engine.mechanismLimit}`,
    `- 差异化：${engine.differentiation}`,
    `- 可持续性：${engine.sustainability.join("；")}`,
    ...emotionStageLines(engine, "redteam"),
  ];
  if (devPackText.trim()) {
    const order = "请核对创作要求有没有丢掉开发包里的关键信息；不要重写开发包，也不要添它以外的设定。";
    lines.push("", "## 开发包（人物/世界/结构）", devPackText.trim(), "", order);
  }
  if (briefs.length) {
    lines.push("", "## 参考书（只做重合检查，不要据此改剧情）", ...briefs.map((brief) => `- ${brief}`));
  } else {
    lines.push("", "## 参考书", "（无参考摘要；原创性按创作要求本身判断。）");
  }
  lines.push("", "请严格按系统消息里的格式评审，格式之外不要写总结。");
  return { system: PREMISE_REDTEAM_ROLE, user: lines.join("\n") };
}

export const PREMISE_REVISION_ROLE = [
  "你是创作要求的修订编辑，照红队的意见改稿。只修订，引擎一个字都别换。",
  "",
  "输出格式（严格遵守）：",
  "",
  "# 创作要求",
  "<完整的创作要求：十个小节加「## 计划章数」，标题照原稿逐字抄，次序不变>",
  "",
  "## 修改说明",
  "- 红队问题 1 → <改了哪里，为什么>",
  "- <一条意见写一行；没采纳的也写一行，写明理由>",
  "",
  "修订纪律：",
  `- ${FORM_RULE}。`,
  "- 别添引擎以外的核心设定，别换主角、对手和金手指。",
  "- 红队的每一条都要有回应，换个说法不算改。",
  "- 十个小节的格式不变：一节写一行，几层意思用「；」隔开。",
  "- 创作要求写到「计划章数」为止；世界规则、结构处方、章节节拍留在开发包里，别搬进来。",
  "- 采纳不了的，写「不采纳 + 理由」，别装作改过了。",
  "- 修改说明只列改动。",
].join("\n");

export interface PremiseRevisionRequest {
  premiseText: string;
  /** The red team's reply. */
  redteamText: string;
  engine: StoryEngine;
  constraints?: string | undefined;
  devPackText?: string | undefined;
  /** What readers and checks said since. */
  extraFeedback?: string | undefined;
}

export function buildPremiseRevisionPrompt(input: PremiseRevisionRequest): Prompt {
  const { premiseText, redteamText, engine, constraints, devPackText = "", extraFeedback = "" } = input;
  const lines = [
    "请根据红队意见修订下面的创作要求。",
    "",
    "## 创作要求 v1",
    premiseText.trim(),
    "",
    "## 红队意见",
    redteamText.trim(),
  ];
  if (extraFeedback.trim()) {
    lines.push("", "## 额外反馈（来自读者模拟/开篇验证/第 1 章体检，必须逐条回应）", extraFeedback.trim());
  }
  lines.push(
    "",
    "## 已选引擎（不得更换）",
    `- 一句话故事：${engine.logline}`,
    `- 核心机制：${engine.mechanism}`,
    `- 主角内核：${engine.protagonist}`,
    `- 对手与升级：${engine.antagonist}`,
    `- 差异化：${engine.differentiation}`,
    ...authorConstraintsSection(constraints),
    ...emotionStageLines(engine, "revision"),
  );
  if (devPackText.trim()) lines.push("", "## 开发包（人物/世界/结构，修订时不得更换）", devPackText.trim());
  lines.push(
    "",
    "请输出修订后的完整创作要求和修改说明。创作要求只写到「计划章数」，不要带上开发包、世界规则、结构处方或章节节拍，也不要添引擎以外的新设定。",
  );
  return { system: PREMISE_REVISION_ROLE, user: lines.join("\n") };
}
