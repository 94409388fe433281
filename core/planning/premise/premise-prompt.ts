/** Asks for a whole creative brief: from the author's idea in a line, or from the story engine that he chose. */

import { sellingPointHeading } from "../../craft/genre/genre-terms.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { PREMISE_ROLE } from "../../craft/prompts/bible-roles.ts";
import { buildSystem, type CanonSection } from "../../craft/prompts/system-prompt.ts";
import { matchEmotionProfile } from "../../craft/rules/genre-registers.ts";
import { antagonistWithoutLevels, type StoryEngine } from "../../market/story-engine.ts";
import { authorConstraintsSection } from "../../market/topic/prompts/engine-lines.ts";
import { hasFandomArchive } from "../../project/bible/fandom-archive.ts";
import { isPremiseFieldFilled, PREMISE_SECTION_KEYS, type Premise, parsePremise } from "../../project/bible/premise.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { cutToLength } from "../../text/word-count.ts";

export interface PremisePromptInput {
  title: string;
  genre?: string;
  engine?: StoryEngine;
  /** What the author adds to the engine. */
  constraints?: string;
  /** The source-work archive. */
  fandom?: string;
  inspiration?: string;
  /** What the author has written of it himself. */
  written?: Premise;
  /** What the chapters that are there say, under a heading of its own. */
  writtenStory?: string;
  /** What was learnt from other books. */
  reportInsights?: readonly { title: string; text: string }[];
}

export const PREMISE_INSIGHTS_MAX = 3;
const INSIGHT_MAX_CHARS = 1500;

/** There is no book yet that these could tell of. */
const NOT_THERE_YET: ReadonlySet<CanonSection> = new Set(["characters", "world", "synopsis"]);

const FANDOM_ANCHOR =
  "这是一部同人作品，创作要求要锚在系统消息里的「原作档案」上：主角、题材、核心冲突都不能跟原作人物、原作设定打架；跟原作不一样的地方，照档案里的「改编说明」来。穿越、重生来的主角，原作剧情只知道到他来的那一刻为止。别让他在故事世界里查原著、翻自己从前写的东西，当成金手指或剧情来源，除非改编说明或作者灵感写明了可以。主线别把原作小改一遍重演：从主角插手的那一刻起就分岔；重写原作的场面，视角、结局、意义至少换一样。原作人物守着自己的目标和判断，别为了抬主角把他们写蠢，也别让他们无缘无故向着主角。";

export function buildPremisePrompt(input: PremisePromptInput): Prompt {
  const { title, engine, fandom = "" } = input;
  const genre = (input.genre?.trim() || engine?.genre.trim()) ?? "";
  const persona = { premise: parsePremise(""), characters: "", world: "", style: "", fandom, genreHint: genre };
  const lines = ["请把下面的灵感打磨成一份完整的创作要求。", "", `书名：${title}`];
  if (genre && !engine) lines.push(`题材：${genre}`);
  lines.push(...(engine ? engineSections(input, engine, genre) : ideaSections(input)), ...outputHeadings(genre));
  return { system: buildSystem(PREMISE_ROLE, persona, NOT_THERE_YET), user: lines.join("\n") };
}

function anchorLines(fandom = ""): string[] {
  return hasFandomArchive(fandom) ? ["", FANDOM_ANCHOR] : [];
}

function outputHeadings(genre: string): string[] {
  const headings = [...PREMISE_SECTION_KEYS].flatMap(([title, field]) => {
    if (field === "directives") return [];
    return `## ${field === "hook" ? sellingPointHeading(genre) : title}`;
  });
  return ["# 创作要求", ...headings, "## 计划章数"];
}

function ideaSections(input: PremisePromptInput): string[] {
  const { inspiration, fandom, writtenStory, reportInsights = [] } = input;
  const nothing = writtenStory
    ? "（未提供——照下面已经写成的正文提炼）"
    : "（未提供——请结合书名，选当下网文市场讨喜、容易出成绩的方向自行发挥）";
  const lines = [`作者灵感：${inspiration?.trim() || nothing}`, ...anchorLines(fandom)];
  lines.push(...ownSections(input));
  if (writtenStory) lines.push("", writtenStory);
  const insights = reportInsights.slice(0, PREMISE_INSIGHTS_MAX).filter(({ text }) => text.trim() !== "");
  if (insights.length > 0) lines.push("", "## 参考拆书灵感（只借结构与卖点，不抄设定/书名/角色）");
  for (const { title, text } of insights) {
    lines.push(`### 《${title}》`, cutToLength(text.trim(), INSIGHT_MAX_CHARS), "");
  }
  const order = "请严格按以下结构输出，小节标题逐字照用、顺序一致，不要输出结构之外的任何内容：";
  return [...lines, ...(lines.at(-1) === "" ? [] : [""]), order];
}

