/*
 * Pins the window of recent chapters between its floor and its cap.
 */
import { expect, test } from "vitest";
import { recentChapterWindow } from "./context-limits.ts";

// At 2500 tokens a chapter, 64,000 pays for 25, cut to 20; 6000 pays for 2, raised to 3.
test.each([
  [64_000, 20],
  [25_000, 10],
  [6000, 3],
])("a budget of %i tokens allows %i recent chapters, and never fewer than set", (contextTokenBudget, count) => {
  expect(recentChapterWindow({ recentChapterCount: 3, contextTokenBudget })).toBe(count);
});
