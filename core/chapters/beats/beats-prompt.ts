/** Asks for the scene beats of one chapter, shortly before it is written: they grow out of the text before it. */
import type { Project } from "../../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../../src/platform/book/project-docs.ts";
import { buildChapterCanonTrigger } from "../../ai/context/canon-trigger.ts";
import type { Settings } from "../../ai/settings/settings-model.ts";
import { estimatePromptTokens } from "../../ai/usage/cost-notice.ts";
import { payoffDefinition } from "../../craft/genre/genre-terms.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { CHAPTER_BEATS_ROLE } from "../../craft/prompts/chapter-plan-roles.ts";
import { buildSystem, type CanonSection } from "../../craft/prompts/system-prompt.ts";
import { section } from "../../craft/prompts/user-sections.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { chapterPlanText } from "../../project/outline/outline-excerpt.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { tailByTokens } from "../../text/token-budget.ts";
import { injectSettings } from "../context/setting-injection.ts";
import { PREVIOUS_TAIL_TOKENS } from "../context-limits.ts";
import {
  type ChapterPlan,
  decidedForeshadowText,
  gatherChapterPlan,
  volumePlanLines,
} from "../prompts/chapter-plan.ts";
import { CHARACTER_CARDS_HEADING, NO_SUMMARY } from "../prompts/chapter-user.ts";
import { retiredSection } from "../prompts/retired-characters.ts";

const EXCLUDED: ReadonlySet<CanonSection> = new Set(["world", "fandom"]);

export interface BeatsPromptInput extends ChapterPlan {
  persona: PersonaDocs;
  /** The cards that `persona` lacks and the chapter needs; "" when it has all of them. */
  characterCards: string;
  previousTail: string;
  targetWords: number;
}

export function buildBeatsPromptInput(
  project: Project,
  settings: Settings,
  chapter: OutlineChapter,
  previousText: string,
): BeatsPromptInput {
  const input = {
    // How the chapter right before ended is told by its own last lines.
    ...gatherChapterPlan(project, chapter, 1),
    persona: collectPersonaDocs(project),
    characterCards: "",
    previousTail: tailByTokens(previousText, PREVIOUS_TAIL_TOKENS),
    targetWords: settings.targetWordsPerChapter,
  };
  const { system, user } = buildChapterBeatsPrompt(input);
  const isTooLong = estimatePromptTokens(system, user) > settings.contextTokenBudget;
  return isTooLong ? withNamedCharacters(project, settings, input) : input;
}

/** A long book has hundreds of people, and planning a chapter must not cost more than writing it. */
function withNamedCharacters(project: Project, settings: Settings, input: BeatsPromptInput): BeatsPromptInput {
  const trigger = buildChapterCanonTrigger(settings, project);
  const { persona, chapter, volumeNoteText, previousTail } = input;
  const sources = {
    chapterTitle: chapter.title,
    chapterSummary: chapterPlanText(chapter),
    volumeNoteText,
    contextSources: [previousTail],
  };
  const injected = injectSettings(persona, trigger, sources, settings.contextTokenBudget);
  return { ...input, persona: injected.persona, characterCards: injected.canonTriggeredText };
}

export function buildChapterBeatsPrompt(input: BeatsPromptInput): Prompt {
  const { persona, characterCards, chapter, recapText, previousTail, targetWords } = input;
  const payoff = payoffDefinition(persona.premise.genre);
  const user = [
    ...volumePlanLines(input),
    ...section(CHARACTER_CARDS_HEADING, characterCards),
    ...retiredSection(input.retiredText),
    ...section("前情提要（已写章节的关键事件与伏笔）", recapText),
    ...section("上一章结尾（本章第一拍要无缝承接）", previousTail),
    "",
    `## 本章梗概（第${chapter.index}章 ${chapter.title}）`,
    chapterPlanText(chapter) || NO_SUMMARY,
    ...section("本章伏笔安排（卷纲级决策，必须落实到节拍的 目标/冲突/结果 描述里）", decidedForeshadowText(input)),
    "",
    `请为这一章排 1~6 个场景节拍，够用就好：只有一场戏的章，一两个就行。伏笔写进目标、冲突、结果里，别加「｜伏笔：」这一项：埋什么、收什么，卷纲已经记过，再写就记重了。每拍标上大约字数，合起来约 ${targetWords} 字。`,
    ...(payoff ? ["", payoff] : []),
  ];
  return { system: buildSystem(CHAPTER_BEATS_ROLE, { ...persona, style: "" }, EXCLUDED), user: user.join("\n") };
}
