/** The steps that lead to a story engine: three candidates, an editor's order, a doctor's verdict on the chosen one. */

import type { ProjectContext } from "../../../../src/platform/platform-adapter.ts";
import { parseStoryEngines, type StoryEngine, validateStoryEngine } from "../../story-engine.ts";
import { compareStoryEngines } from "../engine-comparison.ts";
import { type EditorReview, parseEditorRanking, validateEditorRanking } from "../engine-review.ts";
import {
  type GreenlightPrecheck,
  type GreenlightReview,
  greenlightPrecheck,
  parseGreenlightDoctor,
} from "../greenlight.ts";
import type { MarketIntelPack } from "../market-intel.ts";
import { plannerReply } from "../planner-reply.ts";
import {
  buildEngineReviewPrompt,
  buildGreenlightDoctorPrompt,
  buildStoryEnginePrompt,
  type EngineReviewRequest,
  type StoryEngineRequest,
} from "../prompts/engine-prompts.ts";
import { askPlanner, planningTemperature, type RedoInput, refuseReply, type StepResult } from "./planning-call.ts";

interface EnginesInput extends RedoInput, Omit<StoryEngineRequest, "pack"> {
  pack: MarketIntelPack;
  /** Titles of the reference books. */
  sourceTitles: readonly string[];
}

interface EngineRound {
  candidates: StoryEngine[];
  /** What each candidate lacks, by its number. */
  validation: { index: number; warnings: string[] }[];
  /** What they have in common with each other or with a reference book. */
  warnings: string[];
  rawText: string;
}

export async function generateStoryEngines(
  ctx: ProjectContext,
  { signal, isThere, pack, sourceTitles, ...request }: EnginesInput,
): Promise<StepResult<EngineRound>> {
  const prompt = buildStoryEnginePrompt({ ...request, pack: pack.text });
  const call = { ...prompt, step: "故事引擎", temperature: planningTemperature(ctx, 0.85), maxTokens: 4096, isThere };
  const reply = await askPlanner(ctx, call, signal);
  if (!reply.ok) return reply;
  const { candidates: parsed, unparsed, rawText } = parseStoryEngines(plannerReply(reply.text));
  if (unparsed) {
    const error = "故事引擎解析不足 2 个候选，可能被截断或格式跑偏。可换一批重试。";
    return refuseReply(ctx, { step: call.step, error, text: rawText, ...(reply.truncated && { isPart: true }) });
  }
  const candidates = withOwnNumbers(parsed);
  return {
    ok: true,
    candidates,
    validation: candidates.map((engine) => ({ index: engine.index, warnings: validateStoryEngine(engine) })),
    warnings: compareStoryEngines(candidates, sourceTitles),
    rawText,
  };
}

/** The author chooses by number, so no two may have the same. */
function withOwnNumbers(engines: readonly StoryEngine[]): StoryEngine[] {
  const isUnique = new Set(engines.map(({ index }) => index)).size === engines.length;
  return engines.map((engine, at) => (isUnique ? engine : { ...engine, index: at + 1 }));
}

export async function reviewEngines(
  ctx: ProjectContext,
  { signal, isThere, ...request }: RedoInput & EngineReviewRequest,
): Promise<StepResult<{ review: EditorReview; warnings: string[] }>> {
  const prompt = buildEngineReviewPrompt(request);
  const call = { ...prompt, step: "编辑评审", temperature: planningTemperature(ctx, 0.35), maxTokens: 3072, isThere };
  const reply = await askPlanner(ctx, call, signal);
  if (!reply.ok) return reply;
  const indexes = request.engines.map(({ index }) => index);
  const review = parseEditorRanking(plannerReply(reply.text), indexes);
  return { ok: true, review, warnings: validateEditorRanking(review, indexes) };
}

interface GreenlightInput extends RedoInput {
  engine: StoryEngine;
  /** Titles of the reference books. */
  sourceTitles: readonly string[];
}

export async function reviewGreenlight(
  ctx: ProjectContext,
  { signal, isThere, engine, sourceTitles }: GreenlightInput,
): Promise<StepResult<{ review: GreenlightReview; precheck: GreenlightPrecheck }>> {
  const precheck = greenlightPrecheck(engine, sourceTitles);
  const prompt = buildGreenlightDoctorPrompt(engine, precheck);
  const call = { ...prompt, step: "绿灯评审", temperature: 0.2, maxTokens: 3072, isThere };
  const reply = await askPlanner(ctx, call, signal);
  return reply.ok ? { ok: true, review: parseGreenlightDoctor(plannerReply(reply.text)), precheck } : reply;
}
