/** Gathers from the book what a chapter's request is made of. */
import { writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { buildChapterCanonTrigger } from "../../ai/context/canon-trigger.ts";
import { modelForTier } from "../../ai/model-limits.ts";
import type { Settings } from "../../ai/settings/settings-model.ts";
import { tokenCalibrationFactor } from "../../ai/usage/ledger-file.ts";
import { clichePhrases } from "../../checks/words/term-list-file.ts";
import { toldChapters } from "../../project/ledgers/recap.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { tailByTokens } from "../../text/token-budget.ts";
import { PREVIOUS_TAIL_TOKENS } from "../context-limits.ts";
import { lastNotedChapter, livingAt, stateAtStart } from "../latest-state.ts";
import { readKnowledge } from "../ledger/knowledge-boundary.ts";
import { retiredBefore } from "../prompts/retired-characters.ts";
import type { ChapterContextInput } from "./chapter-context.ts";

/** What a run over many chapters reads once. */
export interface ContextOverrides
  extends Partial<Pick<ChapterContextInput, "persona" | "cliches" | "writtenChapters">> {
  /** Null when it is known that there is none. */
  tokenCalibration?: number | null;
}

export interface ContextOptions
  extends Partial<Pick<ChapterContextInput, "mode" | "continuationTail" | "inspiration" | "reservedTokens">> {
  overrides?: ContextOverrides;
  /** That of the nearest earlier chapter unless given; "" for none. */
  previousTail?: string | undefined;
}

/** `recentChapters` are the nearest earlier ones with text, nearest first. */
export async function buildChapterAssembleInput(
  ctx: ProjectContext,
  project: Project,
  settings: Settings,
  chapter: OutlineChapter,
  recentChapters: ChapterContextInput["recentChapters"],
  options: ContextOptions = {},
): Promise<ChapterContextInput> {
  const { overrides = {}, mode = "write", continuationTail, inspiration, reservedTokens } = options;
  const { expectations, outline } = project;
  const writtenChapters = overrides.writtenChapters ?? (await writtenChapterIndexes(project));
  const calibration =
    overrides.tokenCalibration ?? (await tokenCalibrationFactor(ctx, modelForTier(settings, "creative")));
  return {
    persona: overrides.persona ?? collectPersonaDocs(project),
    outline,
    chapter,
    mode,
    previousTail: options.previousTail ?? tailByTokens(recentChapters[0]?.text ?? "", PREVIOUS_TAIL_TOKENS),
    recentChapters,
    recapEntries: toldChapters(project, writtenChapters),
    volumeSummaries: project.volumeSummaries,
    writtenChapters,
    foreshadowEntries: project.foreshadow,
    expectationEntries: settings.expectationInjection ? expectations.entries : [],
    timelineEvents: project.timeline,
    // Where a chapter stops that is to go on, they stand as it has left them.
    stateEntries:
      mode === "continue" ? livingAt(project.state, project, chapter) : await stateAtStart(project, chapter),
    stateThrough: await lastNotedChapter(project, chapter, writtenChapters),
    retiredCharacters: retiredBefore(project, chapter),
    tokenBudget: settings.contextTokenBudget,
    reservedTokens,
    tokenCalibration: calibration ?? undefined,
    targetWords: settings.targetWordsPerChapter,
    wordCountTolerancePercent: settings.wordCountTolerance,
    continuationTail,
    inspiration,
    cliches: overrides.cliches ?? (await clichePhrases(ctx, project)),
    knowledge: await readKnowledge(project),
    canonTrigger: buildChapterCanonTrigger(settings, project),
  };
}
