import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { OUTLINE_REVIEW_REPLY } from "../../../testing/reply-samples/report-samples.ts";
import type { ScriptedReply } from "../../../testing/scripted-provider.ts";
import { autoOutlineRecheck } from "./outline-recheck.ts";

async function recheck(replies: ScriptedReply[], settings: object = {}) {
  const book = await openBookAtWork({ replies, settings: { outlineRecheckEnabled: true, ...settings } });
  await autoOutlineRecheck(book.context, book.project, book.project.outline);
  return book;
}

test("the report of the whole outline, with what the local check found", async () => {
  const { read, told, requests } = await recheck([OUTLINE_REVIEW_REPLY]);
  expect(read("outline-review.md")).toMatch(/^# 大纲评审报告\n\n## 编辑判定\n/);
  expect(read("outline-review.md")).toContain("\n\n## 情节多样性体检（本地规则，0 token，只提示）\n");
  expect(told()).toEqual([expect.stringContaining("全纲复检判定「")]);
  expect(requests[0]?.body.messages[1].content).toContain("请评审以下作品的全书大纲（1 卷，共 3 章）");
  expect(requests[0]?.body.messages[1].content).toContain("- 「玉佩」（伏笔，埋设）");
});

test("clues sleep while chapters are written, not while they are planned", async () => {
  const book = await openBookAtWork({ replies: [OUTLINE_REVIEW_REPLY], settings: { outlineRecheckEnabled: true } });
  const chapters = Array.from({ length: 120 }, (_, at) => ({ index: at + 1, title: "夜", summary: "雨。" }));
  await autoOutlineRecheck(book.context, book.project, { title: "雨夜", volumes: [{ title: "卷", chapters }] });
  expect(book.requests[0]?.body.messages[1].content).toContain("- 「玉佩」（伏笔，埋设）：第3章埋设，尚未回收\n");
});

test("of an outline that no model reads whole, the end comes in full", async () => {
  const book = await openBookAtWork({ replies: [OUTLINE_REVIEW_REPLY], settings: { outlineRecheckEnabled: true } });
  const volumes = Array.from({ length: 8 }, (_, at) => ({
    title: `第${at + 1}卷`,
    chapters: Array.from({ length: 60 }, (_, i) => ({
      index: at * 60 + i + 1,
      title: "夜",
      summary: `${"雨".repeat(400)}卷${at + 1}`,
    })),
  }));
  await autoOutlineRecheck(book.context, book.project, { title: "雨夜", volumes });
  const user: string = book.requests[0]?.body.messages[1].content;
  expect(user.length).toBeLessThan(120_000);
  expect(user.match(/^## 第\d卷$/gm)).toHaveLength(8);
  expect(user).toContain("雨卷8\n");
  expect(user).not.toContain("雨卷1\n");
  expect(user).toMatch(/^- 第1章 夜：雨+…$/m);
});

const cutOff = { text: "## 编辑判定", finishReason: "length" };

test.each<[string, ScriptedReply[], string, number]>([
  ["a verdict of its own", [OUTLINE_REVIEW_REPLY.replace(/判定：.*/, "判定：可以")], "不符合约定格式（", 1],
  ["a chat", ["大纲挺好的。"], "全纲复检结果不符合约定格式（没有任何约定小节）", 1],
  ["cut off twice", [cutOff, cutOff], "全纲复检报告被输出上限截断，未写入", 2],
  ["refused", [{ status: 401 }], "全纲复检失败：", 1],
])("%s leaves no report, and says that the outline is saved", async (_, replies, notice, sent) => {
  const { read, told, requests } = await recheck(replies);
  expect(read("outline-review.md")).toBeUndefined();
  expect(told()).toEqual([expect.stringContaining(notice)]);
  expect(told()[0]).toContain("大纲已正常保存");
  expect(requests).toHaveLength(sent);
});

test("nothing is asked while it is switched off", async () => {
  const { requests, told } = await recheck([], { outlineRecheckEnabled: false });
  expect([requests, told()]).toEqual([[], []]);
});
