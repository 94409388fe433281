import { expect, test } from "vitest";
import { createTestContext } from "../../testing/test-context.ts";
import { confirmDegenerationGate } from "./degeneration-gate.ts";

const CHAPTER = [
  "雨下了一整夜，到天亮也没有停的意思。",
  "林舟把斗笠压低，沿着城墙根往东走。",
  "墙上贴着三行字：",
  "【其余人等，不得入城。】",
  "“站住。”",
  "他没有站住，身后的脚步声不紧不慢。",
  "沈清站在巷口，撑着一把破了边的油纸伞。",
  "城楼上响起一声梆子，她的脸色变了。",
];
const REVISED = CHAPTER.with(1, "林舟压低斗笠，沿着城墙根走。");

/** The first line that the author was asked about. */
async function askedAbout(lines: readonly string[], before: readonly string[] = CHAPTER): Promise<string | undefined> {
  const { context, author } = await createTestContext({ answers: ["返回修改（先不存）"] });
  const mayBeSaved = await confirmDegenerationGate(context, 2, lines.join("\n\n"), before.join("\n\n"));
  expect(mayBeSaved).toBe(author.questions.length === 0);
  return /行 .*：(.*)/.exec(author.questions[0]?.text ?? "")?.[1];
}

test.each([
  ["three quarters of it", [...REVISED.slice(0, 6), "（其余段落保持不变）"]],
  ["its beginning", [...REVISED.slice(0, 3), "（从“站住”开始的内容没有改动，此处省略）"]],
  ["a word of praise", ["写得很好，我看不用动。"]],
  ["the one paragraph that changed", ["雨下了一整夜，天亮了也没有停，街上的水漫过了鞋面。"]],
  ["no mistakes", ["全文通读后未发现明显的错别字，标点使用也较为讲究，可以直接发布。"]],
  ["corrections", ["第1段：“一整页”应为“一整夜”。", "第7段：“油低伞”应为“油纸伞”。"]],
  ["advice", ["这一章节奏不错，有两点建议：", "**1. 开头**", "雨可以写得更具体。", "**2. 对白**", "可以再冷一点。"]],
])("in place of a chapter comes %s: the author is asked", async (_, lines) => {
  expect(lines).toContainEqual(expect.stringContaining((await askedAbout(lines)) ?? "?"));
});

const GAME = [...CHAPTER.slice(0, 4), "1. 灯灭了，站着别动。", "2. 听见有人叫你，不要回头。", ...CHAPTER.slice(4)];

test.each([
  ["a new version", REVISED, CHAPTER],
  [
    "half as long",
    ["雨下了一夜。", "林舟沿着城墙走。", "【其余人等，不得入城。】", "沈清撑着破伞站在巷口，梆子响了。"],
    CHAPTER,
  ],
  ["without its end", REVISED.slice(0, 5), CHAPTER],
  ["a shorter list", [...GAME.slice(0, 3), "1. 灯灭了别动。", "2. 有人叫你，别回头。", "沈清站在巷口。"], GAME],
  ["a list more", [...REVISED, "伞柄上刻着字：", "1. 不进城。", "2. 不点灯。"], CHAPTER],
])("a chapter that is revised brings no question: %s", async (_, lines, before) => {
  expect(await askedAbout(lines, before)).toBeUndefined();
});
