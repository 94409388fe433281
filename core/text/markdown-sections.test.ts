import { expect, test } from "vitest";
import {
  afterFirstLine,
  dropPlaceholderLines,
  joinSections,
  sectionTitle,
  sectionTitles,
  splitSections,
  splitSubsections,
  subsectionTitle,
} from "./markdown-sections.ts";

test.each([
  ["the usual form", "## 林青 ", "林青"],
  ["a full-width blank, as a Chinese keyboard types it", "##　林青", "林青"],
  ["no title", "## ", ""],
  ["no blank", "##林青", null],
  ["a deeper heading", "### 林青", null],
  ["an indented line", " ## 林青", null],
  ["a line separator within the title", "## 林\u2028青", "林\u2028青"],
])("section heading: %s", (_, line, title) => expect(sectionTitle(line)).toBe(title));

test("subsection headings take the same blanks", () => {
  expect(["###　甲 ", "## 甲", "#### 甲"].map(subsectionTitle)).toEqual(["甲", null, null]);
});

test.each([
  ["one of each ending", "序\r\n## 甲\r\n一\r## 乙\n二", "序", ["甲", "乙"], ["## 甲\r\n一", "## 乙\n二"]],
  [
    "a card headed with a full-width blank is not part of the overview",
    "## 人物总览\n- 林青：医女\n##　林青\n- 身份：医女",
    "",
    ["人物总览", "林青"],
    ["## 人物总览\n- 林青：医女", "##　林青\n- 身份：医女"],
  ],
  ["closing marks are no part of the title", "## 甲 ##\n一", "", ["甲"], ["## 甲 ##\n一"]],
  [
    "a heading without a title opens nothing, and takes no title from the next line",
    "## 甲\n## \n一",
    "",
    ["甲"],
    ["## 甲\n## \n一"],
  ],
  ["a byte-order mark hides no heading", "\uFEFF## 甲\n一", "", ["甲"], ["## 甲\n一"]],
  ["no heading", " 一\n二 ", "一\n二", [], []],
])("sections: %s", (_, text, head, headings, blocks) => {
  const parts = splitSections(text);
  expect(parts.head).toBe(head);
  expect(parts.sections.map(({ heading }) => heading)).toEqual(headings);
  expect(parts.sections.map(({ block }) => block)).toEqual(blocks);
});

test("joined sections stand one blank line apart and end with one line feed", () => {
  expect(joinSections("", [])).toBe("\n");
  expect(joinSections("  头  ", ["## A\n内容", "  "])).toBe("头\n\n## A\n内容\n");
});

test("a document without sections has no titles, not an empty list of them", () => {
  expect(sectionTitles("一\n### 二\n## ")).toBeNull();
  expect(sectionTitles("## 甲\r\n## 甲")).toEqual(["甲", "甲"]);
});

test("subsections keep their lines and leave out what stands before them", () => {
  expect(splitSubsections(["散", "### 甲", " 一", "### 乙"])).toEqual([
    { title: "甲", lines: [" 一"] },
    { title: "乙", lines: [] },
  ]);
});

test("what the author wrote is told from the template's hint", () => {
  expect(dropPlaceholderLines(["", " （提示） ", "写了", "（提示）吧"], "（提示）")).toBe("写了\n（提示）吧");
  expect([afterFirstLine("标题\r\n\r\n正文\n"), afterFirstLine("标题")]).toEqual(["正文", ""]);
});
