import { expect, test } from "vitest";
import { isPartOf } from "./text-overlap.ts";

const STORY = [
  "雨下了一夜。",
  "林舟站在墙下。",
  "街角贴着画像。",
  "瘦马拴在客栈门口。",
  "他钻进后院。",
  "灶膛还有余温。",
];
const REMARK = "（其余段落保持不变）";

test.each([
  ["a line changed", STORY.with(1, "他摸出铜钱。"), false],
  ["each line shorter", ["下了一夜。", "林舟站着。", "贴着画像。", "瘦马在门口。", "钻进后院。", "还有余温。"], false],
  ["the end left out", STORY.with(1, "他摸出铜钱。").slice(0, -1), true],
  ["half of it", STORY.slice(3), true],
])("a text with %s is only a part of it: %s", (_, lines, isPart) => {
  expect(isPartOf(STORY.join("\n\n"), [...lines, REMARK].join("\n\n"))).toBe(isPart);
});
