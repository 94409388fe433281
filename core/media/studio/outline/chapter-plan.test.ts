import { expect, test } from "vitest";
import { PLACEHOLDER_CHAPTER_SUMMARY } from "../../../project/outline/outline-model.ts";
import { html, setMarkup } from "../../../text/markup.ts";
import { chapterPlan, readPlan, scenesInShort } from "./chapter-plan.ts";

const PLAN = `他回到旧城。
- 节拍：翻墙进祠堂 ｜ 目标：找到族谱 ｜ 约800字
- 节拍：三叔认出他 ｜ 爽点 ｜ 伏笔：埋灵牌
- 伏笔：收断剑`;

/** What the author reads. */
function words(summary: string): string {
  const element = { innerHTML: "" };
  setMarkup(element as Element, chapterPlan(summary) ?? html``);
  return element.innerHTML
    .replace(/<[^>]+>/g, " ")
    .split(/\s+/)
    .filter(Boolean)
    .join(" ");
}

test("a chapter's plan reads as a story with scenes, not as the lines of its file", () => {
  expect(words(PLAN)).toBe("他回到旧城。 翻墙进祠堂 约 800 字 目标：找到族谱 三叔认出他 爽点 埋下：灵牌 回收：断剑");
  expect(scenesInShort(readPlan(PLAN))).toBe("翻墙进祠堂 → 三叔认出他");
});

test.each([
  ["nothing", ""],
  ["only the request for a summary", PLACEHOLDER_CHAPTER_SUMMARY],
])("an outline that holds %s is no plan", (_, summary) => expect(chapterPlan(summary)).toBeUndefined());
