import { expect, test } from "vitest";
import { generatedDocument } from "./generated-document.ts";
import { listItem, withPlainMark } from "./list-marks.ts";

test.each([
  ["3）3.5 倍的代价", "3.5 倍的代价"],
  ["（2）玉佩", "玉佩"],
  ["①、玉佩", "玉佩"],
  ["1、3 章之内付出代价", "3 章之内付出代价"],
  ["2012 年冬，大雪", undefined],
  ["1.5 倍的工钱", undefined],
  ["---", undefined],
])("%s", (line, text) => {
  expect(listItem(line)).toBe(text);
});

test("what only looks like a mark stays", () => {
  for (const line of ["①号楼的灯亮着", "7、8 个人冲了进来", "（一）夜雨", "**1.** 灯", "-5 度", "**林舟**"]) {
    expect(withPlainMark(line)).toBe(line);
  }
});

test("in a document a list within a list stays one", () => {
  const text = "## 势力\n\n1. 朝廷\n（1）御史台\n（2）内库\n2. 江湖";
  expect(generatedDocument(text)).toBe(text);
});
