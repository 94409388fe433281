/*
 * Runs reviewPendingDiffs against a test context with files in memory and scripted answers. Each
 * answer settles one question, in the order of the files, and the store's snapshot afterwards
 * shows which texts were kept. Task locks, here or in another window, must stop the review before
 * it asks or deletes.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { withTaskLock } from "../../../core/ai/task-lock.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { reviewPendingDiffs } from "./leftover-output.ts";

const COPY = "复制全文并删除存档";
const DELETE = "删除存档";
const FILES = {
  "雨夜/novel.json": "{}",
  "雨夜/pending-第 1 章.raw.md": "一",
  "雨夜/pending-第 2 章.raw.md": "二",
  "雨夜/pending-第 3 章.raw.md": "三",
};

test("texts taken along gather on the clipboard, and what the author leaves unanswered stays", async () => {
  const { context, store, author, notices } = await createTestContext({
    files: FILES,
    projectRoot: "雨夜",
    answers: [COPY, COPY, undefined],
  });
  await reviewPendingDiffs(context);
  // Each copy replaces the clipboard, so the second one carries the first text along. The missing
  // third answer ends the round before its file is touched.
  expect(author.copied.at(-1)).toBe("一\n\n二");
  expect(notices.map((notice) => notice.text)).toContain("「第 2 章」的生成内容已复制到剪贴板。");
  expect(Object.keys(store.snapshot())).toEqual(["雨夜/novel.json", "雨夜/pending-第 3 章.raw.md"]);
});

test("a text that was left twice is offered once, under a name that the author knows", async () => {
  // The streamed chapter 2, once trimmed, is contained in the shown text and is deleted without a
  // question. The text of chapter 3 occurs only in the other file's name, not in its content, so
  // it is still offered.
  const files = {
    "雨夜/novel.json": "{}",
    "雨夜/pending-chapter-2.raw.md": "他翻过了墙。\n",
    "雨夜/pending-第2章 墙外.raw.md": "他翻过了墙。",
    "雨夜/pending-chapter-3.raw.md": "墙外",
  };
  const { context, store, author } = await createTestContext({ files, projectRoot: "雨夜", answers: [DELETE, DELETE] });
  await reviewPendingDiffs(context);
  expect(author.questions.map(({ text }) => text.split("有一份")[0])).toEqual([
    "「第2章 墙外」",
    "「第3章（未写完）」",
  ]);
  expect(Object.keys(store.snapshot())).toEqual(["雨夜/novel.json"]);
});

test("a text that was made before there was a book is offered, too", async () => {
  // With no project root, only the program's own folder is searched.
  const files = { ".novel/pending-选题开发 · 人物圣经（未写完）.raw.md": "林青" };
  const { context, store, author } = await createTestContext({ files, answers: [COPY] });
  await reviewPendingDiffs(context);
  expect([author.copied, store.snapshot()]).toEqual([["林青"], {}]);
});

test("while a task is at work, the text that streams in is not offered for deletion", async () => {
  const { context, author } = await createTestContext({ files: FILES, projectRoot: "雨夜" });
  await withTaskLock("生成", () => reviewPendingDiffs(context));
  expect(author.questions).toEqual([]);
});

test("what another window's task writes or shows is not offered, nor deleted once it has begun", async () => {
  const held: LockInfo[] = [];
  vi.stubGlobal("window", { navigator: { locks: { query: async () => ({ held }) } } });
  onTestFinished(() => void vi.unstubAllGlobals());
  // The lock appears while the question stands open. The check after the answer then finds it and
  // returns before deleting; the second review stops at its first check. Hence one question and
  // all four files.
  const begin = () => {
    held.push({ name: "quillery task: 0.5" });
    return DELETE;
  };
  const { context, store, author } = await createTestContext({ files: FILES, projectRoot: "雨夜", answers: [begin] });
  await reviewPendingDiffs(context);
  await reviewPendingDiffs(context);
  expect([author.questions.length, Object.keys(store.snapshot()).length]).toEqual([1, 4]);
});

test("a text that was not copied is not deleted, and a failed deletion stops nothing", async () => {
  const { context, store, author, notices } = await createTestContext({
    files: FILES,
    projectRoot: "雨夜",
    answers: [COPY, "删除存档", "删除存档"],
  });
  // The first text can't be copied, so its file is skipped and kept.
  author.copyText = () => Promise.reject(new Error("复制失败"));
  store.beforeCall = ({ operation, path }) => {
    if (operation === "delete" && path.includes("第 2 章")) throw new Error("磁盘忙");
  };
  vi.spyOn(console, "warn").mockImplementation(() => {});
  await reviewPendingDiffs(context);
  expect(notices).toEqual([{ level: "error", text: "存档读取失败，已保留。" }]);
  // Left are novel.json, the text that wasn't copied and the one whose deletion threw; the third
  // text was still reached and deleted.
  expect(Object.keys(store.snapshot())).toHaveLength(3);
});
