import { expect, test } from "vitest";
import { chapterInput } from "../../../testing/chapter-input.ts";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { parseOutline } from "../../project/outline/outline-document.ts";
import { assembleChapterContext, type ChapterContextInput } from "../context/chapter-context.ts";
import { buildContextSnapshot, traceCraftTips } from "./context-snapshot.ts";

const recapEntries = [3, 4, 6, 8, 9].map((index) => ({ index, title: "事", summary: "提要。", weight: 2 }));

function snapshotOf(more: Partial<ChapterContextInput>) {
  const outline = parseOutline("## 第一卷\n\n### 第1章 开端\n\n进城。");
  const chapter = { index: 10, title: "夜雨", summary: "林舟进城。" };
  const persona = personaDocs({ directives: "平台：番茄" });
  const stateEntries = [{ name: "林舟", fields: [{ label: "位置", value: "城外" }] }];
  const input = chapterInput({ outline, chapter }, { persona, recapEntries, stateEntries, ...more });
  const meta = { chapterKey: "idx-10", chapterIndex: 10, chapterTitle: "夜雨", mode: input.mode };
  const snapshot = buildContextSnapshot(input, assembleChapterContext(input), meta);
  const tips = traceCraftTips(snapshot, { section: "", picked: [] });
  return Object.fromEntries(tips.parts.map(({ key, injected, note, text }) => [key, { injected, note, text }]));
}

test("each row says what went in, or why nothing did", () => {
  const write = snapshotOf({ inspiration: "下雨" });
  expect(write.recap).toMatchObject({ injected: true, note: "覆盖第 3–9 章，共 5 条" });
  expect(write.writingDirectives).toEqual({
    injected: true,
    note: "来自 premise.md 的 ## 写作口径",
    text: "平台节奏：番茄",
  });
  expect(write.pacingSection?.text).toMatch(/^## 平台节奏（番茄：免费 \/ 算法推荐）/);
  expect(write.inspiration).toEqual({ injected: true, note: undefined, text: "下雨" });
  expect(write.continuationTail).toEqual({ injected: false, note: "非续写模式", text: "" });
  expect(write.characters).toMatchObject({ injected: false, note: "文档为空" });
  expect(write.craftTips?.note).toBe("未命中触发词，或已在技巧库面板关闭");

  const goOn = snapshotOf({ mode: "continue", inspiration: "下雨", continuationTail: "他推开门。" });
  expect(goOn.inspiration).toEqual({ injected: false, note: "续写模式不注入灵感", text: "" });
  expect(goOn.continuationTail).toMatchObject({ injected: true, text: "他推开门。" });
  expect(goOn.pacingSection?.injected).toBe(false);
});

test("an aim goes in where the outline has no summary", () => {
  const { chapterSummary, chapterTaskCard } = snapshotOf({
    chapter: { index: 10, title: "夜雨", summary: "", purpose: "林舟进城" },
  });
  expect(chapterSummary).toEqual({ injected: true, note: undefined, text: "- 目的：林舟进城" });
  expect(chapterTaskCard).toMatchObject({ injected: true, note: "梗概与节拍的近因复述（写正文前最后对照）" });
});

test("the state of the people is missing from an early chapter for a reason", () => {
  expect(snapshotOf({}).state).toMatchObject({ injected: true, text: "- 林舟：位置 城外" });
  expect(snapshotOf({ writtenChapters: new Set([11]) }).state).toMatchObject({
    injected: false,
    note: "下一章已有正文，最新状态不是本章开始时的样子",
  });
});

test("recaps that are missing because their chapters went in whole are no lack of room", () => {
  const recentChapters = [9, 8].map((index) => ({ index, text: "他推开门。" }));
  const noteFor = (indexes: number[], tokenBudget = 40_000) => {
    const entries = recapEntries.filter(({ index }) => indexes.includes(index));
    return snapshotOf({ recentChapters, recapEntries: entries, tokenBudget }).recap?.note;
  };
  expect(noteFor([8, 9])).toBe("没有需要另作提要的前文");
  expect(noteFor([3, 8, 9])).toBe("覆盖第 3 章，共 1 条");
  expect(noteFor([3, 8, 9], 100)).toBe("预算不足，本次未注入");
});
