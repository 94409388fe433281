/*
 * Runs the pending-copy functions against a test store, then compares the files left there with
 * what the author should still find. Ownership is remembered per store, so a file passed in
 * through `files` counts as the author's, while one written by the functions under test is this
 * window's own. A task lock taken in between turns such an own copy into one of an earlier task.
 */
import { expect, test, vi } from "vitest";
import { withTaskLock } from "../../../core/ai/task-lock.ts";
import { createTestContext, type TestContext } from "../../../testing/test-context.ts";
import {
  deletePendingArchive,
  dropPendingArchive,
  keepPendingArchive,
  listPendingArchives,
  pendingArchiveName,
  settlePendingArchiveForDiff,
  writePendingArchive,
  writePendingArchiveForDiff,
  writeRawOutputFile,
} from "./ai-output-files.ts";

const COPY = "书/pending-第3章.raw.md";
const DIFF = { label: "第3章 a/b", baseline: "旧", modified: "新" };

test("an unconfirmed text is mirrored, listed with its label, and deleted", async () => {
  // None of these three may be listed: the first lacks the `.raw.md` ending, the second is a
  // folder, the third ends in `.raw.mdx`.
  const { context, store } = await createTestContext({
    projectRoot: "书",
    files: { "书/pending-x.md": "", "书/pending-y.raw.md/z.md": "", "书/pending-.raw.mdx": "" },
  });
  await writePendingArchiveForDiff(context, DIFF);
  // Neither this read-only comparison nor the empty text below may leave a file, so the list holds
  // a single entry.
  await writePendingArchiveForDiff(context, { ...DIFF, label: "只看", readonly: true });
  await writePendingArchive(context, "空", "");
  expect(store.text("书/pending-第3章 ab.raw.md")).toBe("新");
  expect(await listPendingArchives(context)).toEqual([{ name: "pending-第3章 ab.raw.md", label: "第3章 ab" }]);
  await deletePendingArchive(context, DIFF.label);
  expect(await listPendingArchives(context)).toEqual([]);
  expect(pendingArchiveName("")).toBe("pending-未命名项目.raw.md");
});

test("a text that an earlier run left is not written over before the author has decided on it", async () => {
  const left = { "书/pending-第3章.raw.md": "昨天的稿", "书/pending-第3章 2.raw.md": "更早的稿" };
  const { context, store } = await createTestContext({ projectRoot: "书", files: left });
  // Both writes start at once and take turns by path. The first finds yesterday's draft, which is
  // not its own, and moves it to the first free number: 2 is taken, so 3. The second meets a copy
  // of its own task and simply overwrites it.
  await Promise.all(["新稿", "新稿，又长了"].map((text) => writePendingArchive(context, "第3章", text)));
  expect(store.snapshot()).toEqual({
    "书/pending-第3章.raw.md": "新稿，又长了",
    "书/pending-第3章 2.raw.md": "更早的稿",
    "书/pending-第3章 3.raw.md": "昨天的稿",
  });
});

test("a text whose comparison came to no answer stays beside the next one; one turned down makes room for it", async () => {
  const { context, store } = await createTestContext({ projectRoot: "书" });
  const show = (modified: string) => writePendingArchiveForDiff(context, { ...DIFF, modified });
  await show("没有打开的一版");
  // The first copy still counts as shown, so it moves to number 2. The rejection then marks this
  // one as turned down, and the third text replaces it in place.
  await show("放弃的一版");
  await settlePendingArchiveForDiff(context, DIFF, "reject");
  await show("新的一版");
  expect(store.snapshot()).toEqual({
    "书/pending-第3章 ab.raw.md": "新的一版",
    "书/pending-第3章 ab 2.raw.md": "没有打开的一版",
  });
});

// The function runs between writing and dropping; the last value is what the file holds
// afterwards, undefined when it is gone.
test.each<[string, (device: TestContext) => unknown, string | undefined]>([
  ["its own goes", () => {}, undefined],
  ["one that the author was promised stays", ({ context }) => keepPendingArchive(context, "第3章"), "稿"],
  ["one that the task before has left stays", () => withTaskLock("另一件事", () => {}), "稿"],
  ["one that another window has replaced stays", ({ store }) => store.writeFile(COPY, "别处的稿"), "别处的稿"],
])("of the copies by its labels, a task clears away what it has written: %s", async (_, meanwhile, left) => {
  const device = await createTestContext({ projectRoot: "书" });
  await writePendingArchive(device.context, "第3章", "稿");
  await meanwhile(device);
  await dropPendingArchive(device.context, "第3章");
  expect(device.store.text(COPY)).toBe(left);
});

test("what is made before there is a book has its copy, too", async () => {
  const { context, store } = await createTestContext();
  await writePendingArchive(context, "a", "文");
  expect(store.snapshot()).toEqual({ ".novel/pending-a.raw.md": "文" });
  await deletePendingArchive(context, "a");
  expect(store.snapshot()).toEqual({});
});

test("a mirror never disturbs its generation", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { context, store } = await createTestContext({ projectRoot: "书" });
  // Each store call fails, the retried write included. Only the raw reply passes the error on,
  // because its caller needs a path that exists.
  store.beforeCall = () => {
    throw new Error("磁盘满");
  };
  await writePendingArchive(context, "a", "文");
  await deletePendingArchive(context, "a");
  expect(await listPendingArchives(context)).toEqual([]);
  await expect(writeRawOutputFile({ fs: store, root: "书" }, "chapter-12", "文")).rejects.toThrow("磁盘满");
});

test("a raw reply is kept under the time it came", async () => {
  // Only `Date` is faked, so real timers keep running. The date has to lie ahead of the real
  // clock: the raw output time never goes back, and the test before has already moved it to the
  // present.
  vi.useFakeTimers({ now: Date.UTC(2031, 2, 4, 5, 6, 7, 89), toFake: ["Date"] });
  const { store } = await createTestContext();
  const path = await writeRawOutputFile({ fs: store, root: "书" }, "chapter-12", "原文");
  vi.useRealTimers();
  expect(path).toBe("书/chapter-12-2031-03-04T05-06-07-089Z.raw.md");
  expect(store.text(path)).toBe("原文");
});
