/** Asks for the scene beats of one chapter, shortly before it is written: they grow out of the text before it. */
import type { Project } from "../../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../../src/platform/book/project-docs.ts";
import type { Settings } from "../../ai/settings/settings-model.ts";
import { payoffDefinition } from "../../craft/genre/genre-terms.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { CHAPTER_BEATS_ROLE } from "../../craft/prompts/chapter-plan-roles.ts";
import { buildSystem, type CanonSection } from "../../craft/prompts/system-prompt.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { foreshadowNamedInPlan, foreshadowPlanLines } from "../../project/ledgers/foreshadow-lines.ts";
import { formatRecapLines, pickRecapEntries, RECAP_GUARANTEED_RECENT } from "../../project/ledgers/recap.ts";
import { buildOutlineExcerpt, chapterPlanText, renderVolumeNoteText } from "../../project/outline/outline-excerpt.ts";
import { type OutlineChapter, volumeOfChapter } from "../../project/outline/outline-model.ts";
import { splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { tailByTokens } from "../../text/token-budget.ts";
import { PREVIOUS_TAIL_TOKENS } from "../context-limits.ts";
import { NO_SUMMARY } from "../prompts/chapter-user.ts";

const BEATS_RECAP_TOKENS = 1200;
const EXCLUDED: ReadonlySet<CanonSection> = new Set(["world", "fandom"]);

export interface BeatsPromptInput {
  persona: PersonaDocs;
  /** With the summary to plan from. */
  chapter: OutlineChapter;
  volumeNoteText: string;
  outlineExcerpt: string;
  recapText: string;
  previousTail: string;
  foreshadowPlannedText: string;
  targetWords: number;
}

export function buildBeatsPromptInput(
  project: Project,
  settings: Settings,
  chapter: OutlineChapter,
  previousText: string,
): BeatsPromptInput {
  const { index, summary } = chapter;
  const volume = volumeOfChapter(project.outline, index);
  // How the chapter right before ended is told by its own last lines.
  const options = { excludeRecentCount: 1, guaranteeRecentCount: RECAP_GUARANTEED_RECENT };
  const recaps = pickRecapEntries(project.recap, index, BEATS_RECAP_TOKENS, options);
  return {
    persona: collectPersonaDocs(project),
    chapter,
    volumeNoteText: renderVolumeNoteText(volume?.note),
    outlineExcerpt: volume ? buildOutlineExcerpt(volume, index) : "",
    recapText: formatRecapLines(recaps),
    previousTail: tailByTokens(previousText, PREVIOUS_TAIL_TOKENS),
    foreshadowPlannedText: foreshadowPlanLines(foreshadowNamedInPlan(project.foreshadow, index, summary), index),
    targetWords: settings.targetWordsPerChapter,
  };
}

export function buildChapterBeatsPrompt(input: BeatsPromptInput): Prompt {
  const { persona, chapter, volumeNoteText, outlineExcerpt, recapText, previousTail, targetWords } = input;
  const section = (heading: string, text: string) => (text.trim() ? ["", heading, text.trim()] : []);
  const { plant, resolve } = splitChapterSummary(chapter.summary).foreshadow;
  const markers = [plant.length > 0 && `埋：${plant.join("、")}`, resolve.length > 0 && `收：${resolve.join("、")}`];
  const foreshadow = [markers.filter(Boolean).join("；"), input.foreshadowPlannedText].filter(Boolean).join("\n");
  const payoff = payoffDefinition(persona.premise.genre);
  const note = volumeNoteText.trim();
  const user = [
    ...(note ? ["## 本卷走向与作者手记（本卷整体基调，务必遵守）", note, ""] : []),
    "## 当前卷章节列表",
    outlineExcerpt.trim() || "（无）",
    ...section("## 前情提要（已写章节的关键事件与伏笔）", recapText),
    ...section("## 上一章结尾（本章第一拍要无缝承接）", previousTail),
    "",
    `## 本章梗概（第${chapter.index}章 ${chapter.title}）`,
    chapterPlanText(chapter) || NO_SUMMARY,
    ...section("## 本章伏笔安排（卷纲级决策，必须落实到节拍的 目标/冲突/结果 描述里）", foreshadow),
    "",
    `请为这一章排 1~6 个场景节拍，够用就好：只有一场戏的章，一两个就行。伏笔写进目标、冲突、结果里，别加「｜伏笔：」这一项：埋什么、收什么，卷纲已经记过，再写就记重了。每拍标上大约字数，合起来约 ${targetWords} 字。`,
    ...(payoff ? ["", payoff] : []),
  ];
  return { system: buildSystem(CHAPTER_BEATS_ROLE, { ...persona, style: "" }, EXCLUDED), user: user.join("\n") };
}
