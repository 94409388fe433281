/*
 * Pins down how chapters get their plot type from words, which findings a plan yields at the edges
 * of the thresholds, and how the findings are printed. Most plans are built from bare words, one
 * per chapter, and go through the analysis whole; the hook test passes its own chapter numbers
 * because it needs a gap in them. Expected texts are spelled out in full, so a change of wording
 * or of a threshold shows up here.
 */
import { expect, test } from "vitest";
import { analyzePlotDiversity, renderPlotDiversity, topDiversityWarnings } from "./plot-diversity.ts";

type Chapter = { title: string; summary: string; purpose?: string; hook?: string };

/** One chapter per word; chapter numbers count on across the volumes. */
function book(...volumes: (string | Chapter)[][]) {
  // Shared by all volumes and raised before use, so the first chapter is 1 and a second volume
  // goes on where the first ended.
  let index = 0;
  return {
    volumes: volumes.map((chapters, at) => ({
      title: `第${at + 1}卷`,
      chapters: chapters.map((chapter) => {
        index += 1;
        return typeof chapter === "string" ? { index, title: "", summary: chapter } : { index, ...chapter };
      }),
    })),
  };
}

const repeat = (count: number, word: string) => Array.from({ length: count }, () => word);
/**
 * Holds no keyword, so a chapter with this summary counts as 其他.
 */
const NOTHING = "他走了";
/**
 * Drops severity and suggestion, so that these tests depend only on what is found and where.
 */
const issuesOf = (...volumes: (string | Chapter)[][]) =>
  analyzePlotDiversity(book(...volumes)).issues.map(({ where, message }) => where + message);

// In the second case the blanks are taken out first, so "战 斗" counts as well: 对抗 gets 2 + 2 = 4
// against 2 for 揭秘.
test.each([
  ["the earlier type wins a tie", { title: "调查", summary: "战斗" }, "对抗"],
  ["longer and repeated words weigh more", { title: "", summary: "调查。战斗，\n战 斗" }, "对抗"],
  ["a chapter planned by its aim alone", { title: "夜", summary: "", purpose: "让他查到证据" }, "揭秘"],
  ["no word of any type", { title: "夜", summary: NOTHING }, "其他"],
])("a chapter's type: %s", (_, chapter, type) =>
  expect(analyzePlotDiversity(book([chapter])).stats.volumes[0]?.mainType).toBe(type),
);

test("a crowded volume and a run of equal chapters are told with what to put in their place", () => {
  // The volume before takes chapter 1, so these are chapters 2 to 9. 揭秘, 日常 and 规则 don't occur,
  // and the first two of them are suggested. The middle of 2 and 5 is 3.5, rounded to chapter 4.
  const chapters = ["战斗", "战斗", "战斗", "战斗", "结盟", "拍卖", "遗迹", "修炼"];
  const { issues } = analyzePlotDiversity(book(["休息"], chapters));
  expect(issues).toEqual([
    {
      severity: "warn",
      where: "第2卷（第2~9章）",
      message: "本卷「对抗」型占 50%（4/8），情节类型偏集中。",
      suggestion: "建议把其中 2~4 章换成「揭秘 / 日常」，并保证连续 3 章不同型。",
    },
    {
      severity: "warn",
      where: "第2~5章",
      message: "连续 4 章为「对抗」型。",
      suggestion: "把第4章改为「揭秘 / 日常」型，或在中间插入一次局面变化（新信息/新角色/新地图/新规则/关系翻转）。",
    },
  ]);
});

// In the first case 4 of 10 is not more than 0.4, and the fights are split into two runs of 2,
// below the 3 that get told.
test.each([
  ["exactly 40 % is not crowded", [...repeat(2, "战斗"), ...repeat(6, NOTHING), ...repeat(2, "战斗")]],
  ["seven chapters are too few to judge", repeat(7, "战斗")],
  ["chapters of no type make no run", repeat(8, NOTHING)],
])("a volume without a finding: %s", (_, chapters) => expect(issuesOf(chapters)).toEqual([]));

test("of neighbouring volumes with one main type only the first pair is told", () => {
  // Six chapters are enough to compare neighbours but too few for findings within a volume; the 18
  // together are enough for the finding on coverage.
  const volume = repeat(6, "战斗");
  expect(issuesOf(volume, volume, volume)).toEqual([
    "第2卷与上一卷的主类型相同（都是「对抗」），有换皮风险。",
    "全书只覆盖 1/8 类情节（对抗/揭秘/关系/资源/探索/成长/日常/规则）。",
  ]);
});

test("hooks of one type in a row, broken by a missing chapter or a hook without a known type", () => {
  const hook = (text: string, index: number) => ({ index, title: "", summary: "", hook: text });
  const same = "悬念未解｜门开了";
  // Chapter 3 has an unknown type and 5 is absent, so 4 and 6 each stand alone. Four typed hooks
  // are too few for a finding on the dominant one.
  const chapters = [hook(same, 1), hook(same, 2), hook("惊吓｜门开了", 3), hook(same, 4), hook(same, 6)];
  const report = analyzePlotDiversity({ volumes: [{ title: "卷", chapters }] });
  expect(report.stats.hooks).toEqual({ typed: 4, maxConsecutive: 2, dominant: "悬念未解" });
  expect(topDiversityWarnings(report)).toEqual([
    "- 第1~2章：连续 2 章章末钩子都是「悬念未解」。换一种收法：决定将做 / 信息反转；同一类型连着用三次，读者就摸到套路了。",
  ]);
});

test("the report names eight findings and counts the rest", () => {
  // Five runs of two hooks, four crowded volumes.
  const hooked = (summary: string, hook: string) => ({ title: "", summary, hook: `${hook}｜甲` });
  const hooks = ["悬念未解", "决定将做", "关系裂变", "代价逼近", "信息反转", "局面失控"];
  const volume = hooks.slice(0, 4).flatMap((hook) => [hooked("战斗", hook), hooked("战斗", hook)]);
  const report = renderPlotDiversity(analyzePlotDiversity(book(volume, volume)));
  expect(report.split("\n").slice(0, 5)).toEqual([
    "## 情节多样性体检（本地规则，0 token，只提示）",
    "- 总览：共 16 章，覆盖 1/8 类情节，最长连续同型 8 章。",
    "- 各卷主类型：第1卷=对抗；第2卷=对抗。",
    "- 章末钩子：16 章标了类型，最长连续同型 2 章，最常见「悬念未解」。",
    "- ⚠ 第1卷（第1~8章）：本卷「对抗」型占 100%（8/8），情节类型偏集中。建议：建议把其中 2~4 章换成「揭秘 / 关系」，并保证连续 3 章不同型。",
  ]);
  // Each volume gives a crowding and a run (4), the twin volumes 1, coverage 1 and the pairs of
  // hooks 8: 14 findings, of which 8 are printed and 6 counted.
  expect(report).toMatch(/\n- 其余 6 条略（优先处理上面的具体章号）。$/);
});

test("an outline without volumes has nothing to report", () => {
  expect(renderPlotDiversity(analyzePlotDiversity({ volumes: [] })).split("\n")).toEqual([
    "## 情节多样性体检（本地规则，0 token，只提示）",
    "- 总览：共 0 章，覆盖 0/8 类情节，最长连续同型 0 章。",
    "- 未发现明显问题：类型覆盖与连续同型都在建议范围内。",
  ]);
});
