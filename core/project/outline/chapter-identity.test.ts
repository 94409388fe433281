import { expect, test } from "vitest";
import { randomFrom } from "../../../testing/random.ts";
import { type ChapterSigns, haveSamePlan, inheritIds, pairChapters } from "./chapter-identity.ts";

/** "b夜:进城" has the id b, the title 夜 and the plan 进城. */
function chapters(text: string): ChapterSigns[] {
  return text.split(" ").flatMap((entry) => {
    const [, id = "", title = "", summary = ""] = /^([a-z]?)([^:]*):?(.*)$/s.exec(entry) ?? [];
    return entry ? [{ id: id.repeat(8), title, summary }] : [];
  });
}

/** Volumes are parted by "|". The old chapters have the ids a, b, c … in the order of the book. */
function stretches(before: string, after: string) {
  const volumes = after.split("|").map((text) => text.trim());
  let count = 0;
  return before.split("|").map((text, at) => {
    const old = chapters(text.trim());
    for (const chapter of old) chapter.id = String.fromCharCode(97 + count++).repeat(8);
    return { old, now: chapters(volumes[at] ?? "") };
  });
}

function pairsOf(before: string, after: string, options: { byPlace: boolean }): string {
  const book = stretches(before, after);
  const pairs = pairChapters(book, options);
  return book.map(({ now }) => now.map((chapter) => pairs.get(chapter)?.id?.[0] ?? "-").join(" ")).join(" | ");
}

test.each([
  ["one dropped, one new elsewhere", "甲 乙 丙 丁 戊 己", "甲 乙 新 丙 丁 己", "a b - c d f"],
  ["one dropped in front, one new at the end", "甲 乙 丙", "乙 丙 新", "b c -"],
  [
    "one dropped, one new at the end, and all plans alike",
    "甲:林舟打赢赵虎 乙:林舟打赢柳青 丙:林舟打赢阴九",
    "甲:林舟打赢赵虎 丙:林舟打赢阴九 丁:林舟打赢秦岳",
    "a c -",
  ],
  ["a new title and a new plan in the same place", "甲:一 乙:二 丙:三", "甲:一 丁:四 丙:三", "a b c"],
  ["the places before and behind have changed, too", "开端:一 追兵:二 翻墙:三", "翻墙:四 新:五 开端:六", "c b a"],
  ["more chapters in a place than there were", "甲 乙:二 丙", "甲 丁:四 戊:五 丙", "a b - c"],
  ["all of one title, the second dropped", "未命名:进城 未命名:遇敌 未命名:翻墙", "未命名:进城 未命名:翻墙", "a c"],
  ["a title that comes twice, its plan moved", "夜袭:客栈 灯 夜袭:山寨", "灯 夜袭:山寨 渡河", "b c -"],
  ["a title that one was found by says nothing of the next", "夜:客栈 灯 夜:山寨", "灯 夜:山寨 夜:渡口", "b c -"],
  ["a title that comes twice, with new plans elsewhere", "夜:一 甲 乙 夜:二", "甲 夜:三 乙 夜:四", "b a c d"],
  ["other quotes in an imported title", "“甲” 乙 丙", '乙 "甲" 新 丙', "b a - c"],
  ["nothing but numbers", "第1章:进城 第2章:翻墙", "第1章:进城 第2章:遇敌 第3章:翻墙", "a - b"],
  ["a new one among mere numbers", "第1章 第2章 第3章", "第1章:进城 第2章疑:遇敌 第3章:翻墙 第4章:出城", "a - b c"],
  ["a new one before a title that comes twice", "甲 夜 乙 夜", "甲:一 疑:二 夜:三 乙:四 夜:五", "a - b c d"],
  [
    "a title that comes twice, and the one between them moved",
    "甲 夜 乙 夜 丙",
    "甲 乙:一 夜:二 夜:三 丙",
    "a c b d e",
  ],
  [
    "a plan that others have, too",
    "开端:待补 追兵:待补 翻墙:待补",
    "开端:待补 追兵:进城 渡口:待补 翻墙:待补",
    "a b - c",
  ],
  [
    "one with a plan that others have dropped, a new one elsewhere",
    "甲:待补 乙:待补 丙:待补",
    "甲:待补 丙:待补 新:待补",
    "a c -",
  ],
  ["a plan without the note below it", "夜:进城 夜:翻墙\n>马是借的 夜:出城", "夜:进城 夜:出城 灯:翻墙", "a c b"],
  [
    "titles changed places, and a note was left out",
    "夜:林舟混进城里\n写雨 灯:官兵追到渡口\n慢一点",
    "灯:林舟混进城里 夜:官兵追到渡口",
    "a b",
  ],
  [
    "places and titles changed, the plans told anew",
    "夜:林舟混进城里 灯:官兵追到渡口 桥:船翻了",
    "渡:官兵连夜追到渡口 城:林舟趁夜混进城里 桥:船翻了",
    "b a c",
  ],
  [
    "the same around one that stays",
    "夜:林舟混进城里 桥:船翻了 灯:官兵追到渡口",
    "渡:官兵连夜追到渡口 桥:船翻了 城:林舟趁夜混进城里",
    "c b a",
  ],
  ["neither titles nor plans", "第1章 第2章 第3章", "第1章 第2章", "a b"],
  ["a number in another form", "第一百零三章夜宴:一 ：灯:二", "灯:三 夜宴:四", "b a"],
  ["into another volume", "甲 乙 | 丙", "甲 | 乙 丙", "a | b c"],
  ["the same titles in each volume", "夜:一 灯:二 | 夜:三 灯:四", "夜:五 灯:六 | 夜:七 灯:八", "a b | c d"],
  ["a place is one of its own volume", "甲 乙:二 | 丙", "甲 | 丙 新", "a | c -"],
  ["a copy in front, typed over", "追兵:被追", "a渡口:船没来 a追兵:被追", "- a"],
  ["an id that none of them had", "甲:一 乙:二", "x乙:二 甲:一", "- a"],
])("after a new plan each chapter is the one it was: %s", (_, before, after, expected) => {
  expect(pairsOf(before, after, { byPlace: true })).toBe(expected);
});

