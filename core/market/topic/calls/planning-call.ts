/** The one way in which topic development asks a model. A step changes nothing by itself and never throws a model's failure. */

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

/** Fails rather than give half of what is there whole. */
export async function askPlanner(
  ctx: ProjectContext,
  { step, autoContinue = true, isThere = false, ...request }: PlanningCall,
  signal: AbortSignal,
): Promise<StepResult<{ text: string; truncated: boolean }>> {
  const reply = await generateOnlyOneShot(
    ctx,
    { ...request, autoContinue, label: `${TOPIC_CATEGORY} · ${step}`, tier: "planning", category: TOPIC_CATEGORY },
    signal,
  );
  if (!reply.ok) return { ok: false, error: formatLlmError(reply.error), text: reply.text };
  return reply.truncated && isThere ? { ok: false, error: NOT_FINISHED, text: reply.text } : reply;
}

/** The author's planning temperature, for steps that must not be more careful than this. */
export function planningTemperature(ctx: ProjectContext, least = 0): number {
  return Math.max(getSettings(ctx).temperaturePlanning, least);
}