/** The summary is the idea itself, and the model writes no directives. */
function ownSections({ written, inspiration }: PremisePromptInput): string[] {
  const lines = [...PREMISE_SECTION_KEYS].flatMap(([title, field]) => {
    const value = written?.[field] ?? "";
    const isTold = field === "directives" || field === "genre" || (field === "summary" && inspiration?.trim());
    return isTold || !isPremiseFieldFilled(value) ? [] : `- ${title}：${collapseBlanks(value)}`;
  });
  if (lines.length === 0) return [];
  return ["", "## 作者已经写好的栏目（意思照留，字句可以打磨；跟上面的灵感冲突的，以灵感为准）", ...lines];
}

function engineSections({ constraints, fandom }: PremisePromptInput, engine: StoryEngine, genre: string): string[] {
  const { structure } = engine;
  const prescription = [
    ["形状", structure.shape],
    ["卷级相位", structure.volumePhases],
    ["黄金三章", structure.goldenThree],
    ["承诺-兑现阶梯", structure.promiseLadder],
    ["第一卷高潮/卷末钩子", structure.firstVolumeClimax],
  ].flatMap(([label, value = ""]) => (value.trim() ? `${label}：${value.trim()}` : []));
  const fields: [label: string, value: string | readonly string[]][] = [
    ["候选暂定名", engine.title],
    ["一句话故事", engine.logline],
    ["题材壳与读者承诺", engine.promise],
    ["金手指/核心机制", engine.mechanism],
    ["机制形态", engine.mechanismForm.trim() || "未填"],
    ["机制代价", engine.mechanismCost],
    ["机制边界", engine.mechanismLimit],
    ["三种冲突用法", engine.mechanismUses],
    ["主角内核", engine.protagonist],
    ["对手与升级", antagonistWithoutLevels(engine)],
    ["对手升级", engine.escalation],
    ["差异化变量", engine.differentiation],
    ["主题与情绪", engine.theme],
    ["世界规则", engine.worldRules],
    ["结构处方", prescription],
    ["可持续性", engine.sustainability],
    ["最大风险", engine.risk],
  ];
  const lines = ["", "## 已选故事引擎（唯一设计依据）"];
  for (const [label, value] of fields) {
    const text = collapseBlanks(typeof value === "string" ? value : value.join("；"));
    if (text) lines.push(`- ${label}：${text}`);
  }
  lines.push(...authorConstraintsSection(constraints));
  const livesOnFeelings = matchEmotionProfile(genre) !== undefined;
  return [
    ...lines,
    ...anchorLines(fandom),
    "",
    "## 展开纪律",
    ...expansionRules(livesOnFeelings),
    ...constraintRule(constraints),
    "",
    "## 输出结构",
  ];
}

/** How the engine's fields become those of the brief. */
function expansionRules(livesOnFeelings: boolean): string[] {
  const resistance = livesOnFeelings ? "两个人之间、处境里的阻力" : "对手和他怎么一级级升上来";
  const hook = livesOnFeelings
    ? "写情感钩子，至少带上两种冲突用法；别加系统、异能、重生这类金手指"
    : "写机制能做什么、什么形态、边界在哪，至少带上两种冲突用法；引擎没写的代价别编";
  return [
    "- 一句话简介：用引擎的一句话故事，主角、目标、阻碍、代价、时机一样不丢。",
    "- 主角：写成一行「姓名，身份；欲望：…；需求：…；创伤：…；谎言：…」。",
    `- 核心冲突：${resistance}，加上世界规则的压力、失败的代价、差异化变量。`,
    `- ${sellingPointName(livesOnFeelings)}：${hook}。`,
    "- 主题取自引擎的主题之问，基调取自它许给读者的情绪。",
    "- 故事形状：只写形状的名字。",
    "- 黄金三章、卷级相位、承诺阶梯都不写进来，开发包和大纲里另有。",
    "- 计划章数：一个整数，看题材和可持续性定，长篇多在 60~200 章；别写区间。",
    "- 参考书的书名、角色名、专有名词一概不用。",
    "- 引擎的内核不许改。",
    "- 严格照模板写：一栏一行，不加小节。",
  ];
}

/** Later requests see the brief alone. */
function constraintRule(constraints = ""): string[] {
  const rule =
    "- 作者补充约束后面的世界观、人物、大纲都看不到：每一条都写进对得上的栏目，不许有的东西也写明，比如「没有系统」。";
  return constraints.trim() ? [rule] : [];
}

function sellingPointName(livesOnFeelings: boolean): string {
  return livesOnFeelings ? "卖点（情感钩子）" : "卖点";
}
