/*
 * Checks the text that requests append for the author's notes and the premise: blank input yields
 * no lines, a filled section begins with an empty line, and the planned length is stated together
 * with any fallback to the default.
 */
import { expect, test } from "vitest";
import { parsePremise, premiseTemplate } from "../../project/bible/premise.ts";
import {
  developmentPackSection,
  inspirationSection,
  plotIntelSection,
  premiseFieldLines,
  volumeInspirationSection,
} from "./user-sections.ts";

test("a section without content leaves no trace", () => {
  // The last string holds a full-width space, which trim() removes just like the ASCII blank and
  // the newline.
  for (const text of [undefined, "", " \n　"]) {
    const sections = [
      inspirationSection(text),
      volumeInspirationSection(text),
      plotIntelSection(text),
      developmentPackSection("结构处方", text, "照办。"),
    ];
    expect(sections.flat()).toEqual([]);
  }
});

test("a section sets itself off from the lines before it", () => {
  expect(developmentPackSection("结构处方", "\n## 5. 结构处方\n三卷\n\n", "照办。")).toEqual([
    "",
    "## 结构处方（质量模式开发包，仅本次生成参考，不要在输出中复述本小节标题）",
    "三卷",
    "",
    "照办。",
  ]);
});

test.each([
  ["120", "计划章数：全书约 120 章"],
  ["一百二十", "计划章数：全书约 60 章（已填写但无法识别为正整数，按默认 60 章执行）"],
  ["", "计划章数：全书约 60 章（未填写，按默认 60 章）"],
])("the planned length %j is said with what became of it", (count, line) => {
  // The replacement bites only while the template ends in a line with 60; otherwise every row
  // would parse the same premise.
  const premise = parsePremise(premiseTemplate().replace(/\n60\n$/, `\n${count}\n`));
  expect(premiseFieldLines(premise, true)).toEqual(["一句话简介：（未提供，请自行发挥）", line]);
  expect(premiseFieldLines({ ...premise, audience: "老书虫" })).toEqual([
    "一句话简介：（未提供，请自行发挥）",
    "目标读者：老书虫",
  ]);
});
