/** How a request of the teardown holds as much of the book as the author's context budget allows. */

import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { estimateTokens } from "../../text/token-budget.ts";

/** Tokens that are left for the chapters beside everything else that the prompt says; never below `least`. */
export function chapterTokenBudget(ctx: ProjectContext, prompt: Prompt, chaptersText: string, least: number): number {
  const around = estimateTokens(prompt.system) + estimateTokens(prompt.user) - estimateTokens(chaptersText);
  return Math.max(least, getSettings(ctx).contextTokenBudget - around);
}
