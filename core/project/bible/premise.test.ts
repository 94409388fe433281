import { expect, test } from "vitest";
import { untidyDocuments } from "../../../testing/untidy-documents.ts";
import { headingSpans } from "../../text/markdown-sections.ts";
import {
  isPremiseFilled,
  PREMISE_HOOK_ALIASES,
  PREMISE_PLACEHOLDERS,
  PREMISE_SECTION_KEYS,
  parsePlannedChapterCount,
  parsePremise,
  premiseTemplate,
  setPremiseSection,
} from "./premise.ts";

test("a new premise reads as empty until its summary holds a real line", () => {
  const text = premiseTemplate();
  expect(text.startsWith("# 创作要求\n\n> 本文件是全书所有生成内容的唯一依据")).toBe(true);
  expect(text.endsWith("\n\n## 计划章数\n\n60\n")).toBe(true);
  const premise = parsePremise(text);
  expect(Object.values(premise).filter((value) => value !== "")).toEqual([60]);
  expect(isPremiseFilled(premise)).toBe(false);

  const begun = text.replace(PREMISE_PLACEHOLDERS.summary, `$&\n医女入宫查案。`);
  expect(parsePremise(begun).summary).toBe("医女入宫查案。");
  expect(isPremiseFilled(parsePremise(begun))).toBe(true);
});

test("a template's own values and titles come back from the new premise", () => {
  const text = premiseTemplate({ hook: " 谁在说谎 ", tone: " " }, { hook: "卖点（核心悬念）" });
  expect(text).toContain("\n## 卖点（核心悬念）\n\n谁在说谎\n\n## 目标读者\n");
  expect(parsePremise(text)).toMatchObject({ hook: "谁在说谎", tone: "" });
});

test.each([
  ["约 120 章", 120],
  ["全书共120章。", 120],
  ["１２０", 120],
  ["暂定\n大约 80 章", 80],
  ["一百二十章", 0],
  ["120-150章", 0],
  ["0", 0],
  ["007", 0],
])("planned chapters: %s", (text, count) => expect(parsePlannedChapterCount(text)).toBe(count));

test.each([
  ["the number on the heading line comes first", "## 计划章数：120\n80", { chapterCount: 120 }],
  ["what can't be read is kept for the warning", "## 计划章数\n\n暂定一百章\n", { chapterCountRaw: "暂定一百章" }],
  ["of two hooks the last counts, even empty", "## 卖点（金手指）\n玉佩\n## 卖点\n", { hook: "" }],
  [
    "an unknown section belongs to nothing",
    "## 题材\r\n悬疑\r\n## 备注\r\n\r\n别写\r\n##　基调\r\n冷",
    { genre: "悬疑", tone: "冷" },
  ],
  ["a heading without a title ends a section", "## 题材\n悬疑\n## \n旧稿", { genre: "悬疑" }],
])("reading: %s", (_, text, premise) => expect(parsePremise(text)).toMatchObject(premise));

test("a number settles what an earlier section left unreadable", () => {
  expect(parsePremise("## 计划章数\n一百\n## 计划章数\n90")).not.toHaveProperty("chapterCountRaw");
});

test("a missing section goes before the next known one, else to the end", () => {
  const text = premiseTemplate().replace(/## 写作口径[^#]*/, "");
  expect(setPremiseSection(text, "directives", "平台：番茄")).toContain(
    "\n\n## 写作口径\n\n平台：番茄\n\n## 计划章数\n",
  );
  expect(setPremiseSection("# 创作要求\n\n## 备注\n一", "directives", "平台：番茄")).toBe(
    "# 创作要求\n\n## 备注\n一\n\n## 写作口径\n\n平台：番茄\n",
  );
  expect(setPremiseSection("", "hook", "玉佩", "情感钩子")).toBe("## 情感钩子\n\n玉佩\n");
});

test("the value that is written is the one in force", () => {
  const text = "## 卖点（金手指）\n\n玉佩\n\n## 卖点\n\n密信\n";
  expect(parsePremise(setPremiseSection(text, "hook", "谁在说谎")).hook).toBe("谁在说谎");
  for (const value of ["90", ""]) {
    const edited = setPremiseSection("## 计划章数\n80\n## 计划章数：120\n\n## 备注", "chapterCount", value);
    expect(parsePremise(edited).chapterCount).toBe(Number(value));
  }
});

test("untidy premises: writing back what was read changes nothing, and one edit changes one section", () => {
  const titles = [
    ...PREMISE_SECTION_KEYS.keys(),
    ...PREMISE_HOOK_ALIASES.slice(0, 3),
    "计划章数",
    "计划章数：90",
    "备注",
  ];
  const lines = ["一句话。", "约 120 章", ...Object.values(PREMISE_PLACEHOLDERS)];
  for (const text of untidyDocuments({ titles, lines })) {
    const premise = parsePremise(text);
    for (const field of PREMISE_SECTION_KEYS.values())
      expect(setPremiseSection(text, field, premise[field])).toBe(text);

    const edited = setPremiseSection(text, "tone", "冷峻\n克制");
    expect(parsePremise(edited)).toEqual({ ...premise, tone: "冷峻\n克制" });
    const target = headingSpans(text).findLast(({ heading }) => heading === "基调");
    if (!target) continue;
    expect(edited.startsWith(text.slice(0, target.headingEnd)) && edited.endsWith(text.slice(target.end))).toBe(true);
  }
});
