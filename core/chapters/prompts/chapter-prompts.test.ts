import { expect, test } from "vitest";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { renderSceneBeatsSection } from "./chapter-user.ts";
import { buildCondensePrompt } from "./condense-prompt.ts";
import { renderChapterTaskCard } from "./task-card.ts";

const card = (summary: string, more: Partial<Parameters<typeof renderChapterTaskCard>[0]> = {}) =>
  renderChapterTaskCard({
    chapter: { index: 9, title: "夜雨", summary },
    mode: "write",
    foreshadowPlannedText: "",
    genre: "玄幻",
    ...more,
  }).join("\n");

test("the last reminder names six scenes and four clues, and no quotation for a clue", () => {
  const beats = Array.from({ length: 7 }, (_, n) => `- 节拍：第${n + 1}场｜结果：走了`).join("\n");
  const clues = ["玉佩", "密信", "断剑", "账册", "灯笼"].map((name) => `- 本章计划埋设伏笔「${name}」：刻着「别回头」`);
  const text = card(`出城。\n${beats}`, { foreshadowPlannedText: clues.join("\n") });
  expect(text).toContain("1)第1场→走了；2)第2场→走了；");
  expect(text).toContain("6)第6场→走了；…");
  expect(text).toContain("- 本章伏笔（埋设）：「玉佩」「密信」「断剑」「账册」。");
  expect(card("")).toBe("");
});

test.each([
  ["文学", "别硬安钩子"],
  ["玄幻", "停在钩子上"],
])("how a chapter of %s ends", (genre, ending) => expect(card("出城。", { genre })).toContain(ending));

test("the first chapter isn't told to go on from one before it", () => {
  expect(card("进城。", { chapter: { index: 1, title: "开端", summary: "进城。" } })).not.toContain("上一章");
  expect(card("出城。")).toContain("上一章停下的场面");
});

test("only the first peak of a chapter is marked, and every beat has its share of words", () => {
  const summary = "- 节拍：甲｜约1000字｜爽点\n- 节拍：乙｜爽点\n- 节拍：｜目标：出城";
  expect(renderSceneBeatsSection(summary, 3000, "玄幻").slice(2, 5)).toEqual([
    "1. 甲（约1000字）【爽点节拍，前奏铺垫要在上一拍完成】",
    "2. 乙（约1000字）",
    "3. 目标：出城（约1000字）",
  ]);
});

test("a chapter that has nothing but its aim is reminded of it, and keeps it when it is condensed", () => {
  const chapter = { index: 41, title: "验锁", summary: "", purpose: "裴照川当堂验锁" };
  expect(card("", { chapter })).toContain("- 必须写到：目的：裴照川当堂验锁");
  const lengths = { fullText: "正文", targetWords: 3000, tolerancePercent: 30, foreshadowKeepText: "" };
  expect(buildCondensePrompt({ persona: personaDocs(), chapter, ...lengths }).user).toContain(
    "尤其是梗概所列事件：目的：裴照川当堂验锁\n",
  );
});

test("a chapter is condensed without losing what it plants", () => {
  const chapter = { index: 9, title: "夜雨", summary: "出城。\n- 节拍：翻墙" };
  const input = { persona: personaDocs(), chapter, fullText: "正文", targetWords: 3000, tolerancePercent: 30 };
  const { user } = buildCondensePrompt({ ...input, foreshadowKeepText: "- 伏笔「玉佩」" });
  expect(user).toContain("2100~3900 字");
  expect(user).toContain("必须留着：\n- 伏笔「玉佩」");
  expect(user.endsWith("## 正文\n正文")).toBe(true);
});
