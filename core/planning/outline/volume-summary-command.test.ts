import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { maybeGenerateVolumeSummary } from "../../chapters/ledger/volume-summary.ts";
import { generateVolumeSummaryCommand } from "./volume-summary-command.ts";

/** As an import leaves it: without a word on what happens. */
const OUTLINE = ["开端 <!-- cid:aaaaaaaa -->", "追兵 <!-- cid:bbbbbbbb -->", "翻墙 <!-- cid:cccccccc -->"].reduce(
  (text, title, at) => `${text}\n### 第${at + 1}章 ${title}\n`,
  "# 雨夜\n\n## 第一卷\n",
);

test("the author picks the volume to sum up, and sees which of them are finished", async () => {
  const { context, author, read, told } = await openBookAtWork({
    replies: ["林舟出了城。"],
    answers: [({ choices }) => choices?.[0]],
  });
  await generateVolumeSummaryCommand(context);
  expect(author.questions[0]?.choices).toEqual(["第一卷 起（第1~3章 · 已写完 · 无摘要）"]);
  expect(read("volume-summaries.md")).toContain("林舟出了城。");
  expect(told()).toEqual(["「第一卷 起」的卷摘要已生成，写后面各卷时会带上它。"]);
});

test("a summary that breaks off is asked for again, and never ends in half a sentence", async () => {
  const cutOff = (text: string) => ({ text, finishReason: "length" });
  const replies = [cutOff("林舟进了"), cutOff("林舟进了城。「走。」卷末他翻")];
  const { context, read, requests } = await openBookAtWork({ replies });
  await generateVolumeSummaryCommand(context, { volumeIndex: 1 });
  expect(requests).toHaveLength(2);
  expect(read("volume-summaries.md")?.trimEnd()).toMatch(/林舟进了城。「走。」$/);
});

test.each([0, 2, 1.5])("there is no volume %s", async (volumeIndex) => {
  const { context, told, requests } = await openBookAtWork();
  await generateVolumeSummaryCommand(context, { volumeIndex });
  expect(told()).toEqual(["找不到该卷（可能已被删除或合并），请刷新工作台后重试。"]);
  expect(requests).toEqual([]);
});

test("imported chapters are told by the timeline, and without one the author hears what to do", async () => {
  const files = { "recap.md": undefined, "outline.md": OUTLINE };
  const book = await openBookAtWork({ files: files, replies: ["林舟出了城。"] });
  await generateVolumeSummaryCommand(book.context, { volumeIndex: 1 });
  expect(book.told()).toEqual([
    "「第一卷」还没有任何前情提要：正文是导入或手写的。先提取「故事内时间线」，卷摘要会照它来写。（检查中心的「补登记」会回填。）",
  ]);
  expect(book.requests).toEqual([]);

  const timeline = "## 进城\n- 章：1\n- 事件：林舟进了城\n";
  const told = await openBookAtWork({
    files: { ...files, "timeline.md": timeline },
    replies: ["林舟出了城。"],
  });
  await generateVolumeSummaryCommand(told.context, { volumeIndex: 1 });
  const request: string = told.requests[0]?.body.messages[1].content;
  expect(request).toContain("- 第1章 开端：林舟进了城\n\n这几章没有提要，别猜写了什么：第2~3章。");
});

test("what follows an imported volume is not taken for all of it", async () => {
  const recap = "# 前情提要\n\n## 第3章 翻墙 ★★\n\n出城。\n";
  const { context, project, requests } = await openBookAtWork({ files: { "outline.md": OUTLINE, "recap.md": recap } });
  await maybeGenerateVolumeSummary(context, project, { index: 3 }, new Set([1, 2, 3]));
  expect(requests).toEqual([]);
});
