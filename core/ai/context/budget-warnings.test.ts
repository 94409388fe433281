/*
 * Drives the budget warnings through a test context whose scripted answers stand in for the
 * author's clicks, then reads back the questions, notices and settings. The dialog functions
 * return at once and leave their question open, so a test that checks what a click did has to
 * settle first. One assembled context of 50000 tokens is the base, and single tests override its
 * figures to land above, on or below a budget.
 */
import { expect, test, vi } from "vitest";
import { onProjectChanged } from "../../../src/platform/change-notification.ts";
import { createTestContext, type TestContextOptions } from "../../../testing/test-context.ts";
import { getSettings } from "../settings/settings-model.ts";
import {
  type BudgetedContext,
  formatTokenBreakdown,
  suggestCanonTriggerIfCrowded,
  warnIfContextOverBudget,
  warnIfPromptOverBudget,
} from "./budget-warnings.ts";

/**
 * The rows add up to their layers and the layers to the estimate: 45000 + 5000 = 50000.
 */
const context: BudgetedContext = {
  estimatedTokens: 50_000,
  fixedTokens: 45_000,
  fixedBreakdown: [
    { label: "人物设定", tokens: 30_000 },
    { label: "世界观设定", tokens: 10_000 },
    { label: "故事主线", tokens: 5000 },
  ],
  dynamicTokens: 5000,
  dynamicBreakdown: [
    { label: "前情提要", tokens: 5000 },
    { label: "前文节选", tokens: 0 },
  ],
  injected: { charactersText: `## 沈清\n甲\n\n## 陆沉\n${"字".repeat(20_000)}`, worldText: "", fandomText: "" },
};

