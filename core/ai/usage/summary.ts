/** The figures that the author sees of a book's AI use. */
import { cacheHitRate, expectedCacheRate } from "./cache-health.ts";
import { modelsCost, sumCounters, type UsageCounters, type UsageLedger, usageMonthKey } from "./ledger.ts";
import { priceForModel, usageCost } from "./prices.ts";

type Rated = UsageCounters & { cost: number; cacheRateExpected: number };

/**
 * The two token counts left out at the top level remain in `month`.
 */
export interface UsageSummary extends Omit<Rated, "estimatedPromptTokens" | "systemPromptTokens"> {
  cacheRate: number;
  month: Rated & { key: string };
  /** Those with the most tokens first, here and in `labels`. */
  models: (UsageCounters & { model: string; cost: number; priced: boolean })[];
  labels: (UsageCounters & { label: string; cost: number })[];
}

/**
 * Sorting is stable, so entries with equal totals keep the order of the ledger.
 */
const byTotalTokens = (a: UsageCounters, b: UsageCounters) => b.totalTokens - a.totalTokens;

export function summarizeUsage(ledger: UsageLedger, now = new Date()): UsageSummary {
  // The sums hold counters only, without `systemVariants`, so both expected rates below are worked
  // out without knowing how often a prompt changed.
  const { estimatedPromptTokens, systemPromptTokens, ...totals } = sumCounters(ledger.models.values());
  const all = { ...totals, estimatedPromptTokens, systemPromptTokens };
  const key = usageMonthKey(now);
  // A month without calls gives zeros, not a missing entry.
  const thisMonth = ledger.months.get(key) ?? new Map();
  const month = sumCounters(thisMonth.values());
  // Costs of models and months are worked out anew at the current prices, while a label brings the
  // cost stored call by call. After a price change the two needn't add up to the same sum.
  return {
    ...totals,
    cost: modelsCost(ledger.models),
    cacheRate: cacheHitRate(all),
    cacheRateExpected: expectedCacheRate(all),
    month: { key, ...month, cost: modelsCost(thisMonth), cacheRateExpected: expectedCacheRate(month) },
    models: [...ledger.models]
      .map(([model, { systemVariants: _, ...counters }]) => {
        // A cost of 0 may also mean that no price is known; `priced` tells the two apart.
        return { model, ...counters, cost: usageCost(model, counters), priced: priceForModel(model) !== undefined };
      })
      .sort(byTotalTokens),
    labels: [...ledger.labels]
      .map(([label, { systemVariants: _, ...counters }]) => ({ label, ...counters }))
      .sort(byTotalTokens),
  };
}
