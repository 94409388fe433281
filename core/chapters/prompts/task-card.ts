/** The last thing that a model reads before it writes: the chapter's course in a few lines, after pages of material. */
import { chapterProfileOf } from "../../craft/genre/genre-matching.ts";
import { planLine } from "../../project/outline/outline-excerpt.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { type Beat, splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { splitLines } from "../../text/lines.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import type { ChapterMode } from "./chapter-system.ts";

const TASK_CARD_SUMMARY_CHARS = 120;
const TASK_CARD_BEAT_CHARS = 24;
const TASK_CARD_OUTCOME_CHARS = 20;
const TASK_CARD_MAX_BEATS = 6;
const TASK_CARD_MAX_FORESHADOW = 4;
/** The chapters in which a reader decides whether he stays. */
const OPENING_CHAPTERS = 3;

interface TaskCardInput {
  chapter: OutlineChapter;
  mode: ChapterMode;
  foreshadowPlannedText: string;
  genre: string;
}

/** No lines for a chapter without a plan. */
export function renderChapterTaskCard({ chapter, mode, foreshadowPlannedText, genre }: TaskCardInput): string[] {
  const { beats } = splitChapterSummary(chapter.summary);
  const plan = planLine(chapter);
  if (!plan && beats.length === 0) return [];
  const { plant, advance } = plannedForeshadowNames(foreshadowPlannedText);
  const named = (names: readonly string[]) => names.map((name) => `「${name}」`).join("");
  const lines = [
    "",
    "## 本章任务提醒（写正文前最后对照一次，只用于把握走向）",
    `- 本章：${`第${chapter.index}章 ${chapter.title}`.trim()}`,
  ];
  if (plan) lines.push(`- 必须写到：${elideMiddle(plan, TASK_CARD_SUMMARY_CHARS)}`);
  if (beats.length > 0) {
    const scenes = beats.slice(0, TASK_CARD_MAX_BEATS).map((beat, at) => `${at + 1})${sceneText(beat)}`);
    if (beats.length > TASK_CARD_MAX_BEATS) scenes.push("…");
    lines.push(`- 按这些场景依次推进，不要合并或跳过：${scenes.join("；")}`);
  }
  if (plant.length > 0) {
    lines.push(`- 本章伏笔（埋设）：${named(plant)}。找个顺手的地方放进去，哪怕一句带过，别整章不提。`);
  }
  if (advance.length > 0) {
    lines.push(`- 本章伏笔（推进或回收）：${named(advance)}。用一个动作、一场戏来落实，别一句话交代过去。`);
  }
  if (chapter.index <= OPENING_CHAPTERS) {
    lines.push("- 这是全书的开头几章：主角是谁、要什么、遇上什么麻烦、手里有什么底牌，要让读者看明白。");
  }
  lines.push(
    directionLine(mode, genre, chapter.index),
    "- 这一节只供对照，标题和条目都别抄进正文；除了正文，只写请求末尾另外要求的小节。",
  );
  return lines;
}

function sceneText({ text, goal, outcome }: Beat): string {
  const scene = text
    ? elideMiddle(text, TASK_CARD_BEAT_CHARS)
    : goal && `目标：${elideMiddle(goal, TASK_CARD_BEAT_CHARS)}`;
  return scene + (outcome && `→${elideMiddle(outcome, TASK_CARD_OUTCOME_CHARS)}`);
}

function directionLine(mode: ChapterMode, genre: string, index: number): string {
  if (mode === "continue") {
    return "- 从已有正文的结尾接着写，写过的场面别重写；本章的剧情收住就停，别写下一章的事。";
  }
  const opening =
    index === 1
      ? "- 开头直接进场面，别先交代背景；"
      : "- 开头直接落在上一章停下的场面里，人、地点、时间都接上，别回顾前情；";
  return chapterProfileOf(genre) === "literary"
    ? `${opening}把事情写到人物躲不开的那一步，收尽或留白都行，别硬安钩子；别写下一章的事。`
    : `${opening}本章的剧情写完整，停在钩子上；别写下一章的事。`;
}

/** The titles that the plan's lines name. A line goes on with the clue's content, and what is quoted there is no title. */
function plannedForeshadowNames(text: string): { plant: string[]; advance: string[] } {
  const names = { plant: [] as string[], advance: [] as string[] };
  for (const line of splitLines(text)) {
    const name = /「([^「」]{1,20})」/.exec(line)?.[1];
    const { plant, advance } = names;
    if (!name || plant.includes(name) || advance.includes(name)) continue;
    (line.includes("本章计划埋设") ? plant : advance).push(name);
    if (plant.length + advance.length === TASK_CARD_MAX_FORESHADOW) break;
  }
  return names;
}

/** The beginning says what happens, the end how it comes out. */
function elideMiddle(text: string, length: number): string {
  const line = collapseBlanks(text);
  if (line.length <= length) return line;
  const head = Math.max(1, Math.ceil(length * 0.75));
  return `${line.slice(0, head)}……${line.slice(-Math.max(1, length - head))}`;
}
