import { expect, test } from "vitest";
import { DEFAULT_SETTINGS } from "../../ai/settings/settings-model.ts";
import { shouldPlanVolumeSequence } from "./plan-volume-sequence.ts";
import { readBrief } from "./volume-brief.ts";
import { parseVolumeSequence, renderVolumeSequenceLines, sequenceChapterTotal } from "./volume-sequence.ts";

const unit = (heading: string, count = "3") => `${heading}\n- 章数：${count}\n- 目标：甲\n- 冲突：乙`;

test("units in any order and dress; what names no act gets one by its place", () => {
  const reply = [
    "```markdown",
    unit("## 第三单元 · 转折——夜袭"),
    unit("### 第 1 单元【入卷】进城"),
    unit("**第2单元：**"),
    unit("第2单元 试错：重复的"),
    "### 第4单元 决战：空的\n- 目标：只有一项",
    unit("第十二单元 出城"),
    "```",
  ].join("\n");
  const sequence = parseVolumeSequence(reply);
  expect(sequence?.units.map(({ index, act, title }) => [index, act, title])).toEqual([
    [1, "入卷", "进城"],
    [2, "试错", "单元 2"],
    [3, "转折", "夜袭"],
    [12, "决战", "出城"],
  ]);
});

test("two units are no sequence, and of ten the first eight stay", () => {
  const units = Array.from({ length: 10 }, (_, at) => unit(`### 第${at + 1}单元 甲`));
  expect(parseVolumeSequence(units.slice(0, 2).join("\n"))).toBeUndefined();
  expect(parseVolumeSequence(units.join("\n"))?.units).toHaveLength(8);
});

test.each([
  [["约3-4章", "3章", "2~3"], 10, "合计 10 章"],
  [["几章", "3", "3"], undefined, "每个单元展开 2~5 章"],
  [["0", "3", "3"], undefined, "每个单元展开 2~5 章"],
])("the volume's length out of %j", (counts, total, words) => {
  const units = counts.map((count, at) => unit(`### 第${at + 1}单元 甲`, count));
  const sequence = parseVolumeSequence(units.join("\n")) ?? { units: [] };
  expect(sequenceChapterTotal(sequence)).toBe(total);
  expect(renderVolumeSequenceLines(sequence).at(-1)).toContain(words);
});

test.each([
  [5, {}, false],
  [6, {}, true],
  [40, {}, true],
  [60, {}, false],
  [20, { plotDiversityEngine: false }, false],
])("a sequence for a volume of %i chapters with %j: %s", (chapterCount, changes, expected) =>
  expect(shouldPlanVolumeSequence({ config: { ...DEFAULT_SETTINGS, ...changes }, chapterCount })).toBe(expected),
);

test.each([
  [
    "labels that the request shows",
    "**本卷走向**：进城。\n本卷节奏相位：攀升——冲突升级\n\n再出城。",
    "进城。\n\n再出城。",
  ],
  ["a fence", "```\n进城。\n```", "进城。"],
  ["the line that announces it", "好的，以下是修改后的卷走向：\n\n## 卷走向\n进城。", "进城。"],
  ["a label of its own", "修改后的卷走向：进城。", "进城。"],
])("a volume's direction without %s", (_, reply, brief) => expect(readBrief(reply)).toBe(brief));
