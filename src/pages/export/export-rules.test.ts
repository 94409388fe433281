/*
 * Checks the rules that decide what an exported book says and what its files are called: headings,
 * paragraphs, ranges, gaps, names, unsaved texts, tags and setting documents. The functions are
 * called directly with small chapters and texts made here, so no store, page or finished file is
 * involved. Most rules are tables of cases, where a neighbouring case shows the limit of the rule.
 * Changing an expected value therefore means changing what authors and editors get.
 */
import { expect, test } from "vitest";
import type { Premise } from "../../../core/project/bible/premise.ts";
import { storylineTemplate } from "../../../core/project/bible/storyline.ts";
import { PLACEHOLDER_CHAPTER_SUMMARY } from "../../../core/project/outline/outline-model.ts";
import type { UnsavedTexts } from "../../../core/studio/writing/drafts.ts";
import { namePlaces } from "../../../core/text/unsaved-places.ts";
import { utf8Length } from "../../../core/text/word-count.ts";
import { bodyParagraphs, chapterHeading, type ExportChapter, withoutRepeatedHeading } from "./chapter-text.ts";
import { type ExportRange, missingChapters, selectExportRange } from "./export-book.ts";
import type { ExportFormatId } from "./export-formats.ts";
import { chapterExportFileName, chapterNumberWidth, sanitizeFileStem } from "./export-names.ts";
import { leftOut } from "./left-out.ts";
import { renderMarkdownBook, renderTxtBook } from "./plain-text.ts";
import { exportableDocText } from "./setting-documents.ts";
import { deriveSubmissionTags } from "./submission/tags.ts";

/**
 * `words` is the plain length of the content, line breaks included, which is enough where the
 * count doesn't matter; the test of the ranges sets its own. Without a volume the key is left out
 * altogether.
 */
const chapter = (index: number, title: string, content: string, volume?: string): ExportChapter => ({
  index,
  title,
  content,
  words: content.length,
  ...(volume && { volume }),
});

// A title that already has a chapter number keeps it, even when it differs from the index: 第一〇五章
// stays although the chapter is 12. 第一滴血 starts with the same character but is no number, so it
// gets the prefix.
test.each([
  ["风起", "第12章 风起"],
  [" 第十二章 风起 ", "第十二章 风起"],
  ["第一〇五章 雨", "第一〇五章 雨"],
  ["第一滴血", "第12章 第一滴血"],
  ["  ", "第12章"],
])("a chapter's heading carries its number once: %s", (title, heading) => {
  expect(chapterHeading({ index: 12, title })).toBe(heading);
});

// `undefined` stands for content that must come back untouched: another number, another title, a
// sentence that merely begins like the heading, or a heading with no text below it. Dropping the
// line in those cases would lose something the author wrote.
test.each([
  ["夜雨", "## 第三章：夜雨\r\n\r\n　　他醒了。", "　　他醒了。"],
  ["夜雨", "\n第 3 章\n他醒了。", "他醒了。"],
  ["第三章 夜雨", "**第3章《夜雨》**\n他醒了。", "他醒了。"],
  ["夜雨", "第四章 夜雨\n他醒了。", undefined],
  ["夜雨", "第三章 风起\n他醒了。", undefined],
  ["夜雨", "第3章夜雨落下来，他醒了。\n天亮了。", undefined],
  ["夜雨", "第三章 夜雨\n\n", undefined],
  ["夜雨", "第三章 夜雨", undefined],
])("under the heading %s, %j begins with its text", (title, content, text) => {
  const left = withoutRepeatedHeading({ index: 3, title, content });
  // Line breaks left at the beginning are stripped before comparing, so the test doesn't fix how
  // many remain. Untouched content is compared exactly.
  expect(text === undefined ? left : left.replace(/^[\r\n]+/, "")).toBe(text ?? content);
});

// A line with nothing but an ideographic space counts as blank, so the three lines between 乙 and 丙
// make one break. The indent before 甲 stays, the spaces after it go.
test("blank lines are one break between scenes, and none at the beginning", () => {
  expect(bodyParagraphs("\r\n \r\n　　甲。  \r\n乙\r\n\r\n　\r\n\r\n丙\n\n")).toEqual(["　　甲。", "乙", "", "丙"]);
});

// In the first case all four gaps have a blank line, so a single one is mere spacing and the
// longer gap before 丁 is the scene break. In the third it is two gaps of four, no majority, and
// each blank line counts as a break.
test.each([
  ["most paragraphs are parted by one", "甲\n\n乙\n\n丙\n\n\n丁\n\n戊", ["甲", "乙", "丙", "", "丁", "戊"]],
  ["few are", "甲\n乙\n\n丙\n丁\n戊", ["甲", "乙", "", "丙", "丁", "戊"]],
  ["half of them are", "甲\n\n乙\n\n丙\n丁\n戊", ["甲", "", "乙", "", "丙", "丁", "戊"]],
  ["there are too few to tell", "甲\n\n乙", ["甲", "", "乙"]],
])("what a blank line says where %s", (_, text, paragraphs) => expect(bodyParagraphs(text)).toEqual(paragraphs));

