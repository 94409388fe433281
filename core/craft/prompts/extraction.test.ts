/*
 * Pins the user text of both extraction requests: a blank document adds no baseline section, and a
 * filled one is trimmed and placed before the chapters.
 */
import { expect, test } from "vitest";
import { buildEntitiesExtractPrompt, buildTimelineExtractPrompt } from "./extraction.ts";

test("a first extraction sends nothing but the chapters", () => {
  expect(
    buildEntitiesExtractPrompt({ chaptersText: " \n", current: "\n" }).user,
  ).toBe(`请从下列章节正文中抽取实体，整理成实体词表。

## 章节正文
（暂无正文）

请按约定格式输出完整实体词表。`);
});

test("a later one builds on what the author has", () => {
  const current = "\n# 故事内时间线\n\n## 夜翻祠堂\n- 章：1\n";
  const { user } = buildTimelineExtractPrompt({ chaptersText: "\n天亮了。\n", chaptersNote: "（第2~3章）", current });
  // The pattern's final `.+` cannot cross a line break, so the merge instruction must stay one
  // line.
  const [baseline = "", chapters] = user.split("\n\n## 章节正文\n");
  expect(baseline).toMatch(
    /^请从下列章节正文中梳理事件，整理成故事内时间线。\n\n## 现有时间线（合并基线）\n# 故事内时间线\n\n## 夜翻祠堂\n- 章：1\n.+$/,
  );
  expect(chapters).toBe("（第2~3章）\n天亮了。\n\n请按约定格式输出完整故事内时间线。");
});
