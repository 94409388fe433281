import { expect, test } from "vitest";
import { columnAtOffset, lineAtOffset } from "./positions.ts";
import { splitSentences } from "./sentences.ts";

test.each([
  ["closing marks stay with their sentence", "他说：“走。”她点头。", ["他说：“走。”", "她点头。"]],
  ["a run of end marks ends one sentence", "真的？！好……走", ["真的？！", "好……", "走"]],
  ["blanks around a sentence are no part of it", "　　无标点 　\n 二", ["无标点", "二"]],
  ["an ASCII full stop ends nothing", "v1.2 版", ["v1.2 版"]],
  ["no ending of a line makes a sentence of its own", "一。\r\n二。\r三", ["一。", "二。", "三"]],
])("sentences: %s", (_, text, sentences) => {
  expect(splitSentences(text).map(({ start, end }) => text.slice(start, end))).toEqual(sentences);
});

test("offsets become lines and characters, whatever ends the lines", () => {
  const text = "甲乙\r\n丙\r丁\n";
  const places = [0, 1, 4, 6, 7, 8].map((offset) => [lineAtOffset(text, offset), columnAtOffset(text, offset)]);
  expect(places).toEqual([
    [0, 0],
    [0, 1],
    [1, 0],
    [2, 0],
    [2, 1],
    [3, 0],
  ]);
  expect(lineAtOffset("甲", 0)).toBe(0);
});
