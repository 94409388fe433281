/**
 * A provider serves a repeated beginning of the prompt from its cache, at a fraction of the price. The system prompt is
 * that beginning, so its share of the prompt is the hit rate to expect; far less means that something keeps changing it.
 */
import type { UsageBucket, UsageLedger } from "./ledger.ts";
import { priceForModel } from "./prices.ts";

const CACHE_SHORTFALL_RATIO = 0.6;
const CACHE_SHORTFALL_MIN_CALLS = 5;
const CACHE_SHORTFALL_MIN_PROMPT_TOKENS = 50_000;

export interface ShortfallOptions {
  /** Short below this share of the expected rate. */
  shortfallRatio?: number;
  minCalls?: number;
  minPromptTokens?: number;
}

export interface CacheShortfall {
  rate: number;
  expected: number;
  calls: number;
  promptTokens: number;
}

export function cacheHitRate({ cachedTokens, promptTokens }: UsageBucket): number {
  return promptTokens > 0 ? Math.min(1, cachedTokens / promptTokens) : 0;
}

export function expectedCacheRate(bucket: UsageBucket): number {
  const { systemPromptTokens, estimatedPromptTokens, promptTokens, systemVariants } = bucket;
  const base = estimatedPromptTokens > 0 ? estimatedPromptTokens : promptTokens;
  if (systemPromptTokens <= 0 || base <= 0) return 0;
  // Each system prompt has a cache of its own; only the one that served most can be counted on.
  const largest = Math.max(0, ...[...(systemVariants?.values() ?? [])].map(({ systemTokens }) => systemTokens));
  const cacheable = systemVariants && systemVariants.size > 1 && largest > 0 ? largest : systemPromptTokens;
  return Math.min(1, cacheable / base);
}

export function isCacheShortfall(bucket: UsageBucket, options: ShortfallOptions = {}): boolean {
  const {
    shortfallRatio = CACHE_SHORTFALL_RATIO,
    minCalls = CACHE_SHORTFALL_MIN_CALLS,
    minPromptTokens = CACHE_SHORTFALL_MIN_PROMPT_TOKENS,
  } = options;
  if (bucket.calls < minCalls || bucket.promptTokens < minPromptTokens) return false;
  return cacheHitRate(bucket) < expectedCacheRate(bucket) * shortfallRatio;
}

function describe(bucket: UsageBucket): CacheShortfall {
  const { calls, promptTokens } = bucket;
  return { rate: cacheHitRate(bucket), expected: expectedCacheRate(bucket), calls, promptTokens };
}

/** The month's models that fall short. A model whose provider has no cheaper cached price is none of them. */
export function cacheShortfallModels(ledger: UsageLedger, monthKey: string, options: ShortfallOptions = {}) {
  return [...(ledger.months.get(monthKey) ?? [])]
    .filter(([model, bucket]) => priceForModel(model)?.cachedInput !== undefined && isCacheShortfall(bucket, options))
    .map(([model, bucket]) => ({ model, ...describe(bucket) }));
}

/** The categories that fall short, the costliest first. */
export function cacheShortfallLabels(ledger: UsageLedger, options: ShortfallOptions & { limit?: number } = {}) {
  const loss = ({ expected, rate, promptTokens }: CacheShortfall) => (expected - rate) * promptTokens;
  return [...ledger.labels]
    .filter(([, bucket]) => isCacheShortfall(bucket, options))
    .map(([label, bucket]) => ({ label, ...describe(bucket) }))
    .sort((a, b) => loss(b) - loss(a))
    .slice(0, options.limit ?? 2);
}

/** A ratio as whole percents: "37%". */
export function formatPercent(ratio: number): string {
  return `${Math.round(ratio * 100)}%`;
}
