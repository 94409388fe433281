import { expect, test } from "vitest";
import {
  distributeVolumeChapters,
  parseVolumeChapterList,
  parseVolumePlan,
  type VolumePlan,
  volumeCountWarning,
} from "./volume-plan.ts";

test("a plan reply gives volumes with their direction, whatever form the labels take", () => {
  const reply = [
    "```markdown",
    "好的，以下是规划：",
    "## 第一卷 起",
    "# 书名",
    "林舟进城。",
    "### 节奏",
    "建议章数：12章（偏长）",
    "建议章数：30",
    "- **本卷节奏相位**：高潮。",
    "## 第二卷 落",
    "建议章数：0",
    "节奏相位：巅峰",
    "原作进度：",
    "* 原作进度: 学院祭前夜",
    "```",
  ].join("\n");
  expect(parseVolumePlan(reply)).toEqual([
    { title: "第一卷 起", brief: "林舟进城。\n### 节奏", suggestedCount: 12, phase: "高潮" },
    { title: "第二卷 落", brief: "", canonProgress: "学院祭前夜" },
  ]);
  expect(parseVolumePlan("没有标题")).toEqual([]);
});

test.each([
  ["in bold", "## **第一卷 起**\n进城。\n**建议章数**：约20章\n节奏相位：蓄势（先压后扬）", 20],
  ["one level down, with a range", "好的：\n### 第一卷 起\n进城。\n建议章数：18~21\n节奏相位：蓄势", 20],
  [
    "with remarks",
    "## 结构说明\n共一卷。\n## 第一卷 起\n进城。\n建议章数：20\n节奏相位：蓄势\n---\n## 总结\n以上。",
    20,
  ],
])("a plan whose headings came %s", (_, reply, suggestedCount) => {
  expect(parseVolumePlan(reply)).toEqual([{ title: "第一卷 起", brief: "进城。", suggestedCount, phase: "蓄势" }]);
});

const plans = (...counts: (number | undefined)[]): VolumePlan[] =>
  counts.map((suggestedCount) => ({ title: "卷", brief: "", ...(suggestedCount && { suggestedCount }) }));
const ALL =
  "卷规划自报的各卷章数合计 111 章，与计划 100 章偏差超过 ±10%；将按自报章数展开，如需调整可在 diff 环节放弃后重生成。";

test.each([
  ["the rest is shared", plans(30, 30, undefined), 100, [30, 30, 40], undefined],
  ["at least one chapter each", plans(20, undefined, undefined), 21, [20, 1, 1], undefined],
  ["no counts at all", plans(undefined, undefined, undefined), 10, [4, 3, 3], undefined],
  ["a tenth off is fine", plans(60, 50), 100, [60, 50], undefined],
  ["more than a tenth off", plans(60, 51), 100, [60, 51], ALL],
  ["partly shared", plans(120, undefined), 100, [120, 1], expect.stringMatching(/^部分卷自报章数.*合计 121 章/)],
])("chapter counts: %s", (_, volumes, total, counts, warning) => {
  expect(distributeVolumeChapters(volumes, total)).toEqual(counts);
  expect(volumeCountWarning(volumes, counts, total)).toEqual(warning);
});

test.each([
  ["one level of headings", "## 第二卷 风起\n## 第1章 雨夜\n林舟进城。", ["雨夜"]],
  ["no volume heading", "### 第1章 雨夜\n林舟进城。\n### 第2章 追兵", ["雨夜", "追兵"]],
  ["in a fence", "```\n## 第二卷\n### 第1章 雨夜\n林舟进城。\n```", ["雨夜"]],
  ["no heading", "林舟进城。", []],
  ["in bold, with a line between", "### **第1章 雨夜**\n林舟进城。\n\n---\n\n### **追兵**\n来了。", ["雨夜", "追兵"]],
  ["numbers of their own", "### 第1章：雨夜\n林舟进城。\n### 第 2 章 追兵\n### 第三章、翻墙", ["雨夜", "追兵", "翻墙"]],
  ["plain lines", "第1章 雨夜\n林舟进城。\n\n第2章 追兵\n来了。", ["雨夜", "追兵"]],
  ["counted", "### 1. 雨夜\n林舟进城。\n### 2. 追兵", ["雨夜", "追兵"]],
  ["a heading for all of them", "### 章节列表\n\n### 雨夜\n林舟进城。", ["雨夜"]],
  ["a remark behind them", "### 雨夜\n林舟进城。\n## 说明\n以上共一章。", ["雨夜"]],
])("a volume's chapters: %s", (_, reply, titles) => {
  const chapters = parseVolumeChapterList("第二卷 风起", reply);
  expect(chapters.map(({ title }) => title)).toEqual(titles);
  expect(chapters[0]?.summary ?? "林舟进城。").toBe("林舟进城。");
});

test("a hook has the name that the request gives it, and a clue that is none is no part of the plan", () => {
  const chapters = parseVolumeChapterList("第一卷", "### 收信\n他进城。\n- **章末钩子**：悬念未解｜谁寄的\n- 伏笔：无");
  expect(chapters.map(({ summary }) => summary)).toEqual(["他进城。\n- 钩子：悬念未解｜谁寄的"]);
});

test.each(["**总计**：12 章。", "两卷合计 16 章，节奏逐步收紧。"])(
  "a total is no part of a volume's plan: %s",
  (total) => {
    const plan = parseVolumePlan(`## 第一卷 起\n全书共 12 章的谜由此起。\n建议章数：6\n\n${total}`);
    expect(plan).toEqual([{ title: "第一卷 起", brief: "全书共 12 章的谜由此起。", suggestedCount: 6 }]);
    const prose = "两卷合计十章经文，他只背下一半。";
    expect(parseVolumePlan(`## 第一卷 起\n${prose}`)[0]?.brief).toBe(prose);
  },
);

test.each([
  "以上共 8 章，节奏逐步收紧。",
  "（本卷共8章）",
  "以上为本卷8章细纲。",
  "**共 8 章。**",
  "注：以上 8 章已照应全部伏笔。",
])("what a model says of its whole list is no part of the last chapter: %s", (closing) => {
  const plan = "本卷共有的章法，他都忘了。\n以上三章的线索在此合拢。";
  const summaryOf = (reply: string) => parseVolumeChapterList("第一卷", reply)[0]?.summary;
  expect(summaryOf(`### 收信\n${plan}\n\n${closing}`)).toBe(plan);
  expect(summaryOf(`### 收信\n${plan}`)).toBe(plan);
});
