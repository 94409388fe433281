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
])("a volume's chapters: %s", (_, reply, titles) => {
  const chapters = parseVolumeChapterList("第二卷 风起", reply);
  expect(chapters.map(({ title }) => title)).toEqual(titles);
  expect(chapters[0]?.summary ?? "林舟进城。").toBe("林舟进城。");
});