const desk = (options: TestContextOptions = {}) => createTestContext({ projectRoot: "书", ...options });
/**
 * A timer fires after pending promise callbacks, so the answer has been handled by then as long as
 * the handler waits on promises alone.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve, 0));

test("the request goes out while the author reads what fills the prompt, in the provider's tokens", async () => {
  const { context: ctx, author } = await desk({ answers: ["查看明细", undefined] });
  // (50000 + 1000) × 0.8 = 40800, just over 40000.
  expect(warnIfContextOverBudget(ctx, { ...context, tokenCalibration: 0.8 }, 1000)).toBe(true);
  await settle();
  const [warning, detail] = author.questions;
  expect(warning).toMatchObject({
    text: "本次上下文约 40800 token，超出 novel.contextTokenBudget（40000）：固定层已占 36000 token，前情提要与前文节选被裁光。占大头的是 人物设定（24000）、世界观设定（8000）。",
    choices: ["调高预算到 52000", "查看明细", "本项目不再提示"],
  });
  expect(detail?.text).toContain(
    "（40000）800 token。\n\n固定层（不参与裁剪）合计 36000 token：\n- 人物设定：24000 token",
  );
  expect(detail?.text).toContain("- 前文节选：0 token（已裁掉）");
  // The added 1000 tokens are calibrated too, and the `$` proves that no hint about on-demand
  // cards follows this row.
  expect(detail?.text).toMatch(/\n- 写作技巧注入（组装后追加，不参与裁剪）：800 token$/);
  expect(detail?.choices).toEqual(["调高预算到 52000"]);
  // The second answer is undefined, so the detail dialog changes nothing.
  expect(getSettings(ctx).contextTokenBudget).toBe(40_000);
});

test("a budget is only ever raised", async () => {
  const raised = await desk({ answers: ["调高预算到 64000"] });
  warnIfContextOverBudget(raised.context, context);
  await settle();
  expect(getSettings(raised.context).contextTokenBudget).toBe(64_000);
  expect(raised.notices[0]?.text).toBe("已将上下文预算调高到 64000。本次请求已组装完毕不受影响，下一章起生效。");

  // The budget suggested for 110000 tokens is not above the present 100000, so neither dialog has
  // a raise button and the detail offers a plain acknowledgement instead.
  const large = await desk({ settings: { contextTokenBudget: 100_000 }, answers: ["查看明细", "知道了"] });
  warnIfContextOverBudget(large.context, { ...context, estimatedTokens: 110_000 });
  await settle();
  expect(large.author.questions.map(({ choices }) => choices)).toEqual([["查看明细", "本项目不再提示"], ["知道了"]]);
  expect(getSettings(large.context).contextTokenBudget).toBe(100_000);
});

test("a book whose author has heard enough stays silent, another one does not", async () => {
  const { context: ctx, author } = await desk({ answers: ["本项目不再提示", undefined] });
  warnIfContextOverBudget(ctx, context);
  await settle();
  // The mark silences the dialog, not the result: callers still learn that the context is too
  // large.
  expect(warnIfContextOverBudget(ctx, context)).toBe(true);
  expect(author.questions).toHaveLength(1);
  // Marks are kept by project root, so another root starts unmarked.
  ctx.projectRoot = "另一本书";
  warnIfContextOverBudget(ctx, context);
  expect(author.questions).toHaveLength(2);
});

test("a prompt that exactly fills the budget is none too large", async () => {
  const { context: ctx } = await desk();
  // 39000 + 1000 = 40000, and the limit itself still passes.
  expect(warnIfContextOverBudget(ctx, { ...context, estimatedTokens: 39_000 }, 1000)).toBe(false);
});

test("where on-demand cards would help, they are one button away", async () => {
  const settings = { canonTriggerInjection: false };
  const { context: ctx, author, notices } = await desk({ settings, answers: ["立即开启设定按需注入"] });
  const changed = vi.fn();
  const subscription = onProjectChanged(changed);
  warnIfContextOverBudget(ctx, context);
  await settle();
  subscription.dispose();
  expect(author.questions[0]?.text).toMatch(/ 开启「设定按需注入」约可再腾出 \d+ token。$/);
  expect(getSettings(ctx).canonTriggerInjection).toBe(true);
  expect(notices[0]?.text).toMatch(/^已开启「设定按需注入」/);
  expect(changed).toHaveBeenCalledOnce();
});

// 40000 × 0.7 = 28000, and the share itself already counts as crowding.
test.each([
  [28_000, true],
  [27_999, false],
])("a fixed layer of %i tokens in a budget of 40000 is crowding: %s", async (fixedTokens, crowded) => {
  const { context: ctx, author } = await desk({ settings: { canonTriggerInjection: false }, answers: ["暂不"] });
  const fitting = { ...context, estimatedTokens: 30_000, fixedTokens };
  expect(suggestCanonTriggerIfCrowded(ctx, fitting)).toBe(crowded);
  // In the crowded case the first call has marked the book; in the other the share is still too
  // small.
  expect(suggestCanonTriggerIfCrowded(ctx, fitting)).toBe(false);
  if (crowded) expect(author.questions[0]?.text).toContain("的 70%（固定层约 28000 / 40000 token）");
});

test("material that goes out whole is announced when it is too much", async () => {
  const { context: ctx, notices } = await desk({ settings: { contextTokenBudget: 10 } });
  // System and user text count together: 4 + 6 characters stay within 10, 4 + 7 make 11.
  expect(warnIfPromptOverBudget(ctx, "大纲评审", "你是编辑", "评审大纲！！")).toBe(false);
  expect(warnIfPromptOverBudget(ctx, "大纲评审", "你是编辑", "请你评审大纲！")).toBe(true);
  expect(notices[0]?.text).toMatch(/^大纲评审本次请求约 11 token，超出上下文预算 10：/);
});

test("a long breakdown ends in a sum", () => {
  const rows = [1, 2, 3, 4, 5, 6, 7].map((tokens) => ({ label: `项${tokens}`, tokens }));
  // Rows keep the order they came in, so the sixth and seventh are summed, 6 + 7 = 13, though they
  // are the largest.
  expect(formatTokenBreakdown(rows).split("\n").at(-1)).toBe("- 其余 2 项（项6、项7）合计：13 token");
});
