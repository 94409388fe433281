/** The steps that make the development pack: people, world and structure, a red team's reading of both, and a revision. */

import type { ProjectContext } from "../../../../src/platform/platform-adapter.ts";
import { type CharacterBible, parseCharacterBible, validateCharacterBible } from "../character-bible.ts";
import {
  hasChangeNotes,
  type PackBaseline,
  type PackRedTeam,
  type PackRevision,
  parsePackRedTeam,
  parsePackRevision,
  validatePackRedTeam,
  validatePackRevision,
} from "../pack-review.ts";
import { plannerReply } from "../planner-reply.ts";
import {
  buildCharacterBiblePrompt,
  buildDevelopmentPackReviewPrompt,
  buildDevelopmentPackRevisionPrompt,
  buildWorldStructurePrompt,
  type CharacterBibleRequest,
  type PackReviewRequest,
  type PackRevisionRequest,
  type WorldStructureRequest,
} from "../prompts/pack-prompts.ts";
import { parseWorldStructure, validateWorldStructure, type WorldStructure } from "../world-structure.ts";
import { askPlanner, planningTemperature, type RedoInput, type StepInput, type StepResult } from "./planning-call.ts";

export async function generateCharacterBible(
  ctx: ProjectContext,
  { signal, isThere, ...request }: RedoInput & CharacterBibleRequest,
): Promise<StepResult<{ bible: CharacterBible; warnings: string[] }>> {
  const prompt = buildCharacterBiblePrompt(request);
  const call = { ...prompt, step: "人物圣经", temperature: planningTemperature(ctx, 0.55), maxTokens: 4096, isThere };
  const reply = await askPlanner(ctx, call, signal);
  if (!reply.ok) return reply;
  const bible = parseCharacterBible(plannerReply(reply.text));
  return { ok: true, bible, warnings: validateCharacterBible(bible) };
}

export async function generateWorldStructure(
  ctx: ProjectContext,
  { signal, isThere, ...request }: RedoInput & WorldStructureRequest,
): Promise<StepResult<{ pack: WorldStructure; warnings: string[] }>> {
  const prompt = buildWorldStructurePrompt(request);
  const call = { ...prompt, step: "世界与结构", temperature: planningTemperature(ctx, 0.5), maxTokens: 6144, isThere };
  const reply = await askPlanner(ctx, call, signal);
  if (!reply.ok) return reply;
  const pack = parseWorldStructure(plannerReply(reply.text));
  return { ok: true, pack, warnings: validateWorldStructure(pack) };
}

export async function reviewDevelopmentPack(
  ctx: ProjectContext,
  { signal, isThere, ...request }: RedoInput & PackReviewRequest,
): Promise<StepResult<{ review: PackRedTeam; warnings: string[] }>> {
  const prompt = buildDevelopmentPackReviewPrompt(request);
  const call = { ...prompt, step: "开发包红队", temperature: 0.25, maxTokens: 4096, isThere };
  const reply = await askPlanner(ctx, call, signal);
  if (!reply.ok) return reply;
  const review = parsePackRedTeam(plannerReply(reply.text));
  return { ok: true, review, warnings: validatePackRedTeam(review) };
}

interface PackRevisionInput extends StepInput, PackRevisionRequest {
  /** The pack that is revised. */
  baseline: PackBaseline;
}

interface RevisedPack {
  /** Not `parsed` when the reply broke off or misses a half: then the pack stays as it was. */
  revision: PackRevision;
  brokeOff: boolean;
  warnings: string[];
  bibleWarnings: string[];
  worldWarnings: string[];
}

export async function reviseDevelopmentPack(
  ctx: ProjectContext,
  { signal, baseline, ...request }: PackRevisionInput,
): Promise<StepResult<RevisedPack>> {
  const prompt = buildDevelopmentPackRevisionPrompt(request);
  const reply = await askPlanner(ctx, { ...prompt, step: "开发包修订", temperature: 0.4, maxTokens: 8192 }, signal);
  if (!reply.ok) return reply;
  const parsed = parsePackRevision(plannerReply(reply.text));
  const brokeOff = reply.truncated && !hasChangeNotes(plannerReply(reply.text));
  const revision = brokeOff ? { ...parsed, parsed: false } : parsed;
  return {
    ok: true,
    revision,
    brokeOff,
    warnings: validatePackRevision(revision, baseline),
    bibleWarnings: validateCharacterBible(revision.bible),
    worldWarnings: validateWorldStructure(revision.world),
  };
}
