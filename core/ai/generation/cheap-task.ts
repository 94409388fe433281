/** Short tasks: one bounded request, of whose reply the caller makes something. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { requireApiKey } from "../api-key-dialog.ts";
import { chatWithRetry } from "../chat-client.ts";
import type { ChatResult } from "../chat-types.ts";
import { clampMaxTokens, type ModelTier, modelForTier } from "../model-limits.ts";
import { providerConnection } from "../provider-options.ts";
import { getSettings } from "../settings/settings-model.ts";
import { recordReplyUsage } from "../usage/ledger-file.ts";
import { isCutOff } from "./reply-text.ts";

export interface CheapTaskOptions {
  tier?: ModelTier;
  /** The planning temperature unless given. */
  temperature?: number;
  category?: string;
  /** Asks once more, with all the room there is, when the reply did not fit. */
  retryOnTruncate?: boolean;
  signal?: AbortSignal;
  /** Each piece of the reply, for an author who watches. */
  onDelta?: (piece: string) => void;
}

/** The reply, or nothing without an API key; fails with the client's `LlmError`. */
export async function runCheapTask(
  ctx: ProjectContext,
  { system, user }: Prompt,
  maxTokens: number,
  { tier = "cheap", temperature, category, retryOnTruncate = false, signal, onDelta }: CheapTaskOptions = {},
): Promise<ChatResult | undefined> {
  const apiKey = await requireApiKey(ctx);
  if (!apiKey) return undefined;
  const settings = getSettings(ctx);
  const model = modelForTier(settings, tier);
  const send = async (limit: number): Promise<ChatResult> => {
    const reply = await chatWithRetry({
      ...providerConnection(ctx, apiKey),
      messages: [
        { role: "system", content: system },
        { role: "user", content: user },
      ],
      model,
      temperature: temperature ?? settings.temperaturePlanning,
      maxTokens: limit,
      signal,
      onDelta,
    });
    await recordReplyUsage(ctx, model, reply, system, { category });
    return reply;
  };
  const reply = await send(clampMaxTokens(maxTokens, settings));
  const roomLeft = maxTokens < settings.maxOutputTokens;
  return retryOnTruncate && roomLeft && isCutOff(reply) ? send(settings.maxOutputTokens) : reply;
}
