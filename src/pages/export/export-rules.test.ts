import { expect, test } from "vitest";
import { storylineTemplate } from "../../../core/project/bible/storyline.ts";
import { PLACEHOLDER_CHAPTER_SUMMARY } from "../../../core/project/outline/outline-model.ts";
import { utf8Length } from "../../../core/text/word-count.ts";
import { bodyParagraphs, chapterHeading, type ExportChapter } from "./chapter-text.ts";
import { type ExportRange, missingChapters, selectExportRange } from "./export-book.ts";
import { chapterExportFileName, sanitizeFileStem } from "./export-names.ts";
import { renderMarkdownBook, renderTxtBook } from "./plain-text.ts";
import { exportableDocText } from "./setting-documents.ts";

const chapter = (index: number, title: string, content: string, volume?: string): ExportChapter => ({
  index,
  title,
  content,
  words: content.length,
  ...(volume && { volume }),
});

test.each([
  ["风起", "第12章 风起"],
  [" 第十二章 风起 ", "第十二章 风起"],
  ["第一〇五章 雨", "第一〇五章 雨"],
  ["第一滴血", "第12章 第一滴血"],
  ["  ", "第12章"],
])("a chapter's heading carries its number once: %s", (title, heading) => {
  expect(chapterHeading({ index: 12, title })).toBe(heading);
});

test("blank lines are one break between scenes, and none at the beginning", () => {
  expect(bodyParagraphs("\r\n \r\n　　甲。  \r\n乙\r\n\r\n　\r\n\r\n丙\n\n")).toEqual(["　　甲。", "乙", "", "丙"]);
});

test("a book as plain text and as Markdown", () => {
  const chapters = [chapter(1, "开端", "\n甲\r\n乙\n\n", "第一卷"), chapter(2, "", " \n")];
  expect(renderTxtBook(" ", chapters)).toBe("未命名\n\n第1章 开端\n\n甲\n乙\n\n第2章\n");
  expect(renderMarkdownBook("雨夜", chapters)).toBe("# 雨夜\n\n## 第一卷\n\n### 第1章 开端\n\n甲\n乙\n\n### 第2章\n");
});

test.each<[ExportRange, number[], number]>([
  ["all", [12_000, 10], 2],
  ["first3", [1, 1, 1, 1], 3],
  ["first10k", [12_000, 10], 1],
  ["first10k", [4000, 6000, 10], 2],
  ["first10k", [4000, 5000], 2],
])("range %s of chapters with %j words", (range, words, count) => {
  const chapters = words.map((length, at) => ({ ...chapter(at + 1, "", ""), words: length }));
  expect(selectExportRange(chapters, range)).toEqual(chapters.slice(0, count));
});

test("chapters without a text are missed between the written ones, not behind them", () => {
  const written = [1, 3, 6].map((index) => chapter(index, "", ""));
  expect(missingChapters(written)).toEqual([2, 4, 5]);
});

test("names of files that every system can write", () => {
  expect(["  ..书/名  ", "甲\t乙", "..", "a:b?"].map(sanitizeFileStem)).toEqual(["书名", "甲乙", "未命名", "ab"]);
  // The cut doesn't go through a character.
  expect(sanitizeFileStem(`${"书".repeat(59)}😀`)).toBe("书".repeat(59));
  expect(chapterExportFileName(7, "归 来.", "txt")).toBe("第007章-归来.txt");
  expect(chapterExportFileName(1005, " ", "txt")).toBe("第1005章.txt");
  const long = chapterExportFileName(1, "长".repeat(100), "docx");
  expect([utf8Length(long) <= 240, long.endsWith("长.docx")]).toEqual([true, true]);
});

test.each([
  ["a story line that nobody has filled in", storylineTemplate(), ""],
  ["empty fields", "# 人物设定\n\n## 主角\n\n- 姓名：\n- 身份：\n", ""],
  ["an outline of one hint", `# 雨夜\n\n### 待生成 <!-- cid:aaaaaaaa -->\n\n${PLACEHOLDER_CHAPTER_SUMMARY}\n`, ""],
  [
    "hints beside what the author wrote",
    "\uFEFF## 结局\r\n\r\n（结局落点：主角的最终选择与代价，主要伏笔如何兑现）\r\n\r\n## 主线梗概 <!-- cid:aaaaaaaa -->\r\n\r\n进城。\r\n",
    "## 结局\n\n## 主线梗概\n\n进城。",
  ],
])("what an editor reads of a document: %s", (_, text, expected) => {
  expect(exportableDocText(text)).toBe(expected);
});
