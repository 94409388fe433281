/*
 * Checks what goes into a chapter's prompt and what gives way when the token budget is tight. Most
 * cases assemble chapter 6 of one shared outline, override a few inputs and look at the text or at
 * the reported figures. Budget cases first assemble once without extras to learn `fixedTokens`,
 * then set the budget relative to it, so they don't depend on the exact length of the fixed
 * sections.
 */
import { expect, test } from "vitest";
import { chapterInput } from "../../../testing/chapter-input.ts";
import { parseOutline } from "../../project/outline/outline-document.ts";
import { outlineChapters } from "../../project/outline/outline-model.ts";
import { assembleChapterContext, type ChapterContextInput } from "./chapter-context.ts";

/**
 * Seen from chapter 6, the first volume is over, while 4 and 5 lie in the volume still being
 * written.
 */
const OUTLINE = parseOutline(
  [
    "## 第一卷 起",
    ...[1, 2, 3].map((n) => `### 第${n}章 旧事${n}\n\n第${n}件事。`),
    "## 第二卷 承",
    ...[4, 5, 6].map((n) => `### 第${n}章 新事${n}\n\n第${n}件事。`),
  ].join("\n\n"),
);

/**
 * Numbers run from 1 without a gap in this outline, so `index - 1` is the chapter's place in the
 * list.
 */
function inputFor(index: number, more: Partial<ChapterContextInput> = {}): ChapterContextInput {
  const chapter = outlineChapters(OUTLINE)[index - 1];
  if (!chapter) throw new Error(`no chapter ${index}`);
  return chapterInput({ outline: OUTLINE, chapter }, more);
}

/**
 * The budget cases count on one such character being estimated as about one token.
 */
const text = (tokens: number) => "雨".repeat(tokens);
const recap = (index: number, weight = 2) => ({ index, title: `旧事${index}`, summary: `提要${index}`, weight });
/**
 * Reduces each row to whether it holds anything, so that estimates can shift without breaking the
 * test.
 */
const amounts = (rows: { label: string; tokens: number }[]) =>
  Object.fromEntries(rows.map((row) => [row.label, row.tokens > 0]));

test("where the previous chapter finds no place, its end goes in, and the others are told in a line each", () => {
  const fixed = assembleChapterContext(inputFor(6)).fixedTokens;
  // Some 1000 tokens are free and chapter 5 needs 3000, so the first layout can't take it whole.
  // That makes the assembler lay everything out again with the previous chapter's end among the
  // fixed sections.
  const context = assembleChapterContext(
    inputFor(6, {
      tokenBudget: fixed + 1000,
      previousTail: "他停下了脚步。",
      recentChapters: [5, 3].map((index) => ({ index, text: text(3000) })),
      recapEntries: [1, 3, 5].map((index) => recap(index)),
    }),
  );
  expect(context.user).toContain("## 上一章结尾\n他停下了脚步。");
  expect(context.user).not.toContain("## 前文节选");
  expect(context.recapChapters).toEqual([1, 3, 5]);
  expect([context.previousChapterInFull, context.includedRecentChapters]).toEqual([false, 0]);
});

test("chapters go by their own numbers, whatever gaps lie between them", () => {
  const recentChapters = [5, 2].map((index) => ({ index, text: `正文${index}` }));
  const context = assembleChapterContext(
    inputFor(6, { recentChapters, previousTail: "文5", recapEntries: [1, 2, 4, 5].map((index) => recap(index)) }),
  );
  expect(context.injected.recentText).toBe("【第2章】\n正文2\n\n---\n\n【第5章】\n正文5");
  // Chapter 5 went in whole, so the first layout, made without a tail, stands and the tail given
  // here is left out.
  expect(context.previousTail).toBe("");
  // What stands there whole is not told again.
  expect(context.recapChapters).toEqual([1]);
});

test("a finished volume's summary speaks for its chapters, unless the volume has changed since", () => {
  const summary = { volumeIndex: 1, title: "起", fromChapter: 1, toChapter: 3, summary: "林舟出了城。" };
  // `writtenChapters` must come along: summaries are considered only when both are given.
  const of = (toChapter: number) =>
    assembleChapterContext(
      inputFor(6, {
        recapEntries: [1, 2, 3, 4].map((index) => recap(index)),
        volumeSummaries: [{ ...summary, toChapter }],
        writtenChapters: new Set([1, 2, 3, 4, 5]),
      }),
    );
  // The summary covers 1 to 3, just as the outline's first volume does, and replaces those recaps.
  // Chapter 4 belongs to the unfinished volume and keeps its own.
  expect([of(3).volumeSummaryVolumes, of(3).recapChapters]).toEqual([[1], [4]]);
  // A summary that ends at chapter 2 no longer matches the volume, so it is left out and all four
  // recaps return.
  expect([of(2).volumeSummaryVolumes, of(2).recapChapters]).toEqual([[], [1, 2, 3, 4]]);
});

