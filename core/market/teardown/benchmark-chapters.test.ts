/*
 * Pins down how chapter files become a book in reading order, when a saved plan can be taken up
 * again, and how much of a chapter counts as sent. The chapters of every test come from a map of
 * path to text that goes through the real parser, so a change in parsing also shows in the tests
 * of plans and word counts.
 */
import { expect, test } from "vitest";
import { parseBenchmarkChapters, reuseSavedPicks, sentChapterWords } from "./benchmark-chapters.ts";
import type { SamplePicks } from "./sample-plan.ts";

const read = (files: Record<string, string>) =>
  parseBenchmarkChapters(Object.entries(files).map(([path, text]) => ({ path, text })));

test("chapters stand in the order in which a reader counts, blank files apart", () => {
  const chapters = read({
    "第10卷/1.md": "十",
    "第2卷/010.md": "乙",
    "第2卷/002-雨夜.md": "甲",
    "第2卷/003.md": " \n\r\n",
    "序.md": "序",
  });
  expect(chapters.map(({ source, volume }) => [source, volume])).toEqual([
    ["序.md", ""],
    ["第2卷/002-雨夜.md", "第2卷"],
    ["第2卷/010.md", "第2卷"],
    ["第10卷/1.md", "第10卷"],
  ]);
});

// The first row drops a byte order mark, CRLF and the chapter number. A second-level heading stays
// in the body, so the file's name gives the title there. A name that is nothing but a number
// leaves no title, and a number in Chinese numerals is kept.
test.each([
  ["a.md", "\uFEFF# 第12章 雨夜  \r\n\r\n正文\r\n", "雨夜", "正文"],
  ["001-修灯人.md", "## 第12章 雨夜\n正文", "修灯人", "## 第12章 雨夜\n正文"],
  ["第3回.md", "正文", "未命名", "正文"],
  ["a.md", "# 第一章 修灯人", "第一章 修灯人", ""],
])("title and text of %s with %j", (path, text, title, body) => {
  expect(read({ [path]: text })).toMatchObject([{ title, body }]);
});

test("a plan holds only for the book that it was made for", () => {
  const chapters = read({ "1.md": "# 甲\n一", "2.md": "# 乙\n二" });
  const pick = { index: 1, title: "乙", reason: "final", words: 1, tokens: 1, kept: false } as const;
  const plan: SamplePicks = {
    version: 1,
    bookTitle: "书",
    createdAt: "",
    totalChapters: 2,
    stage: "full",
    picks: [pick],
  };
  expect(reuseSavedPicks(plan, chapters)).toEqual([{ index: 1, reason: "final" }]);
  expect(reuseSavedPicks({ ...plan, picks: [{ ...pick, title: "丙" }] }, chapters)).toBeUndefined();
  expect(reuseSavedPicks(plan, chapters.slice(0, 1))).toBeUndefined();
});

test("only the words count that were sent", () => {
  const chapters = read({ "1.md": "# 甲\n一二三四", "2.md": "# 乙\n五六七八" });
  const picks = [0, 1].map((index) => ({ index, reason: "opening" }) as const);
  // The first block is 14 characters long and the gap 2, so the second starts at 16; the cut
  // leaves two of its four words.
  const sent = "## 第1章 甲\n\n一二三四\n\n## 第2章 乙\n\n五六";
  expect([...sentChapterWords(chapters, picks, sent)]).toEqual([
    [1, 4],
    [2, 2],
  ]);
});
