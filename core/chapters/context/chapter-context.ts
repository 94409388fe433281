/**
 * Puts together what a model is told before it writes a chapter. Sections about the chapter itself always go in; the book
 * so far fills what they leave of the budget. Reads and writes nothing.
 */
import type { BudgetedContext } from "../../ai/context/budget-warnings.ts";
import type { CanonTrigger } from "../../ai/context/canon-trigger.ts";
import type { DeadCharacter } from "../../project/bible/entities.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { type KnowledgeBoundaryOptions, renderKnowledgeBoundary } from "../../project/knowledge/prompt-block.ts";
import { type CharacterState, pickCharacterStateLines } from "../../project/ledgers/character-state.ts";
import type { ExpectationEntry } from "../../project/ledgers/expectations.ts";
import type { ForeshadowEntry } from "../../project/ledgers/foreshadow-ledger.ts";
import { foreshadowNamedInPlan, foreshadowPlanLines } from "../../project/ledgers/foreshadow-lines.ts";
import type { RecapEntry } from "../../project/ledgers/recap.ts";
import { storyDayContext, type TimelineEvent } from "../../project/ledgers/timeline.ts";
import type { VolumeSummary } from "../../project/ledgers/volume-summaries.ts";
import { buildOutlineExcerpt, chapterPlanWords, renderVolumeNoteText } from "../../project/outline/outline-excerpt.ts";
import { type Outline, type OutlineChapter, volumeOfChapter } from "../../project/outline/outline-model.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { isStateOfChapter } from "../latest-state.ts";
import { unlistedForeshadowLines } from "../prompts/chapter-plan.ts";
import { buildChapterSystem, type ChapterMode, renderClicheSection } from "../prompts/chapter-system.ts";
import { buildChapterUser, type ChapterMaterial } from "../prompts/chapter-user.ts";
import { renderRetiredCharacters } from "../prompts/retired-characters.ts";
import { renderChapterTaskCard } from "../prompts/task-card.ts";
import { type DynamicLayer, fitDynamicLayer } from "./dynamic-layer.ts";
import { injectSettings } from "./setting-injection.ts";
import { buildFixedBreakdown } from "./token-breakdown.ts";

export interface ChapterContextInput {
  persona: PersonaDocs;
  outline: Outline;
  chapter: OutlineChapter;
  mode: ChapterMode;
  /** The end of the nearest earlier chapter with text; "" for none. */
  previousTail: string;
  /** The nearest earlier chapters with text, nearest first. */
  recentChapters: readonly { index: number; text: string }[];
  recapEntries: readonly RecapEntry[];
  volumeSummaries?: readonly VolumeSummary[];
  /** The chapters that have text. */
  writtenChapters?: ReadonlySet<number>;
  foreshadowEntries: readonly ForeshadowEntry[];
  /** None while the author has them left out. */
  expectationEntries: readonly ExpectationEntry[];
  timelineEvents: readonly TimelineEvent[];
  stateEntries: readonly CharacterState[];
  /** The chapter at whose end they stand so, when it isn't the one before. */
  stateThrough?: number | undefined;
  /** Who is dead before this chapter. */
  retiredCharacters: readonly DeadCharacter[];
  tokenBudget: number;
  /** What follows the request: craft tips and the forms of what is to follow the prose. */
  reservedTokens?: number;
  /** The provider's tokens for one of our estimate. */
  tokenCalibration?: number | undefined;
  targetWords: number;
  wordCountTolerancePercent: number;
  /** Continuing: the end of the text written so far. */
  continuationTail?: string | undefined;
  /** Writing: what the author wishes for this time. */
  inspiration?: string | undefined;
  cliches: readonly string[];
  knowledge?: Pick<KnowledgeBoundaryOptions, "records" | "aliases" | "people" | "maxTokens">;
  canonTrigger?: CanonTrigger | undefined;
}

export interface ChapterContext
  extends BudgetedContext,
    Omit<ChapterMaterial, keyof DynamicLayer>,
    Omit<DynamicLayer, "recentText" | "left"> {
  system: string;
  user: string;
  /** What went in of the documents, and the whole chapters before. */
  injected: { charactersText: string; worldText: string; fandomText: string; recentText: string };
}

