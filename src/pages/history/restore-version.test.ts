/*
 * Drives the restoring and viewing of a version through a test book, whose scripted author answers
 * the comparison and whose notices and questions are recorded. The usual course is to open the
 * book with its answers, call restore, then check the returned flag, the chapter's file and the
 * last notice. Several tests step in between, changing the file while the question is open,
 * leaving a draft or making a write fail, to show that the present text survives. The task lock is
 * not tied to a book, so the test that takes it also gives it back.
 */
import { expect, test } from "vitest";
import { releaseTaskLock, tryAcquireTaskLock } from "../../../core/ai/task-lock.ts";
import { bookFiles, type OpenTestBook, openTestBook } from "../../../testing/written-book.ts";
import { listChapterSnapshots } from "../../platform/book/chapter-history.ts";
import { buildHistorySummary } from "./history-summary.ts";
import { restoreHistoryVersion, viewHistoryVersion } from "./restore-version.ts";

const NAME = "1700000000000-0123456789abcdef-manual-4.md";
const CHAPTER = "chapters/002-追兵.md";

/** The version comes from a time when the chapter had another id. */
const openBook = (...answers: Parameters<typeof openTestBook>[1][]) =>
  openTestBook(
    bookFiles({ [`.novel/chapter-history/bbbbbbbb/${NAME}`]: "<!-- cid:oldid000 -->\n旧正文二\n" }),
    ...answers,
  );

/**
 * The time is used for the wording alone; dirKey and id pick the file. That is why it may stay the
 * same when another version is restored.
 */
const restore = ({ context, project }: OpenTestBook, dirKey = "bbbbbbbb", id = NAME) =>
  restoreHistoryVersion(context, project, { dirKey, id, at: 1_700_000_000_000 });

const lastNotice = ({ notices }: OpenTestBook) => notices.at(-1)?.text ?? "";
const versionsOf = ({ project }: OpenTestBook) => listChapterSnapshots(project.fs, project.root, "bbbbbbbb");

// The snapshot carries the mark oldid000, but the file must keep bbbbbbbb, or the chapter would
// lose its link to the outline.
test("an accepted version comes back under the chapter's own id, and can be taken back itself", async () => {
  const book = await openBook("accept");
  expect(await restore(book)).toBe(true);
  expect(book.read(CHAPTER)).toBe("<!-- cid:bbbbbbbb -->\n旧正文二\n");
  expect(lastNotice(book)).toContain("已恢复第2章 追兵到");
  expect(book.author.questions[0]?.choices).not.toContain("regenerate");
  const [newest] = await versionsOf(book);
  expect(newest?.reason).toBe("restore");

  // Now the file equals the version, so the call ends before any question and uses up no answer.
  expect(await restore(book)).toBe(false);
  expect(lastNotice(book)).toBe("该版本与当前正文一致，无需恢复。");
  // The one answer given on opening is spent, so the second restore needs its own.
  book.author.expect("accept");
  expect(await restore(book, "bbbbbbbb", newest?.id)).toBe(true);
  expect(book.read(CHAPTER)).toBe("<!-- cid:bbbbbbbb -->\n正文二\n");
});

test("a chapter that lost its id and its text in another program gets its version back", async () => {
  const book = await openBook("accept");
  // Emptying the file takes away both the mark and the text, while the outline still knows the id.
  await book.store.writeFile(`雨夜/${CHAPTER}`, "");
  const { chapters, orphanVersions } = await buildHistorySummary(book.project);
  expect([chapters.map(({ id, index }) => [id, index]), orphanVersions]).toEqual([[["bbbbbbbb", 2]], 0]);
  expect(await restore(book)).toBe(true);
  // The file had no mark at this moment, and restoring doesn't add one.
  expect(book.read(CHAPTER)).toBe("旧正文二\n");
});

test.each<[string, (book: OpenTestBook) => unknown, string]>([
  [
    "saved meanwhile",
    ({ project }) => project.fs.writeFile("雨夜/chapters/002-追兵.md", "<!-- cid:bbbbbbbb -->\n改过"),
    "本章在对比期间已被改动",
  ],
  ["deleted meanwhile", ({ project }) => project.fs.delete("雨夜/chapters/002-追兵.md"), "本章文件在对比期间被删除"],
  ["turned down", () => undefined, "已取消恢复，正文保持原样。"],
])("nothing is written over a chapter that was %s", async (_, meanwhile, notice) => {
  const book = await openBook();
  let now: string | undefined;
  // The function runs while the comparison is open, which is after the chapter was first read and
  // before anything is written.
  book.author.expect(async () => {
    await meanwhile(book);
    // Taken after the interference, so the check below compares with what the other side left, not
    // with the text at the start.
    now = book.read(CHAPTER);
    return notice.startsWith("已取消") ? "reject" : "accept";
  });
  expect(await restore(book)).toBe(false);
  expect([book.read(CHAPTER), lastNotice(book).startsWith(notice)]).toEqual([now, true]);
  // Just the version from the fixture: a restore that is called off must not leave a copy of the
  // present text either.
  expect(await versionsOf(book)).toHaveLength(1);
});

test("unsaved text of the chapter comes first, whichever window has it", async () => {
  const book = await openBook();
  const draft = { id: "bbbbbbbb", index: 2, current: "正在写", baseline: "" };
  const key = `novel.studioDrafts:${book.project.root}`;
  // The draft lies in the stored key and not in an open page, as it would if another window had
  // it.
  await book.context.adapter.kv.set(key, { docs: {}, chapters: [draft], materials: [] });
  expect(await restore(book)).toBe(false);
  // No question was asked: the refusal comes before the comparison, so the author doesn't decide
  // in vain.
  expect([lastNotice(book), book.author.questions]).toEqual(["第2章有未保存的修改：请先保存或取消，再点一次。", []]);
});

test("the text stays when it can't be kept as a version", async () => {
  const book = await openBook("accept");
  // Fails the write into the history folder and no other. The chapter staying as it was shows that
  // the old text is kept first and the new one written after.
  book.store.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path.includes("chapter-history")) throw new Error("磁盘已满");
  };
  await expect(restore(book)).rejects.toThrow("磁盘已满");
  expect(book.read(CHAPTER)).toBe("<!-- cid:bbbbbbbb -->\n正文二\n");
});

test("a version without its chapter, one that is gone, and a running task are told apart", async () => {
  const book = await openBook();
  // Eight characters are enough to tell the refusals apart.
  const tell = async (...version: [string?, string?]) => {
    expect(await restore(book, ...version)).toBe(false);
    return lastNotice(book).slice(0, 8);
  };
  expect(await tell("zzzzzzzz")).toBe("这一章已不存在（");
  // An id that climbs out of the history folder ends like a version that can't be read.
  expect(await tell("bbbbbbbb", "../../../novel.json")).toBe("历史版本或当前正");
  expect(tryAcquireTaskLock()).toBe(true);
  expect(await tell()).toBe("有任务正在进行中");
  releaseTaskLock();
});

test("a version is shown beside the present text without the chapter's mark", async () => {
  const book = await openBook("reject");
  // NaN stands for a time that couldn't be told; the label must say so instead of failing.
  await viewHistoryVersion(book.context, book.project, { dirKey: "bbbbbbbb", id: NAME, at: Number.NaN });
  const [question] = book.author.questions;
  expect(question?.text).toBe("历史版本 · 第2章 追兵 · 未知时间（只读查看）");
  // The marks bbbbbbbb and oldid000 are both gone, so the comparison shows no difference that the
  // author didn't write.
  expect(question?.diff).toMatchObject({ baseline: "正文二\n", modified: "旧正文二\n", readonly: true });
});
