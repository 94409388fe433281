/**
 * How market research asks: the web first, then a model that makes something of what was found. Settings and key are read
 * anew for every request. The panel stays open while the author changes his provider, and a key must never reach the
 * server of another.
 */

import { notifyProjectChanged } from "../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { ChatResult } from "../ai/chat-types.ts";
import { sendPrompt } from "../ai/generation/send-prompt.ts";
import { cancelledError, formatLlmError, LlmError } from "../ai/llm-errors.ts";
import { modelWebSearchKind, webSearchKind } from "../ai/provider-options.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import { runWebSearchBatch, type SearchQuery } from "../ai/web-search/search-batch.ts";
import type { Prompt } from "../craft/prompt.ts";
import type { SearchMode } from "./hot-list/scan-prompt.ts";

const USAGE_CATEGORY = "扫榜拆书";

/** What was found before the model is asked; nothing where the model searches by itself. */
interface WebMaterial {
  search: SearchMode;
  text: string;
  /** Searches that the provider charges for. */
  calls: number;
}

export function canSearchWeb(ctx: ProjectContext): boolean {
  return webSearchKind(getSettings(ctx)) !== undefined;
}

/** Fails with a sentence for the author when the search was cancelled or brought nothing. */
export async function findWebMaterial(
  ctx: ProjectContext,
  queries: readonly SearchQuery[],
  signal: AbortSignal,
  hooks: { onSearching(): void; onProgress(text: string): void; nothingFound: string },
): Promise<WebMaterial> {
  const settings = getSettings(ctx);
  if (modelWebSearchKind(settings)) return { search: "inline", text: "", calls: 0 };
  hooks.onSearching();
  const found = await runWebSearchBatch(ctx, { queries, signal, onProgress: hooks.onProgress });
  if (found.aborted) throw cancelledError();
  if (!found.material) throw found.error ?? new Error(hooks.nothingFound);
  return { search: "host", text: found.material, calls: found.calls };
}

/** `webSearchCalls`, made for this request, are booked with it. */
export async function askAnalyst(
  ctx: ProjectContext,
  prompt: Prompt,
  options: { maxTokens: number; signal: AbortSignal; onDelta(text: string): void; webSearchCalls?: number },
): Promise<ChatResult> {
  const reply = await sendPrompt(ctx, prompt, {
    ...options,
    tier: "planning",
    webSearch: modelWebSearchKind(getSettings(ctx)),
    category: USAGE_CATEGORY,
  });
  if (!reply) throw new LlmError("未配置 API Key", "auth");
  notifyProjectChanged();
  return reply;
}

/** What a panel shows of a failed step: the text, and whether the author ended it himself. */
export function stepFailure(error: unknown, signal: AbortSignal): [message: string, cancelled: boolean] {
  const isCancelled = signal.aborted || (error instanceof LlmError && error.kind === "aborted");
  return [isCancelled ? "已取消。" : formatLlmError(error), isCancelled];
}
