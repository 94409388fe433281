/*
 * Checks findNameNearMisses on short Chinese sentences, with a table row for each rule about what
 * counts as a slip. A row gives the known names, a text and the misses expected from it. No
 * options are passed, so names under three characters are left out and at most eight misses come
 * back.
 */
import { expect, test } from "vitest";
import { findNameNearMisses } from "./near-misses.ts";

test.each<[string, string[], string, string[]]>([
  ["one later character differs", ["陆远舟"], "陆远州到了，陆远州没说话。", ["陆远州→陆远舟 ×2"]],
  ["the name itself is no miss", ["陆远舟"], "陆远舟到了。", []],
  ["another known name is no miss", ["陆远舟", "陆远山"], "陆远山到了。", []],
  ["another family name is somebody else", ["陆远舟"], "李远舟到了。", []],
  ["two characters are too few to tell", ["林青"], "林清到了。", []],
  [
    "somebody with a shorter name is no misspelling of a longer one",
    ["林青", "林青云"],
    "林青说走。林清云没动。",
    ["林清云→林青云 ×1"],
  ],
  ["nor is a form of address", ["林小雨", "陈先河"], "林小姐请坐，陈先生也请。林小语没动。", ["林小语→林小雨 ×1"]],
  ["a slip may be a word", ["顾清鸣"], "顾清明到了。", ["顾清明→顾清鸣 ×1"]],
  ["the text goes on with another word", ["方鸿渐"], "她跟方家渐渐隔离了。", []],
  ["another word begins, but the slip is a common one", ["沈清秋"], "沈青秋天天来。", ["沈青秋→沈清秋 ×1"]],
  [
    "somebody's house, or the beginning of a name",
    ["慕容雪", "安宁宁"],
    "慕容家到了安宁的夜里。慕容血没动。",
    ["慕容血→慕容雪 ×1"],
  ],
  ["at the very end", ["甲乙丙"], "来的是甲乙丁", ["甲乙丁→甲乙丙 ×1"]],
  ["a mark inside is no name", ["陆远舟"], "陆远，他到了。", []],
  [
    "the most frequent one comes first",
    ["陆远舟", "沈如霜"],
    "陆远州。沈如双，沈如双。",
    ["沈如双→沈如霜 ×2", "陆远州→陆远舟 ×1"],
  ],
])("%s", (_, names, text, expected) => {
  // Each miss becomes one short string, so a failing row shows the slip, the name and the count at
  // once.
  const misses = findNameNearMisses(names, text).map((miss) => `${miss.found}→${miss.expected} ×${miss.count}`);
  // The order is compared too, which the row about the most frequent miss depends on.
  expect(misses).toEqual(expected);
});
