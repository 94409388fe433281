/*
 * Checks the in-memory request traces through their exported functions: the limit per book,
 * updates to a held trace, and the split of a planning request into rows. The stores outlive a
 * single test, so the tests use different book names to keep their entries apart.
 */
import { expect, test } from "vitest";
import { onProjectChanged } from "../../../src/platform/change-notification.ts";
import {
  type ContextSnapshot,
  getGenerationTrace,
  listGenerationTraces,
  recordGenerationTrace,
  traceWriteAssist,
  updateGenerationTrace,
} from "./generation-traces.ts";

const snapshot = (chapterKey: string): ContextSnapshot => ({
  chapterKey,
  chapterIndex: 5,
  chapterTitle: "雨夜",
  mode: "write",
  startedAt: 0,
  status: "generating",
  estimatedTokens: 10,
  includedRecentChapters: 2,
  parts: [{ key: "world", label: "世界观设定", layer: "fixed", tokens: 10, injected: true, text: "海上有灯" }],
});

const usage = { promptTokens: 12, completionTokens: 3, totalTokens: 15, cachedTokens: 0, reasoningTokens: 0 };

test("each book keeps the latest requests of its own", () => {
  recordGenerationTrace("甲", snapshot("idx-5"));
  expect(getGenerationTrace("乙", "idx-5")).toBeUndefined();
  // With idx-5 these 29 fill the 30 places exactly, so nothing is dropped yet.
  for (let i = 1; i < 30; i++) recordGenerationTrace("甲", snapshot(`ch${i}`));
  // Recorded anew, it is no longer the oldest.
  recordGenerationTrace("甲", snapshot("idx-5"));
  // The 31st key pushes out ch1, by now the oldest. Listing must also make this name an own
  // property: a plain assignment would set the prototype instead, and the count would be 29.
  recordGenerationTrace("甲", snapshot("__proto__"));
  expect(Object.keys(listGenerationTraces("甲"))).toHaveLength(30);
  expect([getGenerationTrace("甲", "ch1"), getGenerationTrace("甲", "idx-5")?.chapterTitle]).toEqual([
    undefined,
    "雨夜",
  ]);
});

test("a failure is forgotten when the author took the text up again, and summaries carry no texts", () => {
  recordGenerationTrace("丙", snapshot("idx-5"));
  let changes = 0;
  const subscription = onProjectChanged(() => changes++);
  updateGenerationTrace("丙", "idx-5", "failed", usage, "生成失败：断网");
  expect(getGenerationTrace("丙", "idx-5")).toMatchObject({ status: "failed", error: "生成失败：断网" });
  updateGenerationTrace("丙", "idx-5", "accepted");
  // Nothing is held under idx-6, so this returns before it notifies, and the count stays at 2.
  updateGenerationTrace("丙", "idx-6", "accepted");
  subscription.dispose();
  expect(changes).toBe(2);
  const [summary] = Object.values(listGenerationTraces("丙"));
  // The second update passed no usage, so the counts from the failed attempt are still there.
  expect(summary).toMatchObject({
    status: "accepted",
    actualUsage: { promptTokens: 12, completionTokens: 3 },
    parts: [{ key: "world", hasText: true }],
  });
  expect(JSON.stringify(summary)).not.toMatch(/error|海上有灯/);
});

test("a plan's rows add up to what was sent, with the book's own text told apart", () => {
  traceWriteAssist("丁", {
    key: "outline",
    title: "全书",
    system: "设定",
    user: "已写：雨夜。期待",
    writtenText: "雨夜。",
  });
  const rows = () => getGenerationTrace("丁", "outline")?.parts.map(({ key, tokens, note }) => [key, tokens, note]);
  // The user text is 8 tokens and contains the 3 written ones, which leaves 5. The rows sum to 10,
  // as do system and user.
  expect(rows()).toEqual([
    ["system", 2, undefined],
    ["written", 3, ""],
    ["user", 5, undefined],
  ]);
  traceWriteAssist("丁", {
    key: "outline",
    title: "全书",
    system: "设定",
    user: "安排",
    writtenText: " ",
    expectationText: "标题\n- 甲\n- 乙",
  });
  // 2 - 0 - 6 would be negative, so the user row stops at 0. The heading line isn't counted among
  // the 2 entries.
  expect(rows()).toEqual([
    ["system", 2, undefined],
    ["written", 0, "这本书还没有已写正文，不注入"],
    ["expectations", 6, "2 条"],
    ["user", 0, undefined],
  ]);
});
