/**
 * The one road from a chapter to the request for its prose: for writing it, for going on with it, and for each chapter of a
 * batch. It also keeps what the author can look up afterwards: what the model was told, and what became of it.
 */
import type { Project } from "../../src/platform/book/project.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { LlmUsage } from "../ai/chat-types.ts";
import { suggestCanonTriggerIfCrowded, warnIfContextOverBudget } from "../ai/context/budget-warnings.ts";
import type { GenerationFailure, GenerationRequest } from "../ai/generation/generation-types.ts";
import { formatLlmError } from "../ai/llm-errors.ts";
import { modelForTier } from "../ai/model-limits.ts";
import { getSettings, type Settings } from "../ai/settings/settings-model.ts";
import { USAGE_CATEGORY_CHAPTERS } from "../ai/usage/categories.ts";
import {
  type CostEstimate,
  describeCostEstimate,
  estimateCost,
  estimatePromptTokens,
  expectedOutputTokens,
} from "../ai/usage/cost-notice.ts";
import type { ExtraTips } from "../craft/tips/tip-injection.ts";
import { injectChapterCraftTips, recordCraftTipOutcome } from "../craft/tips/tip-injection.ts";
import type { OutlineChapter } from "../project/outline/outline-model.ts";
import { generatedProse } from "../text/generated-prose.ts";
import { estimateTokens } from "../text/token-budget.ts";
import { buildCondenseRequestFactory } from "./condense-request.ts";
import { assembleChapterContext, type ChapterContext, type ChapterContextInput } from "./context/chapter-context.ts";
import { buildChapterAssembleInput, type ContextOptions } from "./context/context-input.ts";
import type { InlineOutputPipeline } from "./inline/inline-output.ts";
import { buildContextSnapshot, traceCraftTips } from "./trace/context-snapshot.ts";
import {
  type ContextSnapshot,
  chapterTraceKey,
  recordGenerationTrace,
  updateGenerationTrace,
} from "./trace/generation-traces.ts";

interface ChapterRequestOptions extends Omit<ContextOptions, "reservedTokens"> {
  label: string;
  materialTips: ExtraTips;
  /** What the reply is to bring along. */
  pipeline?: InlineOutputPipeline;
}

/** What every request for a chapter's prose says; the caller adds what its text is for. */
type ProseRequest = Pick<GenerationRequest, "label" | "system" | "user" | "temperature" | "tier" | "category">;

export interface ChapterRequest {
  request: ProseRequest & Pick<GenerationRequest, "transformOutput" | "remember" | "mirrorText">;
  context: ChapterContext;
  /** What follows the assembled context. */
  extraTokens: number;
  cost: CostEstimate;
  costNote: string;
  /** Shows the author from now on what this request says. */
  trace(): void;
  /** How it ended. A request that failed may be taken up again, and then ends once more. */
  finish(status: ContextSnapshot["status"], usage?: LlmUsage, error?: string): void;
}

export async function prepareChapterRequest(
  ctx: ProjectContext,
  project: Project,
  chapter: OutlineChapter,
  recentChapters: ChapterContextInput["recentChapters"],
  options: ChapterRequestOptions,
): Promise<ChapterRequest> {
  const { label, materialTips, pipeline, ...contextOptions } = options;
  const settings = getSettings(ctx);
  // Both go behind the context, which must leave them room.
  const tips = injectChapterCraftTips(ctx, "", chapter, project.premise.genre, materialTips);
  const extraTokens = estimateTokens(tips.section) + (pipeline?.extraTokens ?? 0);
  const input = await buildChapterAssembleInput(ctx, project, settings, chapter, recentChapters, {
    ...contextOptions,
    reservedTokens: extraTokens,
  });
  const context = assembleChapterContext(input);
  const { system } = context;
  const user = [context.user, tips.section].filter(Boolean).join("\n\n") + (pipeline?.contractUser(context) ?? "");
  const cost = estimateChapterCost(settings, system, user);
  const key = chapterTraceKey(chapter);
  return {
    request: {
      label,
      system,
      user,
      temperature: settings.temperatureCreative,
      tier: "creative",
      category: USAGE_CATEGORY_CHAPTERS,
      transformOutput: pipeline?.transformOutput ?? generatedProse,
      ...(pipeline && { remember: pipeline.remember, mirrorText: pipeline.mirrorText }),
    },
    context,
    extraTokens,
    cost,
    costNote: describeCostEstimate(cost),
    trace: () => {
      const { mode } = input;
      const meta = { chapterKey: key, chapterIndex: chapter.index, chapterTitle: chapter.title, mode };
      recordGenerationTrace(project.root, traceCraftTips(buildContextSnapshot(input, context, meta), tips));
    },
    finish: (status, usage, error) => {
      updateGenerationTrace(project.root, key, status, usage, error);
      const tipIds = tips.picked.map(({ id }) => id);
      recordCraftTipOutcome(ctx, tipIds, status === "accepted");
    },
  };
}

export function estimateChapterCost(settings: Settings, system: string, user: string): CostEstimate {
  const output = expectedOutputTokens(settings.targetWordsPerChapter);
  return estimateCost(modelForTier(settings, "creative"), estimatePromptTokens(system, user), output);
}

/** Says when the request outgrows the budget, and offers a remedy. The request goes out meanwhile. */
export function warnOfContextBudget(ctx: ProjectContext, { context, extraTokens }: ChapterRequest): boolean {
  return warnIfContextOverBudget(ctx, context, extraTokens) || suggestCanonTriggerIfCrowded(ctx, context, extraTokens);
}

/** Keeps a chapter in its word band; nothing while the author wants none. */
export function chapterLengthControl(
  ctx: ProjectContext,
  chapter: OutlineChapter,
  { request, context }: ChapterRequest,
  persona: ChapterContextInput["persona"],
): Pick<GenerationRequest, "lengthControl"> {
  const { targetWordsPerChapter: targetWords, wordCountTolerance: tolerancePercent } = getSettings(ctx);
  if (tolerancePercent <= 0) return {};
  const { foreshadowPlannedText, foreshadowOpenText, injected } = context;
  const buildCondenseRequest = buildCondenseRequestFactory(ctx, {
    baseLabel: request.label,
    leadCharacters: injected.charactersText,
    chapter,
    persona,
    targetWords,
    tolerancePercent,
    foreshadowKeepText: [foreshadowPlannedText, foreshadowOpenText].filter((text) => text.trim()).join("\n"),
  });
  return { lengthControl: { targetWords, tolerancePercent, buildCondenseRequest } };
}

/** For the record of what became of a request. */
export function describeGenerationFailure({
  reason,
  error,
}: Pick<GenerationFailure, "reason" | "error">): string | undefined {
  if (reason !== "failed") return undefined;
  return error ? `生成失败：${formatLlmError(error)}` : "生成中断，未拿到结果。";
}
