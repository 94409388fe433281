/*
 * Runs the fixing and the typesetting of a written test book from end to end, and compares the
 * files and the kept old versions with what should be there. Apart from the last, which runs on a
 * simulated phone and counts its calls, the tests open a fresh book, act on it and read the files
 * back. Some step in between: they save or delete a chapter after the scan, or use the store's
 * hook to take the task lock or to fail a write midway.
 */
import { expect, test } from "vitest";
import { releaseTaskLock, tryAcquireTaskLock } from "../../../core/ai/task-lock.ts";
import { SimulatedPhone } from "../../../testing/simulated-device.ts";
import { type BookChanges, bookFiles, type OpenTestBook, openTestBook, ROOT } from "../../../testing/written-book.ts";
import { listChapterSnapshots } from "../../platform/book/chapter-history.ts";
import { loadProject } from "../../platform/book/project-loader.ts";
import { NativeFileStore } from "../../platform/native/native-file-store.ts";
import { fixProofreadBook, fixProofreadChapter } from "./fix-chapters.ts";
import { proofreadBook } from "./proofread-book.ts";
import { applyTypeset, planTypeset } from "./typeset-book.ts";
import { DEFAULT_TYPESET_OPTIONS } from "./typeset-text.ts";

/**
 * Chapter 1 has an id line, two marks of the wrong width and a CRLF at its end; chapter 3 has no
 * id and one wrong word, 以经. These are the three fixes the tests count.
 */
const ROUGH: BookChanges = {
  "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n他来了,又走了.\r\n",
  "chapters/003-翻墙.md": "　　他以经走了。\n\n\n完。",
};
const open = (changes: BookChanges = ROUGH) => openTestBook(bookFiles(changes));
const written = ({ store }: OpenTestBook) =>
  store.calls.filter(({ operation }) => operation === "writeFile").map(({ path }) => path.replace("雨夜/", ""));
/**
 * The key is the chapter's id, or "i" and its number when it has none: chapter 3 is found under
 * "i3".
 */
const reasons = async ({ project }: OpenTestBook, key: string) =>
  (await listChapterSnapshots(project.fs, project.root, key)).map(({ reason }) => reason);

test("the whole book is fixed, and only what needs it is written", async () => {
  const book = await open();
  const { chapters, ...totals } = await proofreadBook(book.project);
  expect(totals).toEqual({ totalIssues: 3, totalFixable: 3, totalWords: 19 });
  expect(chapters.map(({ counts }) => counts.fixable)).toEqual([2, 0, 1]);

  expect(await fixProofreadBook(book.project)).toEqual({ chapters: 2, fixes: 3, left: 0 });
  // Id line and line endings stay; a chapter without an id gets none.
  expect(book.read("chapters/001-开端.md")).toBe("<!-- cid:aaaaaaaa -->\n他来了，又走了。\r\n");
  expect(book.read("chapters/003-翻墙.md")).toBe("　　他已经走了。\n\n\n完。");
  expect([await reasons(book, "aaaaaaaa"), await reasons(book, "i3")]).toEqual([["proofread"], ["proofread"]]);
  expect(written(book).some((path) => path.includes("/002-") || path.includes("bbbbbbbb"))).toBe(false);
  expect((await proofreadBook(book.project)).totalIssues).toBe(0);
  expect(await fixProofreadBook(book.project)).toEqual({ chapters: 0, fixes: 0, left: 0 });
});

test("what was saved since the scan is fixed, not written over", async () => {
  const book = await open();
  const [first] = (await proofreadBook(book.project)).chapters;
  if (!first) throw new Error("There is no chapter.");
  // The scan's record of the chapter still holds the old text with two fixes. The result of 1
  // shows that the file is read anew: the new sentence has a single narrow comma.
  await book.project.fs.writeFile(first.file.path, "<!-- cid:aaaaaaaa -->\n新写的,一句。");
  expect(await fixProofreadChapter(book.project, first.file)).toBe(1);
  expect(book.read("chapters/001-开端.md")).toBe("<!-- cid:aaaaaaaa -->\n新写的，一句。");
  await book.project.fs.delete(first.file.path);
  await expect(fixProofreadChapter(book.project, first.file)).rejects.toThrow("第1章没有正文文件可校对。");
});

