import { expect, test } from "vitest";
import { parseChineseNumber } from "./chinese-number.ts";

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
  [" 120 ", 120],
  ["", null],
  ["1十", null],
  ["十二章", null],
])("%s is %s", (text, number) => expect(parseChineseNumber(text)).toBe(number));
