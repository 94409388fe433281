import { expect, test } from "vitest";
import { premiseFieldOf } from "../../project/bible/premise.ts";
import { payoffPeakName, payoffUnitName, sellingPointHeading } from "./genre-terms.ts";

test.each([
  ["", "卖点（金手指）", "爽点", "爽点"],
  ["甜宠", "卖点（情感钩子）", "情绪兑现", "情绪高点"],
  ["古言", "卖点（情感钩子）", "情绪兑现", "情绪高点"],
  ["年代", "卖点（核心卖点）", "情绪兑现", "情绪高点"],
  ["悬疑", "卖点（核心悬念）", "信息兑现", "兑现点"],
  ["规则怪谈", "卖点（核心规则）", "规则兑现", "规则兑现"],
  ["民俗", "卖点（民俗 / 规矩）", "规矩兑现", "规矩落点"],
  ["历史", "卖点（核心看点）", "局势兑现", "局势兑现"],
  ["群像", "卖点（群像 / 势力）", "势力变动", "势力推进"],
  ["严肃文学", "卖点（核心张力）", "情境推进", "情境高点"],
  ["科幻", "卖点（核心设定）", "未知推进", "未知推进"],
  ["职场", "卖点（核心看点）", "处境兑现", "处境兑现"],
])("terms of 「%s」, whose heading a premise reads as its hook", (genre, heading, unit, peak) => {
  expect([sellingPointHeading(genre), payoffUnitName(genre), payoffPeakName(genre)]).toEqual([heading, unit, peak]);
  expect(premiseFieldOf(heading)).toBe("hook");
});