test.each([
  ["a new title and a new plan", "甲:一 乙:二 丙:三", "甲:一 丁:四 丙:三", "a - c"],
  ["a number is no title", "第一百零一章:进城 第一百零二章:翻墙", "第一百零一章:遇敌 第一百零二章:进城", "- a"],
  ["chapters that can't be told apart", "夜 夜 灯", "灯 夜 夜", "c a b"],
  ["a scene more", "夜:进城 夜:出城", "夜:出城\n-\u3000节拍：翻墙 夜:进城", "b a"],
])("what the author types takes no other chapter's place: %s", (_, before, after, expected) => {
  expect(pairsOf(before, after, { byPlace: false })).toBe(expected);
});

test.each([
  ["a single character above the plan", "雨。\n林舟混进城里。", "船翻了。"],
  ["a name above a plan in numbered points", "视角：林舟\n1. 混进城里\n2. 投店", "视角：林舟\n1. 翻出城墙\n2. 渡河"],
  ["a name above a plan in points", "视角：林舟\n- 混进城里\n- 投店", "视角：林舟\n- 翻出城墙\n- 渡河"],
])("two chapters are told apart by what happens: %s", (_, one, other) => {
  expect(haveSamePlan({ title: "", summary: one }, { title: "", summary: other })).toBe(false);
});

test("wherever a new chapter comes in, all others stay what they were", () => {
  const random = randomFrom(1);
  for (let round = 0; round < 500; round++) {
    const titles = ["未命名", "第1章", "夜", "灯", `甲${round}`].slice(random(5));
    const isPlanned = random(4) > 0;
    const same = new Map<ChapterSigns, ChapterSigns>();
    const book = Array.from({ length: 1 + random(3) }, (_, volume) => {
      const old = Array.from({ length: 1 + random(6) }, (_, at) => ({
        id: `${volume}${at}`,
        title: titles[random(titles.length)] ?? "",
        summary: random(3) ? "" : `计划${volume}${at}`,
      }));
      const now = old.map(({ id, title, summary }) => ({
        title,
        summary: summary || (isPlanned ? `新计划${id}` : ""),
      }));
      for (const [at, chapter] of now.entries()) same.set(chapter, old[at] ?? chapter);
      return { old, now };
    });
    const { now = [] } = book[random(book.length)] ?? {};
    now.splice(random(now.length + 1), 0, { title: "船主起疑", summary: "他数了数箱子" });
    const idsBy = (pairs: ReadonlyMap<ChapterSigns, ChapterSigns>) =>
      book.map((volume) => volume.now.map((chapter) => pairs.get(chapter)?.id));
    expect(idsBy(pairChapters(book, { byPlace: true })), JSON.stringify(book)).toEqual(idsBy(same));
  }
});

test("no two chapters get one id, and one that was drawn a moment ago stays", () => {
  const [a, b, x] = ["a", "b", "x"].map((id) => id.repeat(8));
  const now = chapters("b甲 x新 b乙 丙");
  const old = [
    { title: "甲", id: a },
    { title: "乙", id: b },
    { title: "丁", id: b },
  ];
  const newId = (used: Iterable<string>) => ["cccccccc", "dddddddd"].find((id) => ![...used].includes(id)) ?? "";
  inheritIds([{ old, now }], { used: ["cccccccc"], newId });
  expect(now.map(({ id }) => id)).toEqual([a, x, b, "dddddddd"]);
});
