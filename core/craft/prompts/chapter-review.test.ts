/*
 * Builds review prompts through one helper and checks which material ends up in the system
 * message, which in the request, and which in neither. The cases cover both kinds of review,
 * opening chapters, cut text and fan fiction. The last test holds the role text itself against the
 * dimensions that the review accepts.
 */
import { expect, test } from "vitest";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { fandomTemplate } from "../../project/bible/new-book-documents.ts";
import { PACING_DIMENSIONS } from "../../project/review/review-issues.ts";
import {
  buildChapterReviewPrompt,
  type ChapterReviewInput,
  FANDOM_CHAPTER_REVIEW_ADDENDUM,
  FULL_REVIEW_ROLE,
  PACING_REVIEW_ROLE,
} from "./chapter-review.ts";

const ARCHIVE = `## 原著名称

- 名称：青灯录

## 原作人物名单

- 沈青禾：青灯观弟子
- 陆守拙：青灯观主

## 原作红线

- 绝不：问灯不付代价`;

/**
 * A short review by default. The overrides replace whole fields, so a test that passes a chapter
 * has to give its index, title and summary again.
 */
function review(input: Partial<ChapterReviewInput> = {}) {
  return buildChapterReviewPrompt({
    kind: "pacing",
    persona: personaDocs({ genre: "玄幻" }),
    chapter: { index: 4, title: "夜探", summary: "林舟潜入祠堂。\n- 节拍：翻墙 ｜ 目标：找族谱" },
    chapterText: "\n他推开门。\n",
    ...input,
  });
}

/**
 * Compared exactly, blank lines included. The beat line of the summary is gone, and so are the
 * line breaks around the chapter's text.
 */
const PACING_REQUEST = `请审读下面这一章，按约定格式输出体检意见。

## 本章定位
- 第4章 夜探
- 大纲梗概：林舟潜入祠堂。

## 本章正文
他推开门。

请只针对第4章输出意见条目；引文必须逐字摘自上面的「本章正文」。`;

test("a pacing review reads the chapter, not the story bible", () => {
  const persona = personaDocs(
    { genre: "玄幻" },
    { characters: "## 林舟\n\n守祠人的儿子", fandom: ARCHIVE, style: "短句。" },
  );
  // Characters, style, archive and state are handed in just to show that none of them gets
  // through.
  const { system, user } = review({ persona, fandomText: ARCHIVE, stateText: "- 林舟：位置 祠堂" });
  expect(system).toBe(`${PACING_REVIEW_ROLE}\n\n## 创作要求\n题材：玄幻`);
  expect(user).toBe(PACING_REQUEST);
});

test("the first three chapters are also read as an opening", () => {
  // Index 3 is the last that still counts as opening.
  const chapter = { index: 3, title: "夜探", summary: "" };
  expect(review({ chapter }).user).toContain("- 大纲梗概：（无）\n- 本章属于全书前三章，请额外用「黄金三章」维度");
});

test("a chapter that was planned by its aim is held against it", () => {
  const chapter = { index: 41, title: "验锁", summary: "", purpose: "裴照川当堂验锁" };
  expect(review({ chapter }).user).toContain("- 大纲梗概：目的：裴照川当堂验锁\n");
});

test("how to read the book stands before the text", () => {
  const { user } = review({ persona: personaDocs({ genre: "悬疑", directives: "平台：番茄" }) });
  // [^#]+ can't cross a heading, so the norms must stand directly between the plan and the text.
  expect(user).toMatch(/林舟潜入祠堂。\n\n## 本书口径[^#]+番茄[^#]+\n\n## 本章正文/);
});

test("of a chapter that was cut, the full review doesn't judge the end", () => {
  const truncatedNote = "（只保留前 2000 字）";
  const noEnd = "不要评「章末悬念」与「章间衔接」";
  const pacing = review({ truncatedNote }).user;
  expect(pacing).toContain("## 本章正文\n（只保留前 2000 字）\n他推开门。");
  expect(pacing).not.toContain(noEnd);
  expect(review({ kind: "full", truncatedNote }).user).toContain(noEnd);
});

test("a full review of fan fiction holds the chapter against those of the source work who appear in it", () => {
  // The text says only 青禾, yet 沈青禾 is listed as present; 陆守拙 stays in the roster alone.
  const { system, user } = review({ kind: "full", chapterText: "青禾推开门。", fandomText: ARCHIVE });
  expect(system.startsWith(`${FULL_REVIEW_ROLE}\n${FANDOM_CHAPTER_REVIEW_ADDENDUM}\n\n## 创作要求`)).toBe(true);
  expect(user).toContain(`完整原作档案已在系统消息）

### 原作红线
- 绝不：问灯不付代价

### 原作人物名单
- 沈青禾：青灯观弟子
- 陆守拙：青灯观主

### 本章登场原作人物
- 沈青禾

## 本章正文`);
});

test("an archive that is still a form makes no fan fiction", () => {
  const { system, user } = review({ kind: "full", fandomText: fandomTemplate() });
  expect(`${system}${user}`).not.toContain("原作契合");
});

test("every question about the chapter names a dimension under which its answer is accepted", () => {
  // Dimension names are read off the lines that start with 「…」： in the role.
  const names = [...PACING_REVIEW_ROLE.matchAll(/^- 「(.+?)」：/gm)].map(([, name]) => name);
  // Without this a pattern that matched nothing would let the next check pass on an empty list.
  expect(names.length).toBeGreaterThan(0);
  expect(names.filter((name = "") => !PACING_DIMENSIONS.includes(name))).toEqual([]);
});
