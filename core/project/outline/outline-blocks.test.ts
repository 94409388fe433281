import { expect, test } from "vitest";
import { chapterIndexList, findChapterBlock, parseOutlineBlocks, serializeOutlineBlocks } from "./outline-blocks.ts";
import { parseOutline } from "./outline-document.ts";
import { outlineChapters } from "./outline-model.ts";
import { ensureChapterIds } from "./structure-ops.ts";

const written = (text: string) => serializeOutlineBlocks(parseOutlineBlocks(text));

test.each([
  ["a flat outline", "\uFEFF# 书\r\n## 甲\r\n正文\r\n## 乙"],
  [
    "sound headings, however they are spaced",
    "# 书\n\n###  第1章　甲   <!--cid:aaaaaaaa-->\n\n\n## 卷\n引\n\n### 第2章 <!-- cid:bbbbbbbb -->\n",
  ],
  ["a chapter on the very first line", "### 第1章 甲 <!-- cid:aaaaaaaa -->\n"],
  ["a colon behind the number", "### 第1章：甲 <!-- cid:aaaaaaaa -->\n"],
  ["nothing", ""],
])("written back as it was: %s", (_, text) => expect(written(text)).toBe(text));

test.each([
  ["a wrong number", "### 第3章 甲 <!-- cid:aaaaaaaa -->", "### 第1章 甲 <!-- cid:aaaaaaaa -->"],
  ["a number that only begins alike", "### 第1章节 甲 <!-- cid:aaaaaaaa -->", "### 第1章 节 甲 <!-- cid:aaaaaaaa -->"],
  ["a dot between number and title", "### 第二章 · 甲 <!-- cid:aaaaaaaa -->", "### 第1章 甲 <!-- cid:aaaaaaaa -->"],
  ["blanks around the number", "### 第 2 章 甲 <!-- cid:aaaaaaaa -->", "### 第1章 甲 <!-- cid:aaaaaaaa -->"],
  ["no marker", "###  第1章 甲", "### 第1章 甲"],
  ["no blank line in front", "# 书\n### 第1章 甲 <!-- cid:aaaaaaaa -->", "# 书\n\n### 第1章 甲 <!-- cid:aaaaaaaa -->"],
])("a heading that needs mending: %s", (_, text, expected) => expect(written(text)).toBe(expected));

test("both readers of the file see the same chapters", () => {
  const text =
    "\uFEFF# 书\r\n### \r\n### 第3章\r#### 不是章\n##\n## 卷 <!-- cid:zzzzzzzz -->\n### 第一百零三章 归来 <!-- cid:old_id -->\n###\t甲\n";
  const chapters = outlineChapters(parseOutline(text)).map(({ index, title, id = "" }) => ({ index, title, id }));
  expect(chapterIndexList(parseOutlineBlocks(text))).toEqual(chapters);
  expect(chapters.map(({ title }) => title)).toEqual(["第3章", "第一百零三章 归来", "甲"]);
});

test.each([
  ["by its id wherever it stands", { id: "bbbbbbbb", index: 1, title: "甲" }, "乙"],
  ["by place while the title is the same", { index: 1, title: "甲" }, "甲"],
  ["not by place alone", { id: "zzzzzzzz", index: 1, title: "丙" }, undefined],
])("a chapter is found again %s", (_, wanted, title) => {
  const blocks = parseOutlineBlocks("## 卷\n### 甲\n### 乙 <!-- cid:bbbbbbbb -->");
  expect(findChapterBlock(blocks, wanted)?.title).toBe(title);
});

test("only the lines of chapters without a sound id change when ids are given", () => {
  const blocks = parseOutlineBlocks(
    "## 卷\n\n### 第1章 甲 <!-- cid:aaaaaaaa -->\n\n### 第2章 乙 <!-- cid:OLD -->\n\n### 丙",
  );
  const ids = ["bbbbbbbb", "cccccccc"];
  expect(ensureChapterIds(blocks, () => ids.shift() ?? "").map(({ title }) => title)).toEqual(["乙", "丙"]);
  expect(serializeOutlineBlocks(blocks)).toBe(
    "## 卷\n\n### 第1章 甲 <!-- cid:aaaaaaaa -->\n\n### 第2章 乙 <!-- cid:bbbbbbbb -->\n\n### 第3章 丙 <!-- cid:cccccccc -->",
  );
});
