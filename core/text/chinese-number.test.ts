/*
 * Checks numerals read as whole numbers and as amounts.
 */
import { expect, test } from "vitest";
import { parseChineseAmount, parseChineseNumber } from "./chinese-number.ts";

test.each([
  ["十二", 12],
  ["二十", 20],
  ["一百零五", 105],
  ["一千〇五", 1005],
  ["两千", 2000],
  ["三百五", 305],
  ["两万三千", 23000],
  ["十二万", 120000],
  ["零", 0],
  ["一〇五", 105],
  ["一二三", 123],
  [" 120 ", 120],
  ["", null],
  ["1十", null],
  ["十二章", null],
])("%s is %s", (text, number) => expect(parseChineseNumber(text)).toBe(number));

// 三四 is cut to 四, while 十七八 is read whole: 八 replaces 七, and 10 + 8 gives 18.
test("three or four days are no 34", () => {
  expect(["三四", "一二〇", "十七八", "两"].map(parseChineseAmount)).toEqual([4, 120, 18, 2]);
});
