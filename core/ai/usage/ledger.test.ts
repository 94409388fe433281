/*
 * Checks with worked figures how AI calls are priced, counted, stored and summed up. Ledgers grow
 * by chains of `accumulateUsage`, where each result has to be passed on because the ledger given
 * in stays as it was; they are then read through costs, the file text or the summary. The `usage`
 * helper makes the tokens of one call, while `bucket` makes a record that is already summed, for
 * the cache checks that need totals and not single calls.
 */
import { expect, test } from "vitest";
import type { LlmUsage } from "../chat-types.ts";
import { cacheShortfallModels, isCacheShortfall } from "./cache-health.ts";
import { usageCategoryForLabel } from "./categories.ts";
import {
  accumulateUsage,
  emptyUsageLedger,
  monthUsageCost,
  parseUsageLedger,
  serializeUsageLedger,
  systemPromptHash,
  type UsageBucket,
  type UsageOptions,
} from "./ledger.ts";
import { priceForModel, usageCost } from "./prices.ts";
import { summarizeUsage } from "./summary.ts";

/**
 * Months count from 0 here, so 2 is March. The date is built on the local clock, which is also the
 * clock of the month key, so it gives "2026-03" in any time zone.
 */
const MARCH = new Date(2026, 2, 5);

/**
 * Cached tokens are a part of the prompt tokens, so they don't add to the total.
 */
function usage(promptTokens: number, completionTokens: number, cachedTokens = 0): LlmUsage {
  return {
    promptTokens,
    completionTokens,
    totalTokens: promptTokens + completionTokens,
    cachedTokens,
    reasoningTokens: 0,
  };
}

// First row: 20,000 uncached tokens at 0.5, 80,000 cached at 0.05 and 2,000 output at 1.5 make
// 17,000, divided by a million 0.017. Without a cached price, as in the third row, cached tokens
// cost the full input price. A cached count is held between 0 and the prompt tokens, so 9,000,000
// counts as 1,000,000 and -5 as 0. Names match by case, so the last row has no price and costs 0.
test.each([
  ["deepseek-flash", usage(100_000, 2000, 80_000), 0.017],
  ["deepseek-flash", usage(1_000_000, 100_000, 400_000), 0.47],
  ["qwen3.7-plus", usage(1_000_000, 100_000, 400_000), 2.8],
  ["deepseek-flash", usage(1_000_000, 0, 9_000_000), 0.05],
  ["deepseek-flash", usage(1_000_000, 0, -5), 0.5],
  ["DeepSeek-Flash", usage(1_000_000, 0), 0],
])("%s costs", (model, tokens, yuan) => expect(usageCost(model, tokens)).toBeCloseTo(yuan, 10));

test("a dated model id has the price of its model", () => {
  expect(priceForModel("deepseek-v4-pro-0325")).toBe(priceForModel("deepseek-v4-pro"));
  expect(priceForModel("")).toBeUndefined();
});

// Model and category are trimmed before they become keys, so both calls land in one bucket.
test("a call is counted by model, month, category and prompt version, and nothing changes in the old ledger", () => {
  const before = emptyUsageLedger(MARCH);
  // A part of a token is cut off per call, before summing: 7.9 twice gives 14, not 15. The
  // `webSearch` flag alone counts as one search.
  const options: UsageOptions = { category: " 起名 ", promptVersion: "v1", webSearch: true, systemPromptTokens: 7.9 };
  const once = accumulateUsage(before, " deepseek-flash ", usage(100_000, 2000, 80_000), MARCH, options);
  const twice = accumulateUsage(once, "deepseek-flash", usage(100_000, 2000, 80_000), MARCH, options);
  expect(before.models.size).toBe(0);
  expect(twice.models.get("deepseek-flash")).toMatchObject({ promptTokens: 200_000, calls: 2, systemPromptTokens: 14 });
  expect(twice.labels.get("起名")).toMatchObject({ webSearchCalls: 2, cost: expect.closeTo(0.034) });
  expect(monthUsageCost(twice, "2026-03")).toBeCloseTo(0.034);
  expect(monthUsageCost(twice, "2026-04")).toBe(0);
  expect(twice.promptVersions.get("v1")).toBe(2);
  // A call without tokens returns the very same ledger object, so not even `updatedAt` moves.
  expect(accumulateUsage(twice, "deepseek-flash", usage(0, 0), MARCH)).toBe(twice);
});

