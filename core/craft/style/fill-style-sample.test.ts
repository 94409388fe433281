/*
 * Runs `fillStyleSample` on a small test book and checks the style document, the notices and the
 * questions put to the author. The cases follow what the document holds: nothing of the author's
 * own, prose that needs his consent, or a file whose reading fails. Answers are handed over in
 * advance and used up one for each question.
 */
import { beforeEach, expect, test } from "vitest";
import { invalidateProjectCache, loadProjectCached } from "../../../src/platform/book/project-loader.ts";
import { onProjectChanged } from "../../../src/platform/change-notification.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { countWords } from "../../text/word-count.ts";
import { fillStyleSample } from "./fill-style-sample.ts";
import { styleSampleFor } from "./style-samples.ts";

/**
 * With `style` undefined the file is left out altogether, which is a different case from an empty
 * one.
 */
function openBook(genre: string, style: string | undefined, answers: (string | undefined)[] = []) {
  const files = {
    "书/novel.json": "{}",
    "书/premise.md": `## 题材\n\n${genre}\n`,
    ...(style !== undefined && { "书/style.md": style }),
  };
  return createTestContext({ files, projectRoot: "书", answers });
}

// The tests share the root 书, so a project cached by one could otherwise turn up in the next.
beforeEach(() => invalidateProjectCache());

test.each([
  ["no document", undefined],
  ["the placeholder under a heading", "# 文风样例\n\n（在此粘贴文风样例）\n"],
])("%s is filled without a question", async (_, style) => {
  const { context, store, notices } = await openBook("规则怪谈", style);
  let changes = 0;
  const subscription = onProjectChanged(() => void changes++);
  await fillStyleSample(context);
  subscription.dispose();
  const { text } = styleSampleFor("爽文");
  expect(store.text("书/style.md")).toBe(text);
  expect(notices.map((notice) => notice.text)).toEqual([
    `已填入「力量向 / 爽文」范例（约 ${countWords(text)} 字）。这是按本书题材给的起点，不是定稿：请按自己的语言习惯改，写得越像你自己，模型越像你。`,
  ]);
  expect(changes).toBe(1);
});

// The first two answers, a refusal and a dialog that was closed, both differ from 替换为范例 and end
// the run before it writes. The 12 in the question are 5 and 7 characters, with quote marks and
// punctuation but without spaces.
test("prose that the author pasted as a quote is not replaced unasked", async () => {
  const own = "> 雨停了。\n> 他没有回头。\n";
  const { context, store, author, notices } = await openBook("甜宠 无CP", own, ["取消", undefined, "替换为范例"]);
  await fillStyleSample(context);
  await fillStyleSample(context);
  expect([store.text("书/style.md"), notices]).toEqual([own, []]);
  expect(author.questions[0]?.text).toBe("「文风样例」已有约 12 字内容，会被「情感向」范例整段替换。");
  await fillStyleSample(context);
  expect(store.text("书/style.md")).toBe(styleSampleFor("甜宠").text);
});

// Loading the project beforehand lets the error strike the fresh read in `fillStyleSample`, not
// the loading.
test("a document that can't be read is not an empty one", async () => {
  const { context, store, notices } = await openBook("悬疑", "雨停了。");
  await loadProjectCached(context);
  store.beforeCall = ({ path }) => {
    if (path === "书/style.md") throw new Error("EIO");
  };
  await expect(fillStyleSample(context)).rejects.toThrow("EIO");
  store.beforeCall = undefined;
  expect([store.text("书/style.md"), notices]).toEqual(["雨停了。", []]);
});
