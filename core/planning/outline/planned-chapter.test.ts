import { expect, test } from "vitest";
import { chapterRevisions } from "../../project/outline/omitted-lines.ts";
import { type PlannedChapter, plannedChapter, withOmittedPlan } from "./planned-chapter.ts";

const OLD: PlannedChapter = {
  ...{ title: "夜", fidelity: "ready", purpose: "进城", hook: "悬念未解｜门响了" },
  summary: "他进了城。\n- 节拍：进城 ｜ 目标：找人\n> 马是借的。",
};

function revise(revised: PlannedChapter, old: PlannedChapter, wish = "改一改"): PlannedChapter {
  const chapter = { index: 1, ...old };
  return withOmittedPlan(revised, old, chapterRevisions([chapter], [revised], wish)(chapter));
}

test.each([
  ["as the reply has it", { summary: "", fidelity: "detail", purpose: "进城" } as const],
  ["read as its summary", { summary: "- 目的：进城" }],
])("a chapter that was to be worked out and came back with its aim alone: %s", (_, plan) => {
  const aim = { title: "夜", summary: "", fidelity: "purpose", purpose: "进城" };
  expect(plannedChapter({ title: "夜", ...plan }, "detail")).toEqual(aim);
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
    "the summary came back without its beats and notes",
    { title: "夜", summary: "他进了城。\n- 伏笔：埋铜钥", fidelity: "detail" },
    { fidelity: "ready", summary: "他进了城。\n- 伏笔：埋铜钥\n- 节拍：进城 ｜ 目标：找人\n> 马是借的。" },
  ],
  [
    "beats don't fit another summary, notes are the author's",
    { title: "夜", summary: "他出了城。", fidelity: "detail" },
    { fidelity: "detail", summary: "他出了城。\n> 马是借的。", purpose: "进城" },
  ],
  [
    "it is another chapter",
    { title: "灯", summary: "", purpose: "点灯" },
    { title: "灯", summary: "", purpose: "点灯" },
  ],
])("what a revision leaves out of a chapter: %s", (_, revised, result) => {
  expect(revise(revised, OLD)).toMatchObject(result);
});

test.each([
  ["节拍太碎，都去掉。结尾别动", "他进了城。\n> 马是借的。"],
  ["最后加一章，收掉铜钥的伏笔", OLD.summary],
])("lines that the author wants gone, and no others, go with a reply that lacks them: %s", (wish, summary) => {
  const { summary: left } = revise({ title: "夜", summary: "他进了城。", fidelity: "ready" }, OLD, wish);
  expect(left).toBe(summary);
});

test("a note goes from a chapter that has no plot yet", () => {
  const aim: PlannedChapter = { title: "夜", summary: "", fidelity: "purpose", purpose: "进城" };
  expect(revise(aim, { ...aim, summary: "> 马是借的。" }, "第1章的备注删掉")).toEqual(aim);
});

test.each([
  ["最后加一章", undefined],
  ["每章结尾都留个悬念", "悬念未解｜灯灭了"],
])("a hook that the form asks for comes into a chapter without one where he wants it: %s", (wish, hook) => {
  const old: PlannedChapter = { title: "灯", summary: "他点了灯。" };
  expect(revise({ ...old, fidelity: "detail", hook: "悬念未解｜灯灭了" }, old, wish).hook).toBe(hook);
});

test("a hook goes where he wants it gone", () => {
  const { hook: _, ...copy } = OLD;
  expect(revise(copy, OLD, "第1章的钩子去掉").hook).toBeUndefined();
  expect(revise(copy, OLD, "第1章改成夜里").hook).toBe(OLD.hook);
});

test("an aim and a hook come with a chapter's first scenes", () => {
  const header = { fidelity: "ready", purpose: "点灯", hook: "灯灭了" } as const;
  const revised = { title: "灯", summary: "他点了灯。\n- 节拍：点灯", ...header };
  expect(revise(revised, { title: "灯", summary: "他点了灯。" }, "写细一点")).toEqual(revised);
});

test("an aim that ends with the old one is another one", () => {
  expect(revise({ ...OLD, purpose: "趁夜进城" }, OLD).purpose).toBe("趁夜进城");
});

test("with the type of its hook alone a chapter is as it was", () => {
  const old = { ...OLD, hook: "门响了" };
  expect(revise({ ...OLD, fidelity: "detail" }, old)).toEqual(old);
});

test("an old chapter that keeps its hook in the summary has it once", () => {
  const old = { title: "夜", summary: "他进了城。\n- 钩子：门响了\n备注：写雨" };
  const copy = plannedChapter({ title: "夜", summary: "他进了城。\n- 钩子：门响了" }, "detail");
  expect(revise(copy, old)).toEqual(old);
  expect(revise({ ...copy, hook: "灯灭了" }, old)).toEqual({
    ...{ title: "夜", fidelity: "detail", hook: "灯灭了" },
    summary: "他进了城。\n备注：写雨",
  });
});