// Names such as "__proto__" are safe as Map keys, but would be lost if the file's objects were
// filled by plain assignment; `Object.fromEntries` makes them properties of their own.
test("the file comes back as it was written, whatever a model is called", () => {
  let ledger = emptyUsageLedger(MARCH);
  for (const model of ["deepseek-flash", "__proto__", "constructor"]) {
    const options = { category: model, systemPromptTokens: 5, systemHash: systemPromptHash(model) };
    ledger = accumulateUsage(ledger, model, usage(10, 5), MARCH, options);
  }
  const text = serializeUsageLedger(ledger);
  expect(parseUsageLedger(text)).toEqual(ledger);
  // The order is that of the file. No call gave a prompt version, so `promptVersion` is undefined
  // and JSON leaves it out.
  expect(Object.keys(JSON.parse(text))).toEqual([
    "version",
    "updatedAt",
    "models",
    "months",
    "labels",
    "promptVersions",
  ]);
});

// Dropped are `b` for a count that is text, `c` for being no record, the empty name, the month
// without models and the month key that isn't four digits, a dash and two. Of the versions only
// "2" gives a number above 0; `v4` would make `Number()` throw if objects weren't turned away
// first.
test("what can't be read in a file is left out, and old records are completed", () => {
  const old = { promptTokens: 10, completionTokens: 5, totalTokens: 15, cachedTokens: 0, calls: 1 };
  const file = {
    models: { a: old, b: { ...old, calls: "1" }, c: null, "": old },
    months: { "2026-03": { a: old }, "2026-04": {}, march: { a: old } },
    labels: { 起名: old },
    promptVersions: { v1: "2", v2: 0, v3: "x", v4: { toString: 1, valueOf: 1 } },
  };
  const ledger = parseUsageLedger(JSON.stringify(file));
  expect([[...ledger.models.keys()], [...ledger.months.keys()]]).toEqual([["a"], ["2026-03"]]);
  expect(ledger.models.get("a")?.webSearchCalls).toBe(0);
  expect([...ledger.promptVersions]).toEqual([["v1", 2]]);
  // The old label has tokens but no cost, which is read as 0, so the sum is the 0.5 of the new
  // call alone.
  const next = accumulateUsage(ledger, "deepseek-flash", usage(1_000_000, 0), MARCH, { category: "起名" });
  expect(next.labels.get("起名")?.cost).toBe(0.5);
  for (const text of ["", "oops", "null", "[]"]) expect(parseUsageLedger(text).models.size).toBe(0);
});

// Model, month and label each keep their own variants, at most 50 here, so the file stops growing
// with the number of prompts.
test("ten thousand calls, each with a system prompt of its own, leave a file of some hundred KB", () => {
  let ledger = emptyUsageLedger(MARCH);
  const options = { category: "成章与续写", estimatedPromptTokens: 10, systemPromptTokens: 5 };
  for (let call = 0; call < 10_000; call++) {
    // Every tenth call returns to one prompt, which must stay known.
    const systemHash = systemPromptHash(call % 10 === 0 ? "same" : `chapter ${call}`);
    ledger = accumulateUsage(ledger, "deepseek-flash", usage(10, 5), MARCH, { ...options, systemHash });
  }
  expect(serializeUsageLedger(ledger).length).toBeLessThan(100_000);
  // The shared prompt returns at call 10, long before the limit is reached. From its second call
  // on it can't be dropped, so all 1,000 of its calls are counted.
  expect(ledger.models.get("deepseek-flash")?.systemVariants?.get(systemPromptHash("same"))?.calls).toBe(1000);
});

