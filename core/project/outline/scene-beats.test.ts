import { expect, test } from "vitest";
import {
  fillBeatWords,
  foreshadowMarkerLines,
  formatBeatLine,
  parseBeat,
  parseForeshadowMarkers,
  splitChapterSummary,
} from "./scene-beats.ts";

const LINE = "- 节拍：雨夜闯关 ｜ 目标：出城 ｜ 冲突：城门落锁 ｜ 结果：翻墙而出 ｜ 约700字 ｜ 爽点";

test("a beat line reads into its fields and is written back the same", () => {
  const [beat] = splitChapterSummary(LINE).beats;
  expect(beat).toMatchObject({ text: "雨夜闯关", goal: "出城", conflict: "城门落锁", words: 700, isClimax: true });
  expect(beat && formatBeatLine(beat)).toBe(LINE);
});

test.each([
  ["a goal given twice", "目标：出城｜目标：出城", { goal: "出城", text: "目标：出城" }],
  ["an empty field may still be filled", "目标：｜目标：出城", { goal: "出城", text: "" }],
  ["words in numerals", "约八百字", { text: "约八百字" }],
  ["words under a label", "字数: 800 | 900字", { words: 800, text: "900字" }],
  ["marks", "【爽点】｜低谷｜爽点！", { isClimax: true, isLow: true, text: "爽点！" }],
  [
    "foreshadowing, once",
    "伏笔：埋玉佩、收旧账｜伏笔：埋甲",
    { foreshadowPlant: ["玉佩"], foreshadowResolve: ["旧账"], text: "伏笔：埋甲" },
  ],
])("beat parts: %s", (_, content, expected) => expect(parseBeat(content)).toMatchObject(expected));

test.each([
  ["埋内鬼身份 ｜ 收父亲的信", ["内鬼身份"], ["父亲的信"], []],
  ["埋甲、乙、收丙", ["甲", "乙"], ["丙"], []],
  ["埋甲 ｜", ["甲"], [], []],
  ["无/埋", [], [], ["无", "埋"]],
])("foreshadow markers: %s", (text, plant, resolve, stray) =>
  expect(parseForeshadowMarkers(text)).toEqual({ plant, resolve, stray }),
);

test("prose keeps every line that is neither a beat nor a sound marker", () => {
  const prose = ["林舟进城。", "- 伏笔：无", "- 伏笔：埋", "+ 节拍：加号", "节拍：没有列表号"];
  const markers = ["- 伏笔：埋玉佩", " 2) 伏笔: 收旧账"];
  const [first = "", ...rest] = prose;
  const summary = [first, "1、节拍2：甲", ...markers, "* 节拍：乙", ...rest].join("\n");
  expect(splitChapterSummary(summary)).toMatchObject({
    prose: prose.join("\n"),
    beats: [{ text: "甲" }, { text: "乙" }],
    foreshadow: { plant: ["玉佩"], resolve: ["旧账"] },
  });
  expect(foreshadowMarkerLines(summary)).toEqual(markers);
  expect(splitChapterSummary("\n林舟进城。\n").prose).toBe("\n林舟进城。\n");
});

test.each([
  [[700, undefined, undefined, undefined], 3000, [700, 767, 767, 766]],
  [[700, undefined, undefined, undefined], 500, [700, 0, 0, 0]],
  [[700, 800], 3000, [700, 800]],
  [[], 3000, []],
])("word budgets of %j for %i words", (words, target, budgets) =>
  expect(
    fillBeatWords(
      words.map((value) => ({ words: value })),
      target,
    ),
  ).toEqual(budgets),
);
