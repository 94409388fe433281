import { expect, test } from "vitest";
import { randomFrom } from "../../testing/random.ts";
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
  ["a line changed", [...STORY.with(1, "他摸出铜钱。"), REMARK], false],
  ["two paragraphs in one", ["雨下了一夜。林舟站在墙下。", ...STORY.slice(2), REMARK], false],
  [
    "each line shorter",
    ["下了一夜。", "林舟站着。", "贴着画像。", "瘦马在门口。", "钻进后院。", "还有余温。", REMARK],
    false,
  ],
  ["a line cut out, and no word on it", STORY.slice(0, -1), false],
  ["the end left out", [...STORY.with(1, "他摸出铜钱。").slice(0, -1), REMARK], true],
  ["the middle left out", [...STORY.slice(0, 2), "（从“街角”到“客栈门口”保持不变）", ...STORY.slice(4)], true],
  ["half of it", STORY.slice(3), true],
])("a text with %s is only a part of it: %s", (_, lines, isPart) => {
  expect(isPartOf(STORY.join("\n\n"), lines.join("\n\n"))).toBe(isPart);
});

test("a part of a long chapter is known for one though every line was touched", () => {
  const random = randomFrom(47);
  const words = [..."雨城墙门灯火马刀酒人手眼风山水船桥夜路声天地日月金木土石花草鸟鱼虫雪云雷东西南北"];
  const lines = Array.from({ length: 300 }, () =>
    Array.from({ length: 20 }, () => words[random(words.length)]).join(""),
  );
  const touched = lines.map((line) => `${line.slice(0, 9)}，${line.slice(11)}`);
  expect(isPartOf(lines.join("\n"), [...touched, REMARK].join("\n"))).toBe(false);
  expect(isPartOf(lines.join("\n"), [...touched.slice(0, 200), REMARK].join("\n"))).toBe(true);
});