// Hashes are the keys of `systemVariants` in stored files. With another result, a known prompt
// would be counted as a new one.
test("the hash of a system prompt never changes: files rely on it", () => {
  expect(["", "abc"].map(systemPromptHash)).toEqual(["811c9dc5", "1a47e90b"]);
});

/**
 * Half of the prompt tokens belong to the system prompt, and calls and prompt tokens are the
 * fewest that still allow a verdict.
 */
const bucket = (values: Partial<UsageBucket>): UsageBucket => ({
  promptTokens: 50_000,
  completionTokens: 0,
  totalTokens: 50_000,
  cachedTokens: 0,
  calls: 5,
  webSearchCalls: 0,
  estimatedPromptTokens: 50_000,
  systemPromptTokens: 25_000,
  ...values,
});

// The expected rate is 25,000 of 50,000, or 50 %, and 60 % of that is 30 %: 14,500 cached tokens
// are 29 % and fall short, 15,000 are exactly 30 % and don't. In the last row 20 % would be too
// low, but each of the two prompts was sent once, so there was nothing to reuse.
test.each<[string, Partial<UsageBucket>, boolean]>([
  ["a rate below 60 % of the expected one", { cachedTokens: 14_500 }, true],
  ["a rate of 60 % of the expected one", { cachedTokens: 15_000 }, false],
  ["too few calls to tell", { calls: 4 }, false],
  ["too few tokens to tell", { promptTokens: 49_999 }, false],
  ["no system prompt", { systemPromptTokens: 0 }, false],
  [
    "a system prompt that changes all the time",
    { cachedTokens: 10_000, systemVariants: new Map([1, 2].map((n) => [`${n}`, { calls: 1, systemTokens: 12_500 }])) },
    false,
  ],
])("the cache falls short: %s", (_, values, short) => expect(isCacheShortfall(bucket(values))).toBe(short));

// Both models get equal buckets, so only the missing `cachedInput` price of the first can keep it
// out.
test("only a model with a price for cached tokens can fall short", () => {
  const ledger = emptyUsageLedger();
  ledger.months.set("2026-03", new Map(["qwen3.7-plus", "kimi-k3"].map((model) => [model, bucket({})])));
  expect(cacheShortfallModels(ledger, "2026-03").map(({ model }) => model)).toEqual(["kimi-k3"]);
});

// A later part of a label doesn't decide: the outline named after the dot leaves the third row an
// AI edit. A chapter number in Chinese numerals isn't booked as a chapter.
test.each([
  ["大纲评审报告", "大纲评审"],
  ["第12章 雨夜", "成章与续写"],
  ["AI 修改 · 大纲", "AI 修改"],
  ["重生成人物卡 · 沈清", "设定与回流"],
  ["", "其他"],
  ["第二章", "其他"],
])("%j is booked under %s", (label, category) => expect(usageCategoryForLabel(label)).toBe(category));

// The smaller call is added first, so the expected order can only come from sorting. The cost is
// 500,000 tokens at 0.5 plus 500,000 at 0.05, or 0.275; the unknown model adds a call but no cost.
test("the summary puts the largest first and prices what it can", () => {
  let ledger = emptyUsageLedger();
  ledger = accumulateUsage(ledger, "unknown", usage(10, 5), new Date(2026, 1, 1), { category: "其他" });
  ledger = accumulateUsage(ledger, "deepseek-flash", usage(1_000_000, 0, 500_000), MARCH, { category: "起名" });
  const summary = summarizeUsage(ledger, MARCH);
  expect(summary).toMatchObject({ calls: 2, cost: 0.275, month: { key: "2026-03", calls: 1, cost: 0.275 } });
  // The other model's 10 prompt tokens keep the rate slightly under a half.
  expect(summary.cacheRate).toBeCloseTo(0.5);
  expect(summary.models.map(({ model, priced }) => [model, priced])).toEqual([
    ["deepseek-flash", true],
    ["unknown", false],
  ]);
  expect(summary.labels.map(({ label }) => label)).toEqual(["起名", "其他"]);
});
