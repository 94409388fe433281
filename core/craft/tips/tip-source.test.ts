import { expect, test } from "vitest";
import { parseCraftTip, tipBody } from "./tip-source.ts";

test("a tip is read from its lines, whatever their order, line endings and colons", () => {
  const source =
    "正文一行。 \t\r\n\r\n\r\n\r\n## 打斗 \r\n触发词:打斗、 交手，;动手\r\n标签：  打斗\r\n题材：玄幻仙侠\r\n正文二行。\r\n";
  expect(parseCraftTip("fight", source)).toEqual({
    id: "fight",
    title: "打斗",
    tag: "打斗",
    triggers: ["打斗", "交手", "动手"],
    genres: ["玄幻仙侠"],
    body: "正文一行。\n\n正文二行。",
  });
});

test.each([
  ["a title", "标签：通用\n正文"],
  ["a tag", "## 标题\n标签： \n正文"],
  ["a body", "## 标题\n标签：通用\n触发词：\n"],
])("there is no tip without %s", (_, source) => {
  expect(parseCraftTip("x", source)).toBeUndefined();
});

test("a material as long as a book, with long runs of blanks, costs no more than its beginning", () => {
  expect(tipBody("正文。\n".repeat(1_000_000), /^分类/)).toHaveLength(799);
  expect(tipBody(`分类：资料\n首行${" ".repeat(1_000_000)}尾`, /^分类/)).toBe("首行");
});