test("settings beyond the budget leave nothing to the book so far, and the figures say so", () => {
  const context = assembleChapterContext(
    inputFor(6, { tokenBudget: 500, recentChapters: [{ index: 5, text: text(300) }], recapEntries: [recap(1)] }),
  );
  // Rows for volume summaries and expectations are absent rather than empty: the first needs its
  // input, the second needs text.
  expect(amounts(context.dynamicBreakdown)).toEqual({ 前情提要: false, 未回收伏笔提醒: false, 前文节选: false });
  expect(context.estimatedTokens).toBeGreaterThan(500);
  // The rows have to add up to the total exactly, including what belongs to no single section.
  expect(context.fixedBreakdown.reduce((sum, { tokens }) => sum + tokens, 0)).toBe(context.fixedTokens);
});

test.each<[string, Partial<ChapterContextInput>, number]>([
  ["what follows the request has its room", { reservedTokens: 400 }, 600],
  ["a known factor sets what there is", { reservedTokens: 400, tokenCalibration: 0.85 }, 1000],
])("the budget: %s", (_, more, room) => {
  const { fixedTokens } = assembleChapterContext(inputFor(6));
  const budget = { tokenBudget: fixedTokens + 1000, ...more };
  const fits = (tokens: number) =>
    assembleChapterContext(inputFor(6, { ...budget, recentChapters: [{ index: 5, text: text(tokens) }] }))
      .previousChapterInFull;
  // The 20 tokens below the room leave space for the heading and chapter number around the text.
  expect([fits(room - 20), fits(room + 5)]).toEqual([true, false]);
});

test("headings have their room, too: a book that fills the budget is no reason for a warning", () => {
  const { fixedTokens } = assembleChapterContext(inputFor(6));
  const recentChapters = [5, 4, 3].map((index) => ({ index, text: text(300) }));
  // Three chapters of 300 make 900, and the budgets sweep from 880 to 939 above the fixed part.
  // This passes the points where the texts just fit but their headings would not, which is when
  // the assembler has to fit a second time.
  const totals = Array.from({ length: 60 }, (_, more) => {
    const tokenBudget = fixedTokens + 880 + more;
    const input = inputFor(6, { tokenBudget, recentChapters, recapEntries: [1, 2, 3].map((index) => recap(index)) });
    return assembleChapterContext(input).estimatedTokens - tokenBudget;
  });
  expect(Math.max(...totals)).toBeLessThanOrEqual(0);
});

test("a chapter's aim and closing hook reach the model, though its summary doesn't hold them", () => {
  const chapter = { index: 6, title: "新事6", summary: "出城。", purpose: "逼他表态", hook: "信息反转｜玉佩是假的" };
  const foreshadowEntries = [
    {
      kind: "伏笔" as const,
      title: "玉佩",
      status: "埋设",
      plantedAt: 2,
      lastMentionAt: null,
      resolvedAt: null,
      related: "",
      content: "刻着「别回头」",
      extra: [],
    },
  ];
  const { user } = assembleChapterContext(inputFor(6, { chapter, foreshadowEntries }));
  expect(user).toContain("## 本章梗概（第6章 新事6）\n- 目的：逼他表态\n- 钩子：信息反转｜玉佩是假的\n出城。");
  // 玉佩 is named in the hook and not in the summary, so the clue is found only if the whole plan is
  // searched.
  expect(user).toMatch(/- 本章伏笔（推进或回收）：「玉佩」。/);
});

test("people as they were some chapters ago don't pass for the facts of today", () => {
  const stateEntries = [{ name: "林舟", fields: [{ label: "位置", value: "城里" }] }];
  const textWith = (stateThrough?: number) =>
    assembleChapterContext(inputFor(6, { stateEntries, stateThrough })).stateText;
  expect(textWith()).toBe("- 林舟：位置 城里");
  // The note appears only when `stateThrough` is given; without it the lines stand as current.
  expect(textWith(3)).toBe("（只记到第3章，之后的变化以前文为准）\n- 林舟：位置 城里");
});

test("what the outline has a chapter plant and pay off reaches the model, whatever the ledger says", () => {
  const clue = { kind: "伏笔" as const, lastMentionAt: null, resolvedAt: null, related: "", content: "", extra: [] };
  const foreshadowEntries = [
    { ...clue, title: "玉佩", status: "埋设", plantedAt: 6 },
    { ...clue, title: "密信", status: "回收", plantedAt: 2, resolvedAt: 6 },
  ];
  // 断剑 has no ledger entry, so its line can come only from the summary. 密信 is already marked as
  // paid off in this very chapter and must still be listed.
  const chapter = { index: 6, title: "新事6", summary: "出城。\n- 伏笔：埋玉佩、断剑 ｜ 收密信" };
  const { foreshadowPlannedText } = assembleChapterContext(inputFor(6, { chapter, foreshadowEntries }));
  expect(foreshadowPlannedText.split("\n")).toEqual([
    "- 本章计划埋设伏笔「玉佩」",
    "- 本章计划埋设伏笔「断剑」",
    "- 本章计划回收伏笔「密信」",
  ]);
});
