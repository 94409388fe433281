import { expect, test } from "vitest";
import { resolveChapterProfile } from "../rules/chapter-profiles.ts";
import { matchEmotionProfile, matchMechanismProfile } from "../rules/genre-registers.ts";
import { detectDarkTone, detectNoCp, isRealisticSetting } from "./genre-matching.ts";

test.each([
  ["", "力量向 / 爽文"],
  ["玄幻言情", "情感向"],
  ["悬疑言情", "情感向"],
  ["规则怪谈 民俗", "无限流 / 规则怪谈"],
  ["民俗 无限流", "民俗 / 志怪"],
  ["民俗怪谈", "民俗 / 志怪"],
  ["灵异", "民俗 / 志怪"],
  ["家族修仙", "群像 / 家族"],
  ["修仙家族", "群像 / 家族"],
  ["宗门", "力量向 / 爽文"],
  ["玄幻悬疑", "力量向 / 爽文"],
  ["科幻悬疑", "悬疑 / 推理"],
  ["都市奇幻悬疑", "悬疑 / 推理"],
  ["权谋", "历史 / 权谋"],
  ["科幻", "科幻 / 赛博"],
  ["都市职场", "现实 / 职场·校园"],
  ["都市异能职场", "力量向 / 爽文"],
  ["现实题材校园", "现实 / 职场·校园"],
  ["现实主义", "文学向 / 现实向"],
  ["修仙 种田", "力量向 / 爽文"],
  ["古代种田", "情感向"],
  ["三国种田", "历史 / 权谋"],
  ["星际种田", "科幻 / 赛博"],
  ["玄幻 无恋爱", "力量向 / 爽文"],
])("chapter profile of 「%s」: %s", (genre, label) => {
  expect(resolveChapterProfile(genre).label).toBe(label);
});

test("only an emotional book changes its profile when it has no couple", () => {
  expect(resolveChapterProfile("甜宠", "no-cp")).toMatchObject({ id: "emotion", label: "无 CP / 大女主" });
  expect(resolveChapterProfile("甜宠", "cp").label).toBe("情感向");
  expect(resolveChapterProfile("玄幻", "no-cp").label).toBe("力量向 / 爽文");
});

test.each([
  [undefined, undefined, undefined],
  ["古代言情 年代", "古代言情", undefined],
  ["年代 甜宠", "年代文", undefined],
  ["玄幻 种田", undefined, "xuanhuan"],
  ["都市 年代 种田", "年代文", "urban"],
  ["现言", "现代言情", undefined],
  ["现言脑洞", "现代言情", undefined],
  ["双女主", "现代言情", undefined],
  ["玄幻悬疑", undefined, "xuanhuan"],
  ["科幻悬疑", undefined, "suspense"],
  ["都市奇幻", undefined, "urban"],
  ["校园", undefined, "realistic"],
  ["校园异能", undefined, "urban"],
])("registers of 「%s」: %s, %s", (genre, emotion, mechanism) => {
  expect(matchEmotionProfile(genre)?.label).toBe(emotion);
  expect(matchMechanismProfile(genre)?.id).toBe(mechanism);
});

test.each([
  [["现代言情", "现言", "年代文", "都市职场", "民国"], true],
  [["", "悬疑", "古代言情", "都市修仙"], false],
  [["都市 灵气复苏", "都市超能", "都市科幻", "机甲 校园", "现代魔法", "都市长生"], false],
  [["都市异闻 / 悬疑", "都市怪谈", "现代捉鬼"], false],
])("real life: %j is %s", (genres, expected) => {
  expect(genres.map((genre) => isRealisticSetting(genre))).toEqual(genres.map(() => expected));
});

test("a genre text may itself rule out romance or ask for darkness", () => {
  expect(["玄幻 无CP", "玄幻 无 cp", "独狼流", "言情"].map((genre) => detectNoCp(genre))).toEqual([
    "no-cp",
    "no-cp",
    "no-cp",
    undefined,
  ]);
  expect(["黑暗玄幻", "灵异", "玄幻"].map((genre) => detectDarkTone(genre))).toEqual(["dark", "dark", undefined]);
});
