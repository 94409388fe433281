import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { getSettings } from "../settings/settings-model.ts";
import { estimatePromptTokens } from "../usage/cost-notice.ts";

/**
 * Tokens that the author's context budget leaves for a text of the book, beside everything else that the prompt around it
 * says; never below `least`.
 */
export function textTokenBudget(ctx: ProjectContext, { system, user }: Prompt, text: string, least: number): number {
  const around = estimatePromptTokens(system, user) - estimateTokens(text);
  return Math.max(least, getSettings(ctx).contextTokenBudget - around);
}
