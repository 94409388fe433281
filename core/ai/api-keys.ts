/** The author's keys, one for each provider, kept in the secret store and read anew for every request. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { withTimeout } from "./llm-retry.ts";
import { DEFAULT_PROVIDER_ID, type ProviderPreset, providerPreset, serviceUrl } from "./provider-presets.ts";
import { getSettings } from "./settings/settings-model.ts";

/** Where the only key lay before each provider had its own. It is read, never removed. */
const LEGACY_API_KEY_STORAGE_KEY = "novel.deepseekApiKey";

/** What the keys of these providers commonly begin with. */
const COMMON_KEY_PREFIX = "sk-";
const VERIFY_TIMEOUT_MS = 15_000;

function apiKeyStorageKey(providerId: string): string {
  return `novel.apiKey.${providerId}`;
}

export function currentProvider(ctx: ProjectContext): ProviderPreset {
  return providerPreset(getSettings(ctx).provider);
}

async function readProviderApiKey(ctx: ProjectContext, providerId: string): Promise<string | undefined> {
  const { secrets } = ctx.adapter;
  const own = (await secrets.get(apiKeyStorageKey(providerId)))?.trim();
  if (own || providerId !== DEFAULT_PROVIDER_ID) return own || undefined;
  const legacy = (await secrets.get(LEGACY_API_KEY_STORAGE_KEY))?.trim();
  if (!legacy) return undefined;
  // Where it can't be copied now, it is found here again.
  await secrets.set(apiKeyStorageKey(providerId), legacy).catch(() => {});
  return legacy;
}

/** Fits the settings that are read right after it: the author may change the provider while the store looks for the key. */
export async function getApiKey(ctx: ProjectContext): Promise<string | undefined> {
  for (;;) {
    const { id } = currentProvider(ctx);
    const key = await readProviderApiKey(ctx, id);
    if (id === currentProvider(ctx).id) return key;
  }
}

/** Enough of a key to recognise it by. */
export function maskApiKey(key: string): string {
  const trimmed = key.trim();
  if (!trimmed) return "";
  return `${trimmed.startsWith(COMMON_KEY_PREFIX) ? COMMON_KEY_PREFIX : ""}•••${trimmed.slice(-4)}`;
}

export interface ApiKeyStatus {
  configured: boolean;
  source: "secret" | "none";
  masked: string;
}

export async function apiKeyStatus(ctx: ProjectContext): Promise<ApiKeyStatus> {
  const key = await getApiKey(ctx);
  return { configured: Boolean(key), source: key ? "secret" : "none", masked: maskApiKey(key ?? "") };
}

export async function saveApiKey(ctx: ProjectContext, providerId: string, key: string): Promise<void> {
  await ctx.adapter.secrets.set(apiKeyStorageKey(providerId), key.trim());
}

/**
 * What the provider answers to this key: an HTTP status, as far as there is an answer. "failed" comes at once, as when a
 * browser blocks the request; "timed out" when the line is dead or the provider silent. "web page" is the answer of a site
 * that knows nothing of models: the address is wrong, though the status is good.
 */
export async function tryApiKey(
  ctx: ProjectContext,
  key: string,
): Promise<number | "web page" | "failed" | "timed out"> {
  const attempt = new AbortController();
  const send = async () => {
    try {
      const url = serviceUrl(getSettings(ctx).baseUrl, "/models");
      const headers = { Authorization: `Bearer ${key}` };
      const answer = await ctx.adapter.http.fetch(url, { headers, signal: attempt.signal });
      const isPage = answer.ok && /^text\/html\b/i.test(answer.headers.get("Content-Type") ?? "");
      return isPage ? "web page" : answer.status;
    } catch {
      return "failed";
    }
  };
  try {
    return await withTimeout(send(), VERIFY_TIMEOUT_MS, "");
  } catch {
    return "timed out";
  } finally {
    attempt.abort();
  }
}

/** Whether the provider takes the key. "unreachable" says nothing about the key. */
export async function verifyApiKey(ctx: ProjectContext, key: string): Promise<"ok" | "invalid" | "unreachable"> {
  const status = await tryApiKey(ctx, key);
  if (status === 401 || status === 403) return "invalid";
  return typeof status === "number" && status >= 200 && status < 300 ? "ok" : "unreachable";
}
