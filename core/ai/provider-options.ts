/** What the provider in use wants to see in a request, from the author's settings. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { ChatRequest } from "./chat-types.ts";
import { type ModelWebSearchKind, providerPreset, type WebSearchKind } from "./provider-presets.ts";
import { getSettings, type Settings } from "./settings/settings-model.ts";

export function llmOptionsFromConfig(
  settings: Pick<Settings, "provider" | "baseUrl">,
): Pick<ChatRequest, "baseUrl" | "disableThinking" | "promptCacheTtl"> {
  const { thinkingDisabledField, cacheStrategy } = providerPreset(settings.provider);
  return {
    baseUrl: settings.baseUrl,
    disableThinking: thinkingDisabledField,
    promptCacheTtl: cacheStrategy === "implicit" ? undefined : cacheStrategy.ttl,
  };
}

/** Everything a chat request needs to reach the author's provider: address, key, switches and the device's network. */
export function providerConnection(
  ctx: ProjectContext,
  apiKey: string,
): Pick<ChatRequest, "apiKey" | "baseUrl" | "disableThinking" | "promptCacheTtl" | "fetchImpl" | "headersTimeoutMs"> {
  const { http } = ctx.adapter;
  return {
    apiKey,
    ...llmOptionsFromConfig(getSettings(ctx)),
    fetchImpl: (url, init) => http.fetch(url, init),
    headersTimeoutMs: http.headersTimeoutMs,
  };
}

/** How the provider searches the web; nothing while the author has web search off. */
export function webSearchKind(settings: Pick<Settings, "provider" | "fandomWebSearch">): WebSearchKind | undefined {
  return settings.fandomWebSearch ? providerPreset(settings.provider).webSearchSupport?.kind : undefined;
}

/** The search that a chat request itself can ask for. */
export function modelWebSearchKind(
  settings: Pick<Settings, "provider" | "fandomWebSearch">,
): ModelWebSearchKind | undefined {
  const kind = webSearchKind(settings);
  return kind === "deepseek-search-api" ? undefined : kind;
}
