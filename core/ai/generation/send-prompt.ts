/** One request for one prompt, without the ceremony of a generation: connection, model, and what the reply cost. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { requireApiKey } from "../api-key-dialog.ts";
import { chatWithRetry } from "../chat-client.ts";
import type { ChatRequest, ChatResult } from "../chat-types.ts";
import { clampMaxTokens, type ModelTier, modelForTier } from "../model-limits.ts";
import { providerConnection } from "../provider-options.ts";
import { getSettings } from "../settings/settings-model.ts";
import type { UsageOptions } from "../usage/ledger.ts";
import { recordReplyUsage } from "../usage/ledger-file.ts";

export interface PromptOptions
  extends Pick<ChatRequest, "signal" | "onDelta" | "webSearch">,
    Pick<UsageOptions, "category" | "webSearchCalls"> {
  tier: ModelTier;
  maxTokens: number;
  /** The planning temperature unless given. */
  temperature?: number;
}

/**
 * The reply, or nothing without an API key; fails with the client's `LlmError`. Key and settings are read anew each time:
 * the author may change his provider between two requests, and a key must never reach the server of another.
 */
export async function sendPrompt(
  ctx: ProjectContext,
  { system, user }: Prompt,
  { tier, maxTokens, temperature, category, webSearchCalls, ...request }: PromptOptions,
): Promise<ChatResult | undefined> {
  const apiKey = await requireApiKey(ctx);
  if (!apiKey) return undefined;
  const settings = getSettings(ctx);
  const model = modelForTier(settings, tier);
  const reply = await chatWithRetry({
    ...request,
    ...providerConnection(ctx, apiKey),
    messages: [
      { role: "system", content: system },
      { role: "user", content: user },
    ],
    model,
    temperature: temperature ?? settings.temperaturePlanning,
    maxTokens: clampMaxTokens(maxTokens, settings),
  });
  await recordReplyUsage(ctx, model, reply, system, { category, webSearchCalls });
  return reply;
}
