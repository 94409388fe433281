/*
 * Runs the usage ledger through an in-memory test context and checks what ends up in its file, in
 * the ledger read back and in the author's notices. Recording reads, adds to and rewrites one
 * file, so the tests cover calls made at once as well as failing storage. The notices compare the
 * ledger before and after a call, which is why several tests record past the crossing to see that
 * nothing is repeated. The last ones cover calibration, number formats and the question asked
 * before a first generation.
 */
import { expect, test, vi } from "vitest";
import { createTestContext } from "../../../testing/test-context.ts";
import {
  BEATS_COST_NOTE,
  confirmFirstGenerationCost,
  describeCostEstimate,
  estimateCost,
  formatTokenCount,
  formatYuan,
} from "./cost-notice.ts";
import { accumulateUsage, emptyUsageLedger } from "./ledger.ts";
import { calibrationFromLedger, readUsageLedger, recordUsage, resetUsageLedger } from "./ledger-file.ts";

/**
 * Usage made of prompt tokens alone, so costs follow from the input price; tests spread it to set
 * cachedTokens.
 */
const call = (promptTokens: number) => ({
  promptTokens,
  completionTokens: 0,
  totalTokens: promptTokens,
  cachedTokens: 0,
  reasoningTokens: 0,
});

test("calls recorded at once are all counted, and a reset after them wins", async () => {
  const { context, store } = await createTestContext({ projectRoot: "书" });
  const records = Array.from({ length: 20 }, () => recordUsage(context, "deepseek-flash", call(10)));
  await Promise.all(records);
  expect((await readUsageLedger(context))?.models.get("deepseek-flash")?.calls).toBe(20);
  expect(store.text("书/.novel/usage.json")).toContain('"2026-11-10.2": 20');
  // Both calls reach the book's queue before anything is awaited, so array order is queue order:
  // the reset runs last and leaves no model.
  await Promise.all([recordUsage(context, "deepseek-flash", call(10)), resetUsageLedger(context)]);
  expect((await readUsageLedger(context))?.models.size).toBe(0);
});

test("crossing the monthly budget is said once", async () => {
  const { context, notices } = await createTestContext({ projectRoot: "书", settings: { usageMonthlyBudget: 10 } });
  // The sums are ¥9.99, then ¥10.20, then slightly more. The second call crosses the budget of 10;
  // the third starts above it and stays silent.
  for (const tokens of [19_980_000, 420_000, 10]) await recordUsage(context, "deepseek-flash", call(tokens));
  expect(notices).toEqual([
    { level: "warn", text: "本月花费已达 ¥10.20，超过预算 ¥10（可在设置页调整「月度花费预算」）。" },
  ]);
});

test("a cache that goes cold is said once, with the category that loses most", async () => {
  const { context, notices } = await createTestContext({ projectRoot: "书" });
  const options = { category: "成章与续写", estimatedPromptTokens: 12_000, systemPromptTokens: 6000, systemHash: "a" };
  // The fifth call reaches both minimums, 5 calls and 50,000 prompt tokens (60,000 here). The rate
  // 3000/12,000 = 25% is below 0.6 of the expected 50%, so it warns; at the sixth the model is
  // already known as cold.
  for (let n = 0; n < 6; n++) await recordUsage(context, "kimi-k3", { ...call(12_000), cachedTokens: 3000 }, options);
  expect(notices).toEqual([
    {
      level: "warn",
      text: "「kimi-k3」本月缓存命中率 25%（5 次调用），低于应有水平 50%（system 稳定层占请求输入的比例就是命中率上限，其余是逐章变化的正文）；其中「成章与续写」仅 25%（该族 system 应占 50%）——system 前缀疑似在半路被改动（如设定回流改写了人物卡），请检查近期的提示词组装或回流改动。",
    },
  ]);
});

