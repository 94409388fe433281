import { expect, test } from "vitest";
import { findOriginals } from "./listed-chapters.ts";
import type { OutlineChapter } from "./outline-model.ts";

/** "夜:进城 灯" has two chapters, the second without a plan. */
const chapters = (text: string): OutlineChapter[] =>
  text.split(" ").map((entry, at) => {
    const [title = "", summary = ""] = entry.split(":");
    return { index: at + 1, title: title.replace("章", "章 ").trim(), summary };
  });

/** The number of the old chapter that each listed one is, "-" for a new one; "?" behind one that may be another. */
function originals(before: string, listed: string, instruction?: string): string {
  const [old, now] = [chapters(before), chapters(listed)];
  const revision = { kept: [], removed: [], renamed: [], added: [], instruction, written: new Set([1, 2]) };
  const { originals: found, unclear } = findOriginals({ old, now }, revision);
  return now.map((chapter) => `${found.get(chapter)?.index ?? "-"}${unclear.includes(chapter) ? "?" : ""}`).join(" ");
}

const NIGHTS = "夜:一 夜:二 夜:三 夜:四";
const BARE = "第1章:一 第2章:二 第3章:三 第4章:四";

test.each([
  ["one of them, with a new plan", NIGHTS, "夜:新", "快一点", "1?"],
  ["one less", NIGHTS, "夜:甲 夜:乙 夜:丙", "快一点", "1? 2? 3?"],
  ["one more, perhaps in front of a text", NIGHTS, "夜:甲 夜:乙 夜:丙 夜:丁 夜:戊", "加一章", "1? 2? 3? 4? -?"],
  ["as many as before", NIGHTS, "夜:甲 夜:乙 夜:丙 夜:丁", "快一点", "1 2 3 4"],
  ["as many as before between two that are known", `灯:零 ${NIGHTS}`, "灯:零 夜:一 夜:新 夜:三", "快一点", "1 2 3 4"],
  ["a plan that only one has", NIGHTS, "夜:三", "快一点", "3"],
  ["its number before the title", NIGHTS, "第3章夜:新", "快一点", "3"],
  ["its number alone", BARE, "第3章:新", "快一点", "3"],
  ["a number alone, for one with a title", "甲:一 乙:二 丙:三", "第2章:新", "快一点", "2"],
  ["a number that a new one has, too", BARE, "第1章:一 第2章灯:新 第2章:改", "加一章灯", "1 - 2"],
  ["a number behind the last one", "灯:一 第2章:二", "第3章:新", "再加一章", "-"],
  ["a number beside the one that he names", BARE, "第4章:新", "第3章后面加一章", "1?"],
  ["numbers that only count the list", BARE, "第1章:一 第2章:三 第3章:新", "去掉一章", "1 3 4"],
  ["a number before another title", "甲:一 乙:二 丙:三", "第2章丁:新", "加一章丁", "-"],
  ["the one that he wants changed", NIGHTS, "夜:新", "第3章改成水路", "3"],
  ["all but the one that he wants gone", "夜:待补 夜:待补 夜:待补", "夜:待补 夜:待补", "第2章删掉", "1 3"],
  ["a count before the title", NIGHTS.replace("夜:二", "灯:二"), "4.灯:新", "快一点", "2"],
  ["two halves of the only one", "甲:一 夜:二 丙:三", "甲:一 夜:上 夜:下 丙:三", "夜拆成两章", "1 2 - 3"],
])(
  "which of several chapters with one title, or with none, a list means: %s",
  (_, before, listed, instruction, expected) => {
    expect(originals(before, listed, instruction)).toBe(expected);
  },
);

test.each([
  ["titles that nobody has", "甲:一 乙:二 丙:三", "子:甲 丑:乙 寅:丙", "- - -"],
  ["a title that only written ones have", NIGHTS, "灯:甲 夜:乙", "- -"],
  ["what is written, and new ones", BARE, "第1章:甲 第2章:乙 灯:丙", "1 2 -"],
  ["what may come behind the written ones, as one of them is missing", "甲 第2章", "丙:一 丁:二", "- -"],
  ["titles for all", "第1章 第2章", "丙:一 丁:二 戊:三", "- - -"],
])("a volume that is planned anew gives no text to %s", (_, before, listed, expected) => {
  expect(originals(before, listed)).toBe(expected);
});

test.each([
  ["between two that are listed", "第1章 乙", "甲:一 乙:二 丙:三", "1 2 -"],
  ["behind those that are listed", "甲 第2章", "甲:一 乙:二 丙:三", "1 2 -"],
])("in a volume that is planned anew a written chapter without a title gets one: %s", (_, before, listed, expected) => {
  expect(originals(before, listed)).toBe(expected);
});

const TOLD = "渡口:他赶早潮捡到一盏灯 债主:渔行的人上门逼债 盐田:账房每夜运走两车盐 断桥:木桥被人锯断他落水";
const RETOLD = ["潮灯:天没亮他赶早潮，捡到一盏怪灯", "血债:渔行的人堵上门来逼债", "夜车:原来账房每夜都运走两车盐"];
const TRIALS = "甲:他闯第一关打赢守关人拿到铜牌 乙:他闯第二关打赢守关人拿到铁牌 丙:他闯第三关打赢守关人拿到银牌";

test.each([
  ["and one more", TOLD, [...RETOLD, "桥下:木桥早被人锯断，他落水", "上岸:仇人在等他"], "1 2 3 4 -"],
  [
    "one of them beyond recognition",
    TOLD,
    [...RETOLD.with(1, "血债:父亲病了"), "桥下:木桥早被人锯断，他落水", "上岸:仇人"],
    "1 2 3 4 -",
  ],
  ["the last one beyond recognition", TOLD, [...RETOLD, "沉江:没有人回来", "上岸:仇人在等他"], "1 2 3 - -"],
  ["one alone, which may go on from there", TOLD, ["桥下:木桥被人锯断以后他落水"], "-"],
  [
    "new ones that are like all others",
    TRIALS,
    [
      "丁:他闯第四关打赢守关人拿到金牌",
      "戊:他闯第五关打赢守关人拿到铁牌",
      "己:他闯第六关打赢守关人拿到银牌",
      "庚:他闯第七关打赢守关人拿到玉牌",
    ],
    "- - - -",
  ],
])("chapters with new titles are known by what they tell: %s", (_, before, listed, expected) => {
  expect(originals(before, listed.join(" "), "都写得好一点，末尾加一章")).toBe(expected);
});
