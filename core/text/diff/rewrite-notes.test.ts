/*
 * Runs each passage through `rewriteNotes` and `describeRewriteNotes` together, so the rows fix
 * both the thresholds and the wording shown to the author.
 */
import { expect, test } from "vitest";
import { describeRewriteNotes, type RewriteGuard, rewriteNotes } from "./rewrite-notes.ts";

// Sixteen characters exceed 1.5 × 10, but a gain of 6 stays below the 20 that growth also needs.
// From an empty text exactly 20 new characters are enough, and the ratio is 0 because there is no
// old length to divide by.
test.each<[string, string, string, RewriteGuard, string[]]>([
  ["only the white space differs", "夜深了。\n雨还在下。", "夜深了。雨还在下。", {}, ["未改动"]],
  ["grown by more than half", "字".repeat(100), "字".repeat(180), {}, ["可能新增内容（长度 1.8×）"]],
  ["a short passage may grow", "字".repeat(10), "字".repeat(16), {}, []],
  [
    "written from nothing",
    "",
    "一二三四五六七八九十".repeat(2),
    { names: ["一二三四五六七八九十一二三四五六七八九十"] },
    ["可能新增内容（长度 0×）"],
  ],
  ["two more pairs of quotation marks", "他走了。", "“走？”他问。“走。”", {}, ["新增了 2 处对白"]],
  ["one mark alone is no speech", "他走了。", "他走了”。", {}, []],
  ["a new name, without its parts", "他走了。", "陆远舟来了，是陆远舟！", {}, ["新出现：陆远舟"]],
  [
    "what else comes back is no name",
    "雨停以后他才出门，一路遇不到人，灯也灭了。",
    "他记得陆远舟。他记得很清楚，陆远舟没来。外面下雨，外面很冷。",
    {},
    ["新出现：陆远舟"],
  ],
  ["known from the text around", "他走了。", "陆远舟来了，是陆远舟！", { before: "陆远舟在门外" }, []],
  ["known from the book", "他走了。", "陆远舟来了，是陆远舟！", { names: ["陆远舟"] }, []],
])("%s", (_, old, rewritten, guard, notes) => {
  expect(describeRewriteNotes(rewriteNotes(old, rewritten, guard))).toEqual(notes);
});
