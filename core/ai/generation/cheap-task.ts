/** Short tasks: one bounded request, of whose reply the caller makes something. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { Prompt } from "../../craft/prompt.ts";
import type { ChatResult } from "../chat-types.ts";
import { getSettings } from "../settings/settings-model.ts";
import { isCutOff } from "./reply-text.ts";
import { type PromptOptions, sendPrompt } from "./send-prompt.ts";

export interface CheapTaskOptions extends Partial<Omit<PromptOptions, "maxTokens">> {
  /** Asks once more, with all the room there is, when the reply did not fit. */
  retryOnTruncate?: boolean;
}

/** The reply, or nothing without an API key; fails with the client's `LlmError`. */
export async function runCheapTask(
  ctx: ProjectContext,
  prompt: Prompt,
  maxTokens: number,
  { tier = "cheap", retryOnTruncate = false, ...options }: CheapTaskOptions = {},
): Promise<ChatResult | undefined> {
  const send = (limit: number) => sendPrompt(ctx, prompt, { ...options, tier, maxTokens: limit });
  const reply = await send(maxTokens);
  const { maxOutputTokens } = getSettings(ctx);
  return retryOnTruncate && reply && maxTokens < maxOutputTokens && isCutOff(reply) ? send(maxOutputTokens) : reply;
}
