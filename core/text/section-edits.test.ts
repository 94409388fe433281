import { expect, test } from "vitest";
import { untidyDocuments } from "../../testing/untidy-documents.ts";
import { sectionSpans, splitSections } from "./markdown-sections.ts";
import { insertSection, removeSections, replaceSectionBody, sectionBody } from "./section-edits.ts";

const documents = untidyDocuments({ titles: ["甲", "乙", "丙"], lines: ["- 状态：埋设", "一段正文。"] });

test("a new text under one heading leaves every byte outside of it alone", () => {
  for (const text of documents) {
    for (const [i, section] of sectionSpans(text).entries()) {
      const edited = replaceSectionBody(text, section, "改\n过");
      expect(edited.startsWith(text.slice(0, section.headingEnd))).toBe(true);
      expect(edited.endsWith(text.slice(section.end))).toBe(true);
      expect(sectionSpans(edited).map(({ heading }) => heading)).toEqual(sectionSpans(text).map((s) => s.heading));
      const written = sectionSpans(edited)[i];
      expect(written && sectionBody(edited, written).replace(/\r\n/g, "\n")).toBe("改\n过");
    }
  }
});

test("a section can be added before any other and taken out again, and the others stay as they were", () => {
  for (const text of documents) {
    for (const at of [...sectionSpans(text).map(({ start }) => start), text.length]) {
      const longer = insertSection(text, at, "## 新\n\n一");
      const added = sectionSpans(longer).filter(({ heading }) => heading === "新");
      expect(added).toHaveLength(1);
      expect(splitSections(removeSections(longer, added))).toEqual(splitSections(text));
    }
  }
});

test("blank lines appear where there are none, in the document's own line ending", () => {
  expect(insertSection("头\r\n## 甲\r\n一", 3, "## 乙\n二")).toBe("头\r\n\r\n## 乙\r\n二\r\n\r\n## 甲\r\n一");
  expect(insertSection("## 甲", 4, "## 乙")).toBe("## 甲\n\n## 乙\n");
  expect(insertSection("\n　", 2, "## 甲")).toBe("\n　\n## 甲\n");
  expect(replaceSectionBody("## 甲\n## 乙\n", { heading: "甲", start: 0, headingEnd: 4, end: 5 }, "一")).toBe(
    "## 甲\n\n一\n\n## 乙\n",
  );
});