test("typesetting writes what the preview showed", async () => {
  const book = await open();
  const plan = await planTypeset(book.project, DEFAULT_TYPESET_OPTIONS);
  expect(plan).toMatchObject({ totalChanges: 6, totalPunctuationFixes: 3 });
  expect(written(book)).toEqual([]);
  // The chapter got its id meanwhile: the text is the same.
  await book.project.fs.writeFile(
    "雨夜/chapters/003-翻墙.md",
    `<!-- cid:cccccccc -->\n${ROUGH["chapters/003-翻墙.md"]}`,
  );
  expect(await applyTypeset(book.project, plan)).toBe(2);
  // Unlike a fix, typesetting leaves LF at the end of this line, where the chapter had CRLF.
  expect(book.read("chapters/001-开端.md")).toBe("<!-- cid:aaaaaaaa -->\n他来了，又走了。\n");
  expect(book.read("chapters/003-翻墙.md")).toBe("<!-- cid:cccccccc -->\n他已经走了。\n\n完。");
  expect(await reasons(book, "cccccccc")).toEqual(["typeset"]);
});

test.each<[string, (book: OpenTestBook) => unknown, string]>([
  [
    "changed",
    ({ project }) => project.fs.writeFile("雨夜/chapters/003-翻墙.md", "改过"),
    "第3章在预览后已被改动，排版未应用（避免覆盖新内容）。请返回重新扫描。",
  ],
  [
    "gone",
    ({ project }) => project.fs.delete("雨夜/chapters/003-翻墙.md"),
    "第3章文件已不存在，排版未应用。请返回重新扫描。",
  ],
])("typesetting stops at a chapter that is %s since the preview", async (_, meanwhile, message) => {
  const book = await open();
  const plan = await planTypeset(book.project, DEFAULT_TYPESET_OPTIONS);
  await meanwhile(book);
  const now = book.read("chapters/003-翻墙.md");
  await expect(applyTypeset(book.project, plan)).rejects.toThrow(message);
  // Chapters are written in order: chapter 1 is done before chapter 3 stops the work, and it isn't
  // taken back.
  expect(book.read("chapters/001-开端.md")).toContain("他来了，又走了。\n");
  expect(book.read("chapters/003-翻墙.md")).toBe(now);
});

test("a task that begins meanwhile ends the fixing", async () => {
  const book = await open();
  // The lock is taken just as chapter 1 is being written. That write still goes through, and the
  // lock is noticed before chapter 3.
  book.store.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path.endsWith("001-开端.md")) tryAcquireTaskLock();
  };
  await expect(fixProofreadBook(book.project)).rejects.toThrow("有任务正在进行中（生成/批量/问答）");
  // The lock isn't part of the book; left taken, it would stop the tests after this one.
  releaseTaskLock();
  expect(book.read("chapters/001-开端.md")).toContain("他来了，又走了。");
  expect(book.read("chapters/003-翻墙.md")).toBe(ROUGH["chapters/003-翻墙.md"]);
});

test("a chapter whose old text can't be kept isn't fixed; the one before it is", async () => {
  const book = await open();
  // The old text of chapter 3 goes to the history before the new text goes to the file, so a
  // failure here leaves the chapter as it was.
  book.store.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path.includes("chapter-history/i3")) throw new Error("磁盘已满");
  };
  await expect(fixProofreadBook(book.project)).rejects.toThrow("磁盘已满");
  expect(book.read("chapters/001-开端.md")).toContain("他来了，又走了。");
  expect(book.read("chapters/003-翻墙.md")).toBe(ROUGH["chapters/003-翻墙.md"]);
});

test("on a phone a long book takes few steps, and stays as far as it has come when the author stops it", async () => {
  const files = Object.fromEntries(
    Array.from({ length: 100 }, (_, at) => [`chapters/${at + 101}-夜路.md`, "他来了,又走了.\n"]),
  );
  const phone = Object.assign(new SimulatedPhone(), { access: "all files" });
  for (const [path, text] of Object.entries(bookFiles(files))) phone.copyIn(`quillery/${path}`, text);
  const project = await loadProject(new NativeFileStore(phone.launch()), ROOT);
  const stop = new AbortController();
  const report = (done: number) => done === 20 && stop.abort();
  const stopped = await fixProofreadBook(project, { report, signal: stop.signal });
  // The stop is asked for at 20, but the work ends at 32: it doesn't take hold at once. Two fixes
  // a chapter make 64, and 100 − 32 leaves 68.
  expect(stopped).toEqual({ chapters: 32, fixes: 64, left: 68 });
  const isFixed = (text: string) => text.includes("，又走了。");
  const fixed = () => Object.entries(phone.snapshot()).filter(([path, text]) => /夜路/.test(path) && isFixed(text));
  expect(fixed()).toHaveLength(32);

  phone.calls.length = 0;
  expect(await fixProofreadBook(project)).toMatchObject({ chapters: 68, left: 0 });
  expect(fixed()).toHaveLength(100);
  // For each, earlier versions are looked for in two ways, and the old text and the new one are written and put into place.
  expect(phone.calls.length).toBeLessThan(68 * 6 + 20);
});
