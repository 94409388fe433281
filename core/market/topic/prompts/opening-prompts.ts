/** Plans the first three chapters of a book that isn't begun, and asks its reader whether he would go on. */

import type { Prompt } from "../../../craft/prompt.ts";
import { FORM_RULE } from "../../../craft/prompts/outline-formats.ts";
import { beatText, type ChapterBeat } from "../../../craft/prompts/outline-prompt-sections.ts";
import { section } from "../../../craft/prompts/user-sections.ts";
import { cutToLength } from "../../../text/word-count.ts";
import type { StoryEngine } from "../../story-engine.ts";
import { authorConstraintsSection } from "./engine-lines.ts";

const OPENING_CHAPTERS = 3;
const CHAPTER_FORM = ["- 目标：<……>", "- 冲突：<……>", "- 转折：<……>", "- 章末钩子：<……>", "- 对读者的承诺：<……>"];

export const OPENING_PLAN_ROLE = [
  "你是专做开篇结构的编辑，为一本新书设计前三章的节拍。只写每章负责什么，不写正文。",
  "",
  "输出格式（严格遵守，标题和字段名逐字照用）：",
  "",
  "## 第 1 章",
  ...CHAPTER_FORM,
  "",
  "## 第 2 章",
  ...CHAPTER_FORM,
  "",
  "## 第 3 章",
  ...CHAPTER_FORM,
  "",
  "## 三章整体",
  "- 读者第 1 章为什么留下：<……>",
  "- 第 3 章兑现了什么承诺：<……>",
  "- 最大的风险：<……>",
  "",
  "设计纪律：",
  `- ${FORM_RULE}。「## 第 1 章」后面别再加字。`,
  "- 第 1 章让人看见主角要什么，或者被什么困住。",
  "- 第 2 章往上升一级，别重复第 1 章的冲突。",
  "- 第 3 章给一次小兑现。",
  "- 三章别都用来讲设定；也别拿「原来一切都是……」这种空反转当钩子。",
  "- 不写正文，不写第 3 章以后的节拍。",
].join("\n");

export interface OpeningPlanRequest {
  premiseText: string;
  engine: StoryEngine;
  constraints?: string | undefined;
  /** Those of the development pack: the outline is made from them, so another opening would be tried in vain. */
  beats?: readonly ChapterBeat[] | undefined;
}

export function buildOpeningPlanPrompt({ premiseText, engine, constraints, beats = [] }: OpeningPlanRequest): Prompt {
  const planned = beats.filter(({ chapter }) => chapter <= OPENING_CHAPTERS);
  const lines = [
    "请为这本书设计前三章节拍。",
    "",
    "## 创作要求",
    premiseText.trim(),
    "",
    "## 已选引擎",
    `- 一句话故事：${engine.logline}`,
    `- 核心机制：${engine.mechanism}`,
    `- 结构处方：${engine.structure.goldenThree}`,
    `- 第一卷第 1 个冲突源：${engine.sustainability[0] ?? ""}`,
    ...authorConstraintsSection(constraints),
    ...section(
      "开发包已定的节拍",
      planned.map((beat) => `- 第${beat.chapter}章：${beatText(beat)}`).join("\n"),
      "大纲会照这份节拍写：前三章在它上面细化，别另起一套。",
    ),
    "",
    "请严格按系统消息里的格式输出；只写前三章，不写正文。",
  ];
  return { system: OPENING_PLAN_ROLE, user: lines.join("\n") };
}

export const READER_SIM_ROLE = [
  "你就是这本书的目标读者。读完一句话故事和前三章的节拍，老实说你的反应。你是来看书的，用不着分析写法。",
  "",
  "输出格式（严格遵守，标题逐字照用）：",
  "",
  "## 会不会追",
  "<yes / maybe / no，选一个>：<一句话>",
  "",
  "## 最好奇",
  "<……>",
  "",
  "## 最困惑",
  "<……>",
  "",
  "## 最俗套",
  "<……>",
  "",
  "## 什么会让你弃书",
  "<……>",
  "",
  "要求：",
  `- ${FORM_RULE}。`,
  "- 别客气，只说自己的反应，别提修改建议。",
  "- 「会不会追」必须在 yes、maybe、no 里选一个。",
  "- 别复述节拍，别写正文。",
].join("\n");

interface ReaderSimulationRequest {
  premiseText: string;
  logline: string;
  /** The reply with the plan of the opening. */
  openingText: string;
  audience: string;
}

const PREMISE_EXCERPT_LENGTH = 300;

export function buildReaderSimulationPrompt(input: ReaderSimulationRequest): Prompt {
  const lines = [
    `你的读者画像：${input.audience.trim() || "有付费习惯、阅读耐心有限的网文读者"}`,
    "",
    "## logline",
    input.logline.trim() || cutToLength(input.premiseText.trim(), PREMISE_EXCERPT_LENGTH),
    "",
    "## 前三章节拍",
    input.openingText.trim(),
    "",
    "请只按系统消息里的五节输出你的真实反应。",
  ];
  return { system: READER_SIM_ROLE, user: lines.join("\n") };
}
