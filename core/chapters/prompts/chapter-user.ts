/**
 * The request for a chapter's prose, section by section. It shortens nothing: what comes in was fitted to the budget. A
 * section without content leaves no trace.
 */
import { wordCountBand } from "../../ai/model-limits.ts";
import { chapterProfileOf } from "../../craft/genre/genre-matching.ts";
import { payoffPeakName } from "../../craft/genre/genre-terms.ts";
import { type PacingPlatform, parseDirectives } from "../../craft/premise-directives.ts";
import { fandomWritingBoundaries } from "../../craft/prompts/fandom-boundaries.ts";
import { inspirationSection, section } from "../../craft/prompts/user-sections.ts";
import { chapterEndRule, chapterOpeningRule } from "../../craft/rules/platform-rules.ts";
import type { Premise } from "../../project/bible/premise.ts";
import { chapterPlanText } from "../../project/outline/outline-excerpt.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { type Beat, fillBeatWords, splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { volumePlanLines } from "./chapter-plan.ts";
import type { ChapterMode } from "./chapter-system.ts";
import { retiredSection } from "./retired-characters.ts";
import { renderChapterTaskCard } from "./task-card.ts";

export const NO_SUMMARY = "（暂无梗概，请依据前文自然推进）";
export const CHARACTER_CARDS_HEADING = "本章登场人物设定（仅本章提及人物的卡，未提及人物的设定以记忆为准，不要杜撰）";

/** Texts that may be "". */
export interface ChapterMaterial {
  outlineExcerpt: string;
  volumeNoteText: string;
  foreshadowPlannedText: string;
  timelineText: string;
  stateText: string;
  knowledgeText: string;
  canonTriggeredText: string;
  worldTriggeredText: string;
  fandomTriggeredText: string;
  fandomEventsTriggeredText: string;
  fandomRosterText: string;
  volumeSummaryText: string;
  recapText: string;
  foreshadowOpenText: string;
  expectationText: string;
  recentText: string;
  previousTail: string;
  retiredText: string;
  fandomRedlineText: string;
  fandomDeviationText: string;
}

interface ChapterUserInput extends ChapterMaterial {
  premise: Premise;
  chapter: OutlineChapter;
  mode: ChapterMode;
  /** End of the text written so far, for its continuation. */
  continuationTail: string;
  /** For a whole chapter only. */
  inspiration: string;
  targetWords: number;
  /** 0 means no band. */
  wordCountTolerancePercent: number;
}

export function buildChapterUser(input: ChapterUserInput): string {
  const sections = input.mode === "continue" ? continuationSections(input) : writingSections(input);
  return [...commonSections(input), ...sections].join("\n");
}

/** What both modes begin with, from the plan to the text before. */
function commonSections(input: ChapterUserInput): string[] {
  const { chapter, premise, targetWords } = input;
  return [
    ...volumePlanLines(input),
    "",
    `## 本章梗概（第${chapter.index}章 ${chapter.title}）`,
    chapterPlanText(chapter) || NO_SUMMARY,
    ...renderSceneBeatsSection(chapter.summary, targetWords, premise.genre),
    ...section("本章伏笔安排（计划埋设/铺垫/回收，请自然落实到正文，不要生硬点名）", input.foreshadowPlannedText),
    ...section("故事时间锚点（保持时间线一致，不要在本章写出矛盾的时间/季节/年龄）", input.timelineText),
    ...section("人物当前状态（本章开始时的事实，伤势/位置/道具/关系请保持连续）", input.stateText),
    ...section("本章知情边界（谁此刻知道什么：不知情的人不得说出、点破或暗示）", input.knowledgeText),
    ...section(CHARACTER_CARDS_HEADING, input.canonTriggeredText),
    ...section("本章相关世界观设定（仅本章涉及的小节，未涉及的世界观以记忆为准，不要杜撰）", input.worldTriggeredText),
    ...section(
      "本章相关原作设定（仅本章提及的条目，未命中的条目以条目名清单与记忆为准，不要杜撰）",
      input.fandomTriggeredText,
    ),
    ...section(
      "本章相关原作事件（名场面与关键剧情节点，仅本章提及的条目；未命中的事件以条目名清单与记忆为准，不要杜撰、不要提前复刻后续章节的名场面）",
      input.fandomEventsTriggeredText,
    ),
    ...section(
      "本章登场原作人物（原作档案迷你卡：说话方式与「绝不」为硬约束，本章正文不得违背）",
      input.fandomRosterText,
    ),
    ...section("前情总览（更早各卷的剧情摘要）", input.volumeSummaryText),
    ...section("前情提要（更早章节的关键事件与伏笔）", input.recapText),
    ...section("仍未回收的伏笔（保持记忆即可，本章没有恰当时机不必处理）", input.foreshadowOpenText),
    // Brings its own heading.
    ...(input.expectationText.trim() ? [input.expectationText.trim()] : []),
    ...section("前文节选", input.recentText),
    ...section("上一章结尾", input.previousTail),
  ];
}