// The volume's title appears in Markdown and not in plain text. A blank book title becomes the
// name for untitled books, and a chapter without title or text still leaves its numbered heading.
test("a book as plain text and as Markdown", () => {
  const chapters = [chapter(1, "开端", "\n甲\r\n乙\n\n", "第一卷"), chapter(2, "", " \n")];
  expect(renderTxtBook(" ", chapters)).toBe("未命名\n\n第1章 开端\n\n甲\n乙\n\n第2章\n");
  expect(renderMarkdownBook("雨夜", chapters)).toBe("# 雨夜\n\n## 第一卷\n\n### 第1章 开端\n\n甲\n乙\n\n### 第2章\n");
});

// 4000 and 6000 words make exactly 10,000, which reaches the limit, so the third chapter stays
// out. 4000 and 5000 never reach it, and the whole book is the range.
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

// 59 characters and an emoji of two code units make 61, one over the limit of 60, so the emoji is
// dropped whole instead of being halved.
test("names of files that every system can write", () => {
  // The tab vanishes as a forbidden character before white space is reduced; otherwise a space
  // would stand between 甲 and 乙. Two dots leave nothing, hence the name for untitled books.
  expect(["  ..书/名  ", "甲\t乙", "..", "a:b?"].map(sanitizeFileStem)).toEqual(["书名", "甲乙", "未命名", "ab"]);
  // The cut doesn't go through a character.
  expect(sanitizeFileStem(`${"书".repeat(59)}😀`)).toBe("书".repeat(59));
  expect(chapterExportFileName(7, "归 来.", "txt")).toBe("第007章-归来.txt");
  // A blank title leaves no hyphen behind, and a number longer than the padding is written in
  // full.
  expect(chapterExportFileName(1005, " ", "txt")).toBe("第1005章.txt");
  const width = chapterNumberWidth([{ index: 7 }, { index: 1000 }]);
  expect([width, chapterExportFileName(101, "雨", "txt", width)]).toEqual([4, "第0101章-雨.txt"]);
  // The title alone is 300 bytes in UTF-8, three for each character. The name has to be cut at a
  // whole character and still keep its extension.
  const long = chapterExportFileName(1, "长".repeat(100), "docx");
  expect([utf8Length(long) <= 240, long.endsWith("长.docx")]).toEqual([true, true]);
});

/**
 * Seven places in all: four chapters, two documents and one material. The cases below differ in
 * how many of them an export would have contained.
 */
const LEFT_OUT: UnsavedTexts = { chapters: [2, 4, 5, 9], docs: ["characters", "style"], materials: ["线索.md"] };

// Chapters 1 to 3 fill the first three, so 4, 5 and 9 are not missed there. They have no words, so
// the range of 10,000 stays open and misses all four. The submission package comes to 5 despite
// its short range, because it also carries the full text and the characters.
test.each<[ExportFormatId, ExportRange, string]>([
  ["txt-book", "first3", "第2章"],
  ["epub", "all", "第2章、第4章、第5章等 4 处"],
  ["txt-book", "first10k", "第2章、第4章、第5章等 4 处"],
  ["submission", "first3", "第2章、第4章、第5章等 5 处"],
  ["backup", "first3", "第2章、第4章、第5章等 7 处"],
])("unsaved texts that %s of the range %s lacks", (id, range, places) => {
  const chapters = [1, 2, 3].map((index) => chapter(index, "", ""));
  expect(namePlaces(leftOut({ chapters }, LEFT_OUT, id, range))).toBe(places);
});

// Two written chapters don't fill a range of three, so the unsaved chapter 4 behind them is named
// as well as chapter 2 between them.
test("an unsaved chapter counts where the range has room for it", () => {
  const chapters = [1, 3].map((index) => chapter(index, "", ""));
  const unsaved = { ...LEFT_OUT, chapters: [2, 4] };
  expect(leftOut({ chapters }, unsaved, "txt-book", "first3")).toEqual(["第2章", "第4章"]);
});

// The dot parts the genre into two tags but stays inside the name 哈利·波特. The dash has no word in
// it and gives no tag. The cast is there because the other fields of a premise are left out.
test("tags that a template's genre gives have words in them", () => {
  const premise = { genre: "修仙 · 玄幻", tone: "哈利·波特", audience: "", storyShape: "—" } as Premise;
  expect(deriveSubmissionTags(premise)).toEqual(["修仙", "玄幻", "哈利·波特"]);
});

// Headings and empty fields alone count as nothing written and give "". Once the author has
// written something, the heading above a removed hint stays. The last case also loses its byte
// order mark, its heading id and its carriage returns.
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
