import { expect, test } from "vitest";
import { type PlannedChapter, plannedChapter, withOmittedPlan } from "./planned-chapter.ts";

const OLD: PlannedChapter = {
  ...{ title: "夜", fidelity: "ready", purpose: "进城", hook: "悬念未解｜门响了" },
  summary: "他进了城。\n- 节拍：进城 ｜ 目标：找人",
};

test.each([
  ["as the reply has it", { summary: "", fidelity: "detail", purpose: "进城" } as const],
  ["read as its summary", { summary: "- 目的：进城" }],
])("a chapter that was to be worked out and came back with its aim alone: %s", (_, plan) => {
  const aim = { title: "夜", summary: "", fidelity: "purpose", purpose: "进城" };
  expect(plannedChapter({ index: 1, title: "夜", ...plan }, "detail")).toEqual(aim);
});

test.each<[string, PlannedChapter, Partial<PlannedChapter>]>([
  [
    "only its aim came back",
    { title: "第1章 夜", summary: "", fidelity: "purpose", purpose: "出城" },
    { ...OLD, title: "第1章 夜", purpose: "出城" },
  ],
  [
    "it has another title, and the same aim",
    { title: "雨夜", summary: "", purpose: "进城" },
    { ...OLD, title: "雨夜" },
  ],
  [
    "the summary came back without its beats",
    { title: "夜", summary: "他进了城。\n- 伏笔：埋铜钥", fidelity: "detail" },
    { fidelity: "ready", summary: "他进了城。\n- 伏笔：埋铜钥\n- 节拍：进城 ｜ 目标：找人" },
  ],
  [
    "beats don't fit another summary",
    { title: "夜", summary: "他出了城。", fidelity: "detail" },
    { fidelity: "detail", summary: "他出了城。", purpose: "进城" },
  ],
  [
    "it is another chapter",
    { title: "灯", summary: "", purpose: "点灯" },
    { title: "灯", summary: "", purpose: "点灯" },
  ],
])("what a revision leaves out of a chapter: %s", (_, revised, result) => {
  expect(withOmittedPlan(revised, OLD)).toMatchObject(result);
});