test("a month without any cached token says nothing of the cache", async () => {
  const { context, notices } = await createTestContext({ projectRoot: "书" });
  const options = { estimatedPromptTokens: 12_000, systemPromptTokens: 6000, systemHash: "a" };
  for (let n = 0; n < 5; n++) await recordUsage(context, "deepseek-flash", call(12_000), options);
  expect(notices).toEqual([]);
  // Now 600 of 72,000 tokens are cached, 0.8%, shown as 1%. The earlier rate of zero was filtered
  // out, so the model counts as newly cold.
  await recordUsage(context, "deepseek-flash", { ...call(12_000), cachedTokens: 600 }, options);
  expect(notices.map(({ text }) => text)).toEqual([
    expect.stringMatching(/^「deepseek-flash」本月缓存命中率 1%（6 次调用）/),
  ]);
});

test("bookkeeping that fails disturbs nobody", async () => {
  const log = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { context, store } = await createTestContext({ projectRoot: "书" });
  store.beforeCall = () => {
    throw new Error("磁盘已满");
  };
  await recordUsage(context, "deepseek-flash", call(10));
  await resetUsageLedger(context);
  expect(log).toHaveBeenCalledTimes(2);
  log.mockRestore();
});

test("a ledger that can't be read for once costs the author no earlier call", async () => {
  const log = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { context, store } = await createTestContext({ projectRoot: "书" });
  await recordUsage(context, "deepseek-flash", call(10));
  const before = store.snapshot();
  // Writes still work here, so a ledger wrongly started from empty would show up in the snapshot.
  store.beforeCall = ({ operation }) => {
    if (operation === "readFile") throw new Error("存储故障");
  };
  await recordUsage(context, "deepseek-flash", call(7));
  expect(store.snapshot()).toEqual(before);
  log.mockRestore();
});

// Below 20,000 estimated tokens there is no factor; otherwise counted/estimated is held between
// 0.5 and 1, so 0.33 becomes 0.5 and 1.5 becomes 1.
test.each([
  [19_999, 10_000, undefined],
  [30_000, 21_000, 0.7],
  [30_000, 10_000, 0.5],
  [30_000, 45_000, 1],
])("%i estimated and %i counted tokens calibrate by", (estimatedPromptTokens, counted, factor) => {
  const ledger = accumulateUsage(emptyUsageLedger(), "m", call(counted), new Date(), { estimatedPromptTokens });
  expect(calibrationFromLedger(ledger, " m ")).toBe(factor);
});

test("amounts are short", () => {
  expect([0.5, 12, 0.003, 0.017, 0, Number.NaN, 100].map(formatYuan)).toEqual([
    "¥0.5",
    "¥12",
    "¥0.003",
    "¥0.02",
    "¥0",
    "¥0",
    "¥100",
  ]);
  // 9960 is still under 10,000 and gets one decimal, "10.0", which Number shortens to 10.
  expect([999, 1000, 1500, 9900, 9960, 12_345].map(formatTokenCount)).toEqual([
    "999",
    "1k",
    "1.5k",
    "9.9k",
    "10k",
    "12k",
  ]);
  expect(describeCostEstimate(estimateCost("nobody's", 1200, 3000))).toBe(
    "预计输入 1.2k token · 输出约 3k 字（该模型单价未收录，费用以上游账单为准）",
  );
});

test("the first generation names its price until the author agrees", async () => {
  const { context, author } = await createTestContext({ answers: [undefined, "开始生成"] });
  const estimate = estimateCost("deepseek-flash", 20_000, 3000);
  const ask = () => confirmFirstGenerationCost(context, estimate, "第1章 雨夜", BEATS_COST_NOTE);
  // The dismissed question stores nothing, so the second call asks again; the third finds the
  // stored consent and needs no answer.
  expect([await ask(), await ask(), await ask()]).toEqual([false, true, true]);
  expect(author.questions[0]?.text.split("\n")).toEqual([
    "第一次用 AI 生成正文（第1章 雨夜），先报个预算：",
    "预计输入 20k token · 输出约 3k 字，约 ¥0.01。",
    BEATS_COST_NOTE,
    "按「deepseek-flash」单价估算（未计缓存命中折扣，实际通常更低）。",
    "生成过程中可以随时取消；之后每次生成的进度条上都会显示预计费用，实际花费在「概览 → 用量与花费」里对账。",
  ]);
});
