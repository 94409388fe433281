/** The one way in which topic development asks a model. A step changes nothing by itself and never throws a model's failure. */

import { leavePendingArchive } from "../../../../src/platform/book/ai-output-files.ts";
import type { ProjectContext } from "../../../../src/platform/platform-adapter.ts";
import { generateOnlyOneShot } from "../../../ai/generation/one-shot.ts";
import { formatLlmError } from "../../../ai/llm-errors.ts";
import { getSettings } from "../../../ai/settings/settings-model.ts";
import type { Prompt } from "../../../craft/prompt.ts";

export interface StepFailure {
  ok: false;
  /** For the author. */
  error: string;
  /** What the model had said. */
  text: string;
  /** It broke off there. */
  isPart?: boolean;
}

export type StepResult<Fields> = ({ ok: true } & Fields) | StepFailure;

/** Ends a step that is under way. */
export interface StepInput {
  signal: AbortSignal;
}

/** For a step whose result takes the place of an earlier one. */
export interface RedoInput extends StepInput {
  /** There is an earlier one. */
  isThere?: boolean | undefined;
}

interface PlanningCall extends Prompt, Pick<RedoInput, "isThere"> {
  /** What the step does, as the author sees it. */
  step: string;
  temperature: number;
  maxTokens: number;
  autoContinue?: boolean;
  /** Names a copy of the reply that stays until the step has no more need of it. */
  pendingSlot?: string;
}

const TOPIC_CATEGORY = "选题开发";
const NOT_FINISHED = "这次没有写完：原来的一版原样保留，可重试或换更稳的模型。";

/** For a reply that takes no place among the results. The panel shows it, but the phone may end the page at any moment. */
export async function refuseReply(
  ctx: ProjectContext,
  { step, ...failure }: { step: string } & Omit<StepFailure, "ok">,
): Promise<StepFailure> {
  await leavePendingArchive(ctx, labelOf(step), failure.text);
  return { ok: false, ...failure };
}

const labelOf = (step: string) => `${TOPIC_CATEGORY} · ${step}`;

/** Fails rather than give half of what is there whole. */
export async function askPlanner(
  ctx: ProjectContext,
  { step, autoContinue = true, isThere = false, ...request }: PlanningCall,
  signal: AbortSignal,
): Promise<StepResult<{ text: string; truncated: boolean }>> {
  const reply = await generateOnlyOneShot(
    ctx,
    { ...request, autoContinue, label: labelOf(step), tier: "planning", category: TOPIC_CATEGORY },
    signal,
  );
  if (!reply.ok) return { ok: false, error: formatLlmError(reply.error), text: reply.partialText ?? "", isPart: true };
  if (!reply.truncated || !isThere) return reply;
  return refuseReply(ctx, { step, error: NOT_FINISHED, text: reply.text, isPart: true });
}

/** The author's planning temperature, for steps that must not be more careful than this. */
export function planningTemperature(ctx: ProjectContext, least = 0): number {
  return Math.max(getSettings(ctx).temperaturePlanning, least);
}
