import { expect, test } from "vitest";
import { parseMaterialHeader } from "../../src/platform/book/materials.ts";
import { createTestContext } from "../../testing/test-context.ts";
import { estimateTokens } from "../text/token-budget.ts";
import { briefGroundingCheck } from "./brief-grounding.ts";
import {
  parseResearchBrief,
  renderResearchBrief,
  researchBriefDoubtLines,
  researchBriefTemplate,
  trimResearchBrief,
} from "./research-brief.ts";
import { saveFandomResearchBrief } from "./research-brief-file.ts";

test("a saved brief reads back, whatever its title holds, and is injected nowhere", () => {
  const saved = { source: "甲-->乙", origin: "search", savedAt: "2026-05-01T00:00:00.000Z" } as const;
  const text = renderResearchBrief({ ...saved, brief: "## 关键设定\n触发词：雨夜\n- 言灵：咒" });
  expect(parseResearchBrief(text)).toEqual({ ...saved, brief: "## 关键设定\n  触发词：雨夜\n- 言灵：咒" });
  expect(parseMaterialHeader(text).triggers).toEqual([]);
});

const facts = (name: string, count: number) =>
  Array.from({ length: count }, (_, i) => `- ${name}${i}：${"字".repeat(40)}`);
const BRIEF = [
  "随手写的一句",
  "- 书名：龙族",
  "## 原著信息",
  "- 原作者：江南",
  "## 势力与阵营",
  ...facts("势力", 10),
  "## 关键设定",
  ...facts("设定", 10),
  "## 关键剧情节点",
  ...facts("事件", 10),
  "## 检索存疑",
  "- 无",
].join("\n");

test("a brief over its budget loses events first; facts above the first heading stay", () => {
  expect(trimResearchBrief(BRIEF, 5000)).toEqual({ markdown: BRIEF, trimmed: false });
  const { markdown, trimmed } = trimResearchBrief(BRIEF, 700);
  expect(trimmed).toBe(true);
  expect(estimateTokens(markdown)).toBeLessThanOrEqual(700);
  expect(markdown).toMatch(/^- 书名：龙族\n\n## 原著信息\n- 原作者：江南\n\n## 势力与阵营\n/);
  expect(["势力", "设定", "事件"].map((name) => markdown.match(new RegExp(`- ${name}`, "g"))?.length)).toEqual([
    10,
    5,
    undefined,
  ]);
  expect(markdown).toMatch(/## 检索存疑\n- 无$/);
});

test("a whole encyclopedia in a section that is never shortened is cut all the same", () => {
  const { markdown, trimmed } = trimResearchBrief(`## 原著信息\n${facts("事", 1000).join("\n")}`);
  expect(trimmed).toBe(true);
  expect(estimateTokens(markdown)).toBeLessThanOrEqual(32_768);
});

test("doubts are counted, and facts that the material doesn't have are a sign of memory", () => {
  expect(researchBriefDoubtLines("## 检索存疑\n- 诺诺：姓氏不一\n- 无\n说明")).toEqual(["- 诺诺：姓氏不一"]);
  const brief = `${facts("势力", 6).join("\n")}\n- 言灵：咒\n## 检索存疑\n- 龙文：不明`;
  expect(briefGroundingCheck(brief, "讲到言灵")).toEqual({ checked: 7, grounded: 1, lowCoverage: true });
});

const FILE = "book/materials/原作检索底稿.md";

test.each([
  ["the empty form", researchBriefTemplate("别的书"), false],
  [
    "an earlier search for the same work, to which he may have added",
    renderResearchBrief({ source: "龙族", origin: "search", savedAt: "", brief: "旧" }),
    true,
  ],
  [
    "a search for another work",
    renderResearchBrief({ source: "长夜", origin: "search", savedAt: "", brief: "旧" }),
    true,
  ],
  ["the author's own notes", "我查到的：\n路明非是学生。", true],
])("research replaces %s", async (_, previous, isArchived) => {
  const { store } = await createTestContext({ files: { [FILE]: previous } });
  const brief = { source: "龙族", origin: "search", brief: "- 言灵：咒" } as const;
  const { archived } = await saveFandomResearchBrief({ fs: store, root: "book" }, brief);
  expect(archived).toBe(isArchived);
  expect(store.text(FILE)).toContain("- 言灵：咒");
  const kept = Object.entries(store.snapshot()).filter(([path]) => path.includes("report-archive"));
  expect(kept.map(([, text]) => text)).toEqual(isArchived ? [previous] : []);
});

test("the author's own notes stay where nothing can be archived", async () => {
  const { store } = await createTestContext({ files: { [FILE]: "我查到的" } });
  store.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path?.includes("report-archive")) throw new Error("空间已满");
  };
  const brief = { source: "龙族", origin: "search", brief: "- 言灵：咒" } as const;
  await expect(saveFandomResearchBrief({ fs: store, root: "book" }, brief)).rejects.toThrow("没能归档");
  expect(store.text(FILE)).toBe("我查到的");
});
