import { expect, test } from "vitest";
import { wordFinder } from "./word-finder.ts";

test("a word is found exactly where the text contains it", () => {
  const text = "林青把𠮷野的密信藏进袖中。\n";
  const contains = wordFinder(text);
  const words = [
    "",
    "林",
    "瑶",
    "林青",
    "青把",
    "密信",
    "信密",
    "密信藏在",
    "林青把𠮷野的密信藏进袖中。\n",
    "𠮷野",
    "𠮶野",
    "。\n",
    "。林",
  ];
  expect(words.filter(contains)).toEqual(words.filter((word) => text.includes(word)));
  expect(["", "林", "林青"].filter(wordFinder(""))).toEqual([""]);
});