function continuationSections(input: ChapterUserInput): string[] {
  const { targetWords, wordCountTolerancePercent: tolerance } = input;
  const { lower, upper } = wordCountBand(targetWords, tolerance);
  const rest = "只输出新写的部分：已有的别重复，章标题不用写；结尾停在半句的，从断处接着写完那一句。";
  return [
    "",
    "## 本章已有正文的结尾",
    input.continuationTail.trim() || "（本章尚无正文，请从头开始写）",
    ...retiredSection(input.retiredText),
    ...fandomSections(input),
    "",
    tolerance > 0
      ? `请从上面的结尾往下续写 ${lower}~${upper} 字，最多不超过 ${upper} 字。关键场面先保住，别为省字数砍场面。${rest}`
      : `请从上面的结尾往下续写约 ${targetWords} 字。${rest}`,
    ...taskCard(input),
  ];
}

function writingSections(input: ChapterUserInput): string[] {
  const { chapter, premise, targetWords, wordCountTolerancePercent: tolerance } = input;
  const { lower, upper } = wordCountBand(targetWords, tolerance);
  const wanted = `请写第${chapter.index}章《${chapter.title}》的完整正文`;
  return [
    ...retiredSection(input.retiredText),
    "",
    tolerance > 0
      ? `${wanted}，${lower}~${upper} 字，最多不超过 ${upper} 字。关键场面先保住：宁可写到接近上限，也别砍场面。`
      : `${wanted}，约 ${targetWords} 字。`,
    ...chapterPacingSection(premise, chapter.index),
    ...fandomSections(input),
    ...inspirationSection(input.inspiration),
    ...taskCard(input),
  ];
}

function taskCard({ chapter, mode, foreshadowPlannedText, premise }: ChapterUserInput): string[] {
  return renderChapterTaskCard({ chapter, mode, foreshadowPlannedText, genre: premise.genre });
}

function fandomSections({ premise, fandomRedlineText, fandomDeviationText }: ChapterUserInput): string[] {
  const redline = section("原作红线（同人硬约束，本章正文不得违背）", fandomRedlineText);
  return [
    ...redline,
    ...(redline.length > 0 ? fandomWritingBoundaries(premise) : []),
    ...section("改编说明（本书与原作的偏离：若线/改命/时间线重置等以本节为准，本章正文不得违背）", fandomDeviationText),
  ];
}

/** What the platform's readers expect of a chapter; a literary book follows no platform. */
export function chapterPacingSection(
  { genre, directives }: Pick<Premise, "genre" | "directives">,
  index: number,
): string[] {
  return chapterProfileOf(genre) === "literary" ? [] : renderPacingSection(parseDirectives(directives).pacing, index);
}

const PLATFORM_LABELS: Record<PacingPlatform, string> = {
  fanqie: "番茄：免费 / 算法推荐",
  qidian: "起点：付费 / 订阅",
};

export function renderPacingSection(pacing: PacingPlatform | undefined, chapterIndex: number): string[] {
  const [opening, ending] = [chapterOpeningRule(pacing, chapterIndex), chapterEndRule(pacing)];
  if (!pacing || !opening || !ending) return [];
  return ["", `## 平台节奏（${PLATFORM_LABELS[pacing]}）`, opening, ending];
}

const BEAT_FIELDS = {
  goal: "目标",
  conflict: "冲突",
  outcome: "结果",
  reaction: "反应",
  dilemma: "两难",
  decision: "决定",
} as const;

export function renderSceneBeatsSection(summary: string, targetWords: number, genre: string): string[] {
  const { beats } = splitChapterSummary(summary);
  if (beats.length === 0) return [];
  const peak = payoffPeakName(genre);
  const words = fillBeatWords(beats, targetWords);
  const [climax, low] = [beats.find(({ isClimax }) => isClimax), beats.find(({ isLow }) => isLow)];
  const lines = beats.map((beat, at) => {
    const marks = [
      beat === climax && `【${peak}节拍，前奏铺垫要在上一拍完成】`,
      beat === low && "【低谷节拍，情绪压到底，为后续反弹蓄势】",
    ];
    return `${at + 1}. ${beatText(beat)}（约${words[at]}字）${marks.filter(Boolean).join("")}`;
  });
  return [
    "",
    `## 本章场景节拍（按节拍顺序推进；可按叙事需要调整轻重与详略，但不要把关键节拍写丢；标注${peak}的节拍给足铺垫与兑现）`,
    ...lines,
    ...(climax || low
      ? [`情绪有起也要有落：${peak}或钩子兑现之后先落下来，再由新的冲突、代价或危险重新往上顶，别一路高到章末。`]
      : []),
  ];
}

function beatText(beat: Beat): string {
  const fields = Object.entries(BEAT_FIELDS).flatMap(([field, label]) => {
    const value = beat[field as keyof typeof BEAT_FIELDS];
    return value ? [`${label}：${value}`] : [];
  });
  return [beat.text, fields.join("；")].filter(Boolean).join("——");
}