/** Estimates are only estimates: with a known factor, this share of the budget is aimed at. */
const CALIBRATION_MARGIN = 0.85;
const STATE_LINES_MAX_TOKENS = 800;

export function assembleChapterContext(input: ChapterContextInput): ChapterContext {
  const { persona, chapter, mode, recentChapters, writtenChapters, volumeSummaries, previousTail } = input;
  const { continuationTail = "", inspiration = "" } = input;
  const { index } = chapter;
  const { premise } = persona;
  const volume = volumeOfChapter(input.outline, index);
  const volumeNoteText = renderVolumeNoteText(volume?.note);
  const plan = chapterPlanWords(chapter);
  const sources = {
    chapterTitle: chapter.title,
    chapterSummary: plan,
    volumeNoteText,
    contextSources: [previousTail, continuationTail, ...recentChapters.map(({ text }) => text)],
  };
  const settings = injectSettings(persona, input.canonTrigger, sources, input.tokenBudget);
  const { persona: bible, canonInjection, ...triggered } = settings;

  const plannedForeshadow = foreshadowNamedInPlan(input.foreshadowEntries, index, plan);
  const focus = [plan, previousTail, recentChapters[0]?.text ?? ""];
  const knowsStart = isStateOfChapter(writtenChapters ?? new Set(), index);
  const fixed = {
    ...triggered,
    outlineExcerpt: volume ? buildOutlineExcerpt(volume, index) : "",
    volumeNoteText,
    foreshadowPlannedText: [
      foreshadowPlanLines(plannedForeshadow, index, chapter.summary),
      ...unlistedForeshadowLines(chapter.summary, plannedForeshadow),
    ]
      .filter(Boolean)
      .join("\n"),
    timelineText: storyDayContext(input.timelineEvents, index),
    stateText: knowsStart ? stateText(input, focus) : "",
    knowledgeText: input.knowledge
      ? renderKnowledgeBoundary({
          ...input.knowledge,
          chapter: index,
          scanText: [chapter.title, plan, volumeNoteText, ...sources.contextSources].join("\n"),
          protagonist: premise.protagonist,
        })
      : "",
    retiredText: renderRetiredCharacters(input.retiredCharacters),
  };
  const { cliches, targetWords, wordCountTolerancePercent } = input;
  const system = buildChapterSystem({ ...bible, mode, cliches });
  const userWith = (tail: string, dynamic: Partial<DynamicLayer> = {}) =>
    buildChapterUser({
      ...fixed,
      volumeSummaryText: "",
      recapText: "",
      foreshadowOpenText: "",
      expectationText: "",
      recentText: "",
      ...dynamic,
      previousTail: tail,
      premise,
      chapter,
      mode,
      continuationTail,
      inspiration,
      targetWords,
      wordCountTolerancePercent,
    });

  const material = {
    chapter: index,
    outline: input.outline,
    recent: recentChapters.map((recent) => ({ ...recent, tokens: estimateTokens(recent.text) })),
    recapEntries: input.recapEntries,
    ...(volumeSummaries && writtenChapters && { volumes: { summaries: volumeSummaries, written: writtenChapters } }),
    foreshadowEntries: input.foreshadowEntries,
    plannedForeshadow,
    expectationEntries: input.expectationEntries,
  };
  const systemTokens = estimateTokens(system);
  const fitInto = (budget: number) => {
    const layersWith = (tail: string) => {
      const fixedTokens = systemTokens + estimateTokens(userWith(tail));
      return { tail, fixedTokens, dynamic: fitDynamicLayer(material, budget - fixedTokens, tail) };
    };
    // The previous chapter's end is wanted only where the chapter itself finds no place.
    const first = layersWith("");
    const layers = first.dynamic.previousChapterInFull || !previousTail.trim() ? first : layersWith(previousTail);
    const user = userWith(layers.tail, layers.dynamic);
    return { ...layers, user, estimatedTokens: systemTokens + estimateTokens(user) };
  };
  const { aim, limit } = budgetOf(input);
  let fitted = fitInto(aim);
  if (fitted.estimatedTokens > limit) {
    // Headings and chapter numbers come on top of what was filled in. For these few tokens the author would be warned.
    const frame = fitted.estimatedTokens - aim + fitted.dynamic.left;
    fitted = fitInto(Math.min(aim, limit - frame));
  }
  const { tail, fixedTokens, dynamic, user, estimatedTokens } = fitted;
  const { recentText, left: _, ...dynamicTexts } = dynamic;
  const taskCard = renderChapterTaskCard({
    chapter,
    mode,
    foreshadowPlannedText: fixed.foreshadowPlannedText,
    genre: premise.genre,
  });
  const rows = [
    { label: "前情提要", text: dynamic.recapText },
    { label: "未回收伏笔提醒", text: dynamic.foreshadowOpenText },
    ...(dynamic.expectationText ? [{ label: "本章可以还的账", text: dynamic.expectationText }] : []),
    { label: "前文节选", text: recentText },
  ];
  if (material.volumes) rows.unshift({ label: "卷摘要", text: dynamic.volumeSummaryText });
  const dynamicBreakdown = rows.map(({ label, text }) => ({ label, tokens: estimateTokens(text) }));
  const factor = appliedFactor(input);
  return {
    ...fixed,
    ...dynamicTexts,
    previousTail: tail,
    system,
    user,
    estimatedTokens,
    fixedTokens,
    fixedBreakdown: buildFixedBreakdown(
      [
        ["人物设定", bible.characters],
        ["世界观设定", bible.world],
        ["原作档案", bible.fandom ?? ""],
        ["故事主线", bible.synopsis ?? ""],
        ["文风样例", bible.style],
        ["本卷章节列表", fixed.outlineExcerpt],
        ["本章梗概与节拍", plan],
        ["本章任务提醒（贴底）", taskCard.join("\n")],
        ["本卷手记", volumeNoteText],
        ["上一章结尾", tail],
        ["本章伏笔安排", fixed.foreshadowPlannedText],
        ["故事时间锚点", fixed.timelineText],
        ["人物当前状态", fixed.stateText],
        ["本章知情边界（按需）", fixed.knowledgeText],
        ["已退场人物（负向）", fixed.retiredText],
        ["本章登场人物设定（按需）", fixed.canonTriggeredText],
        ["本章相关世界观设定（按需）", fixed.worldTriggeredText],
        ["本章相关原作设定（按需）", fixed.fandomTriggeredText],
        ["本章相关原作事件（按需）", fixed.fandomEventsTriggeredText],
        ["本章登场原作人物（迷你卡）", fixed.fandomRosterText],
        ["原作红线（贴底）", fixed.fandomRedlineText],
        ["改编说明（贴底）", fixed.fandomDeviationText],
        ["本章已有正文结尾", continuationTail],
        ["作者灵感", inspiration],
        ["禁用词表", renderClicheSection(cliches)],
      ],
      fixedTokens,
    ),
    dynamicTokens: dynamicBreakdown.reduce((sum, { tokens }) => sum + tokens, 0),
    dynamicBreakdown,
    injected: {
      charactersText: bible.characters,
      worldText: bible.world,
      fandomText: bible.fandom ?? "",
      recentText,
    },
    ...(canonInjection && { canonInjection }),
    ...(factor && { tokenCalibration: factor }),
  };
}

function stateText({ stateEntries, stateThrough }: ChapterContextInput, focus: readonly string[]): string {
  const lines = pickCharacterStateLines(stateEntries, STATE_LINES_MAX_TOKENS, focus);
  return lines && stateThrough ? `（只记到第${stateThrough}章，之后的变化以前文为准）\n${lines}` : lines;
}

/** Our estimates run high for some models; a factor of 1, or none, tells nothing. */
function appliedFactor({ tokenCalibration: factor = 1 }: ChapterContextInput): number | undefined {
  return factor > 0 && factor < 1 ? factor : undefined;
}

/** In our estimate: what the context is fitted into, and what it must not exceed. */
function budgetOf(input: ChapterContextInput): { aim: number; limit: number } {
  const factor = appliedFactor(input);
  const { tokenBudget, reservedTokens = 0 } = input;
  const limit = Math.floor(tokenBudget / (factor ?? 1)) - reservedTokens;
  return { aim: factor ? Math.min(limit, Math.floor((tokenBudget * CALIBRATION_MARGIN) / factor)) : limit, limit };
}
