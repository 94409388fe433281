/*
 * Pins down which file counts as a chapter's text, and what becomes of a text that a write
 * replaces, on a file store held in memory. The helpers build a small project from file names and
 * from plans in the form "title id"; a test then runs the chapter functions on it and compares
 * texts, the store's whole snapshot or the versions kept under a key. Files, call log and injected
 * faults all live in the store, so each test builds its own project. Faults are set through
 * beforeCall after the files are in place, so that they hit the call under test and not the
 * set-up.
 */
import { expect, test } from "vitest";
import { stripChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import type { Outline } from "../../../core/project/outline/outline-model.ts";
import { runWithFaults } from "../../../testing/fault-loop.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { chapterWordCount } from "./chapter-cache.ts";
import { listChapterSnapshots, readChapterSnapshot } from "./chapter-history.ts";
import {
  askChapterIdConflict,
  type ChapterIdChoice,
  changeChapterText,
  chapterInfoFromPath,
  findChapter,
  listChapters,
  moveChapterToTrash,
  previousChapterTexts,
  readChapterByIndex,
  readChapterText,
  type WriteChapterOptions,
  writeChapterFile,
  writtenChapterIndexes,
} from "./chapter-store.ts";

/**
 * The id line ends in a line break and the text follows at once, so a raw file is marker plus
 * text. Assertions on raw files need it; those on chapter texts must leave it out.
 */
const marker = (id: string) => `<!-- cid:${id} -->\n`;

/** A plan whose chapters stand at the given numbers, each as "title id". */
function outline(chapters: Record<number, string>): Outline {
  const planned = Object.entries(chapters).map(([index, words]) => {
    const [title = "", id] = words.split(" ");
    // For a plan entry of one word, id is undefined, and spreading that adds no key: "新" gives a
    // chapter without an id, "夜雨 ab12cd34" one with it.
    return { index: Number(index), title, summary: "", ...(id && { id }) };
  });
  return { title: "书", volumes: [{ title: "第一卷", chapters: planned }] };
}

/**
 * Takes a ready store, for tests that need files outside the chapters folder or are handed a store
 * by the fault loop.
 */
function bookOf(fs: MemoryFileStore, chapters: Record<number, string> = {}) {
  return { fs, root: "书", outline: outline(chapters) };
}

function book(files: Record<string, string>, chapters: Record<number, string> = {}, mtimes = false) {
  // Names are relative to the chapters folder, so "trash/005-旧稿.md" lands in its trash and
  // "003-x.md/y" makes a folder that merely looks like a chapter file.
  const inBook = Object.entries(files).map(([name, text]) => [`书/chapters/${name}`, text]);
  return bookOf(new MemoryFileStore(Object.fromEntries(inBook), { mtimes }), chapters);
}

const titles = (chapters: { index: number; title: string }[]) => chapters.map((c) => `${c.index} ${c.title}`);

test("the listing holds chapter files by number, with the outline's titles and without the id line", async () => {
  const files = {
    "0010-终章.md": "尾",
    "002-b.md": `${marker("ab12cd34")}雨`,
    "001-a.md": "风",
    "notes.md": "x",
    "003-x.md/y": "",
  };
  const chapters = await listChapters(book(files, { 1: "开端", 7: "夜雨 ab12cd34" }));
  // The outline has id ab12cd34 at 7, but the file is numbered 2: the title comes by the id, while
  // the listing keeps the file's own number. Chapter 10 is not in the plan and takes its title
  // from the file name. The folder 003-x.md and notes.md drop out.
  expect(titles(chapters)).toEqual(["1 开端", "2 夜雨", "10 终章"]);
  expect(chapters[1]).toMatchObject({ id: "ab12cd34", content: "雨", path: "书/chapters/002-b.md" });
});

test("a second listing reads only what changed", async () => {
  const project = book({ "001-a.md": "一", "002-b.md": "二" }, {}, true);
  await listChapters(project);
  await project.fs.writeFile("书/chapters/002-b.md", "改");
  // Emptied after the outside write, so that the log holds the second listing alone. The folder
  // itself has to be read again to notice a change, which is why readDir is filtered out below.
  project.fs.calls.length = 0;
  expect((await listChapters(project)).map(({ content }) => content)).toEqual(["一", "改"]);
  const reads = project.fs.calls.filter(({ operation }) => operation !== "readDir");
  expect(reads.map(({ path }) => path)).toEqual(["书/chapters/002-b.md"]);
});

test("a text that was replaced while a listing read it is not remembered", async () => {
  const project = book({ "001-a.md": "旧" });
  const { fs } = project;
  const readMany = fs.readTextMany;
  fs.readTextMany = async (paths) => {
    const texts = await readMany?.(paths);
    // By now the batch has fetched "旧", and the write puts "新" in place before the listing gets to
    // see its result. A listing that remembered what it was handed would go on serving the old
    // text.
    await writeChapterFile(project, 1, "a", "新", { existing: undefined });
    return texts ?? [];
  };
  await listChapters(project);
  // Put back before the last read; through the wrapper, that read could write the chapter again
  // and hide a stale text.
  fs.readTextMany = readMany;
  expect(await readChapterText(project, 1)).toBe("新");
});

// The batch case fails readFile along with readTextMany, since reading the files one by one would
// otherwise be a way round the fault.
test.each([
  ["in the batch", (operation: string) => operation === "readTextMany" || operation === "readFile"],
  ["in the folder", (operation: string) => operation === "readDir"],
])("a read that fails %s once does not make a chapter unwritten", async (_, fails) => {
  const project = book({ "001-a.md": "一" });
  project.fs.beforeCall = ({ operation }) => {
    if (fails(operation)) throw new Error("磁盘忙");
  };
  await expect(listChapters(project, { strict: true })).rejects.toThrow("读取章节目录失败（chapters/）：磁盘忙");
  await expect(findChapter(project, { index: 1 }, { fresh: true })).rejects.toThrow("磁盘忙");
  // Without strict, the failure shows as an empty set. The same project must see chapter 1 as soon
  // as the fault is lifted, so the empty answer may not be remembered.
  expect(await writtenChapterIndexes(project)).toEqual(new Set());
  project.fs.beforeCall = undefined;
  expect(await writtenChapterIndexes(project)).toEqual(new Set([1]));
});

// Strict has to tell a folder that isn't there from one that can't be read: the first gives an
// empty list, the second throws, as in the test before.
test("a restored book without its empty chapters folder has no chapters, and that is no failure", async () => {
  const fs = new MemoryFileStore({ "书/novel.json": "{}" });
  expect(await listChapters(bookOf(fs), { strict: true })).toEqual([]);
});

test("of two files with one number the one that the outline knows counts, else the first", async () => {
  const files = { "003-旧.md": `${marker("old00000")}旧`, "003-新.md": `${marker("new00000")}新`, "004-x.md": "四" };
  const known = book(files, { 3: "新 new00000" });
  expect(await readChapterText(known, 3)).toBe("新");
  expect(await previousChapterTexts(known, 4, 5)).toEqual([{ index: 3, text: "新" }]);
  // The files go in as b, then a, and a is still the one that counts: the first is the first by
  // name.
  const unknown = book({ "012-b.md": "乙", "012-a.md": "甲" });
  expect(await readChapterText(unknown, 12)).toBe("甲");
});

test("a chapter is found by its id first, then by its number", async () => {
  const project = book({ "005-x.md": `${marker("xxxxxxxx")}甲`, "009-y.md": `${marker("yyyyyyyy")}乙` });
  const found = async (id: string | undefined, index?: number) =>
    (await findChapter(project, { ...(id && { id }), ...(index && { index }) }))?.content;
  // Id and number point to different files here: 5 alone would give "甲". An unknown id falls back
  // to the number if there is one, and finds nothing without it.
  expect(await found("yyyyyyyy", 5)).toBe("乙");
  expect(await found("yyyyyyyy")).toBe("乙");
  expect(await found("zzzzzzzz", 5)).toBe("甲");
  expect(await found("zzzzzzzz")).toBeUndefined();
  expect(await found(undefined, 9)).toBe("乙");
});

test("a last look before overwriting sees what another window wrote", async () => {
  const project = book({ "001-a.md": "旧", "002-b.md": `${marker("ab12cd34")}旧` });
  await listChapters(project);
  await project.fs.writeFile("书/chapters/001-a.md", "新");
  await project.fs.writeFile("书/chapters/002-b.md", `${marker("ab12cd34")}新`);
  // The old text is the expected answer: the writes went straight to the store, past the chapter
  // functions, and a plain look may answer from what the listing remembered. Whoever is about to
  // overwrite has to ask for a fresh one.
  expect((await findChapter(project, { index: 1 }))?.content).toBe("旧");
  expect((await findChapter(project, { index: 1 }, { fresh: true }))?.content).toBe("新");
  expect((await findChapter(project, { id: "ab12cd34" }, { fresh: true }))?.content).toBe("新");
});

test("earlier texts come nearest first and skip chapters that are still empty", async () => {
  const project = book({ "006-f.md": "六", "007-g.md": "七", "008-h.md": " \n", "009-i.md": "九", "010-j.md": "十" });
  // Chapter 8 holds nothing but white space and doesn't use up one of the three places, so the
  // search goes on to 6.
  expect(await previousChapterTexts(project, 10, 3)).toEqual([
    { index: 9, text: "九" },
    { index: 7, text: "七" },
    { index: 6, text: "六" },
  ]);
  expect(await previousChapterTexts(project, 10, 0)).toEqual([]);
  expect(await writtenChapterIndexes(project)).toEqual(new Set([6, 7, 9, 10]));
});

test.each([
  ["书/chapters/005-夜雨.md", { index: 5, title: "夜雨", id: "ab12cd34" }],
  ["书/chapters/trash/005-夜雨.md", undefined],
  ["另一本/chapters/005-夜雨.md", undefined],
  ["书/chapters/notes.md", undefined],
])("chapter of a path: %s", (path, info) => {
  expect(chapterInfoFromPath(book({}), path, `${marker("ab12cd34")}文`)).toEqual(info);
});

test("words are counted without the id line", async () => {
  const project = book({ "001-a.md": `${marker("ab12cd34")}他 走了。` });
  const [chapter] = await listChapters(project);
  expect(chapter && chapterWordCount(project, chapter)).toBe(4);
});

/**
 * The key is the chapter's id, or "i" and its number when it has none, such as "i1". The list
 * comes newest first.
 */
const versions = (project: ReturnType<typeof book>, key: string) => listChapterSnapshots(project.fs, project.root, key);

test("a chapter keeps its file through a new title, and every replaced text becomes a version", async () => {
  const project = book({}, { 5: "夜雨 ab12cd34" });
  const path = await writeChapterFile(project, 5, "夜雨", "甲");
  expect(path).toBe("书/chapters/005-夜雨.md");
  expect(project.fs.text(path)).toBe(`${marker("ab12cd34")}甲`);
  expect(await versions(project, "ab12cd34")).toEqual([]);

  // The plan still says "夜雨", and the new title doesn't rename the file either. The reason is that
  // of the write that replaces a text, so "manual" ends up on the version of "甲".
  expect(await writeChapterFile(project, 5, "雨停", "乙", { reason: "manual" })).toBe(path);
  // Replaces "乙" by itself and still leaves a version, because the newest one holds "甲". The next
  // write finds the digest of "乙" on the newest version and stores nothing, so four writes make
  // two versions.
  await writeChapterFile(project, 5, "雨停", "乙");
  await writeChapterFile(project, 5, "雨停", "乙");
  const [second, first, ...more] = await versions(project, "ab12cd34");
  expect(more).toEqual([]);
  expect([first?.reason, second?.reason]).toEqual(["manual", "save"]);
  expect(await readChapterSnapshot(project.fs, "书", "ab12cd34", first?.id ?? "")).toBe(`${marker("ab12cd34")}甲`);
});

test("two writers of one chapter: the text between them becomes a version, too", async () => {
  const project = book({ "001-a.md": "原" });
  await Promise.all([writeChapterFile(project, 1, "a", "甲"), writeChapterFile(project, 1, "a", "乙")]);
  expect(await readChapterText(project, 1)).toBe("乙");
  // These are "原" and "甲". If both writers had taken "原" for the text they replace, "甲" would be
  // gone without a version. The book has no ids, hence the key by number.
  expect((await versions(project, "i1")).map(({ words }) => words)).toEqual([1, 1]);
});

test("a file of another chapter at this number is left alone until the author decides", async () => {
  const files = { "005-旧稿.md": `${marker("zz99zz99")}旧`, "trash/005-旧稿.md": "更旧" };
  const plan = { 5: "夜雨 ab12cd34" };
  const write = async (answer: string | undefined) => {
    const project = book(files, plan);
    const { context, author } = await createTestContext({ answers: [answer] });
    const done = writeChapterFile(project, 5, "夜雨", "新", {
      onIdConflict: (conflict) => askChapterIdConflict(context, conflict),
    });
    // A path or an error message lands in the same variable, so that a refused write can be
    // compared like one that went through.
    const path = await done.catch((error: Error) => error.message);
    expect(author.questions[0]?.choices).toEqual(["收养对齐", "移入回收站", "取消"]);
    expect(author.questions[0]?.text.split("\n").slice(0, 2)).toEqual([
      "第5章文件「005-旧稿.md」的身份标记（zz99zz99）与新大纲章卡（ab12cd34）不一致，多半是重排大纲后的孤儿文件。",
      "也就是说：这里放着一份旧稿，不属于大纲里现在的第5章。",
    ]);
    return { project, path };
  };

  const cancelled = await write(undefined);
  expect(cancelled.path).toBe(
    "第5章文件「005-旧稿.md」的 id 标记与大纲不一致（文件 zz99zz99 / 大纲 ab12cd34）。请先在大纲里做结构调整或人工核对该文件，避免误覆盖。",
  );
  // The whole store is compared, so a cancelled write may not leave a version behind, either. The
  // plan is left out on the right, as a snapshot holds files alone.
  expect(cancelled.project.fs.snapshot()).toEqual(book(files).fs.snapshot());

  // The trash already has a 005-旧稿.md, so the file put aside gets its own id into its name. The
  // new text goes under the outline's title.
  const trashed = await write("移入回收站");
  expect(trashed.path).toBe("书/chapters/005-夜雨.md");
  expect(trashed.project.fs.snapshot()).toEqual({
    "书/chapters/005-夜雨.md": `${marker("ab12cd34")}新`,
    "书/chapters/trash/005-旧稿.md": "更旧",
    "书/chapters/trash/005-旧稿-zz99zz99.md": `${marker("zz99zz99")}旧`,
  });

  // Adopting keeps the old file name and gives the file the outline's id. The old text is kept
  // under the id it had, zz99zz99, and not under the one that takes over.
  const adopted = await write("收养对齐");
  expect(adopted.project.fs.text("书/chapters/005-旧稿.md")).toBe(`${marker("ab12cd34")}新`);
  expect(await versions(adopted.project, "zz99zz99")).toHaveLength(1);
});

test("a file that was put aside makes way for a new one of the same name", async () => {
  const project = book({ "003-翻墙.md": `${marker("zz99zz99")}旧` }, { 3: "翻墙 ab12cd34" });
  await writeChapterFile(project, 3, "翻墙", "新", { onIdConflict: async () => "trash" });
  // Here the name is free in the trash, so no id is added, and once the file has moved the new one
  // can take the plain name. No version appears, as the old text lives on in the trash.
  expect(project.fs.snapshot()).toEqual({
    "书/chapters/003-翻墙.md": `${marker("ab12cd34")}新`,
    "书/chapters/trash/003-翻墙.md": `${marker("zz99zz99")}旧`,
  });
});

test("a chapter's present text is changed below its id, and the old one becomes a version", async () => {
  const project = book({ "002-夜.md": `${marker("ab12cd34")}沈青来了` }, { 2: "夜 ab12cd34" });
  const [chapter] = await listChapters(project);
  if (!chapter) throw new Error("no chapter");
  // Makes the listed chapter stale. The change must be given the text as it is now; working from
  // chapter.content would lose "又走了".
  await project.fs.writeFile(chapter.path, `${marker("ab12cd34")}沈青来了又走了`);
  // Returns the text without its id line, and the file is expected to have the line again
  // afterwards. Returning undefined, as below, means that there is nothing to change and gives
  // false.
  const change = (raw: string) => stripChapterIdMarker(raw).replaceAll("沈青", "沈清");
  expect(await changeChapterText(project, chapter, change, "proofread")).toBe(true);
  expect(project.fs.text(chapter.path)).toBe(`${marker("ab12cd34")}沈清来了又走了`);
  expect((await versions(project, "ab12cd34")).map(({ reason }) => reason)).toEqual(["proofread"]);
  expect(await changeChapterText(project, chapter, () => undefined, "proofread")).toBe(false);
  expect(await readChapterText(project, 2)).toBe("沈清来了又走了");
});

test.each<[string, string | undefined, string]>([
  ["a file that is gone", undefined, "第2章在保存期间被移动或删除"],
  ["a file that now holds another chapter", `${marker("zz99zz99")}别章`, "第2章在保存期间被移动或删除"],
  ["a text of which no version can be kept", `${marker("ab12cd34")}今稿`, "磁盘已满"],
])("%s is not changed", async (_, now, message) => {
  const project = book({ "002-夜.md": `${marker("ab12cd34")}旧` }, { 2: "夜 ab12cd34" });
  const [chapter] = await listChapters(project);
  if (!chapter) throw new Error("no chapter");
  if (now === undefined) await project.fs.delete(chapter.path);
  else await project.fs.writeFile(chapter.path, now);
  // Set for all three rows. In the first two, the expected message shows that the write was
  // refused on account of the file and not of the full disk.
  project.fs.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path.includes("chapter-history")) throw new Error("磁盘已满");
  };
  await expect(changeChapterText(project, chapter, () => "新", "typeset")).rejects.toThrow(message);
  expect(project.fs.text(chapter.path)).toBe(now);
});

test("a model's text waits while the one in its place can't be kept; what the author typed doesn't", async () => {
  const project = book({ "002-夜.md": `${marker("ab12cd34")}旧稿` }, { 2: "夜 ab12cd34" });
  // The fault stays on, because requireChapterSnapshot tries a second time and would get over a
  // single failure.
  project.fs.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path.includes("chapter-history")) throw new Error("磁盘已满");
  };
  await expect(writeChapterFile(project, 2, "夜", "新稿", { reason: "ai" })).rejects.toThrow("磁盘已满");
  expect(await readChapterText(project, 2)).toBe("旧稿");
  // Nothing is lost when the model only went on.
  await writeChapterFile(project, 2, "夜", "旧稿，续写", { reason: "ai" });
  // This replaces all of the text, and no version can be kept of it; still the write goes through,
  // because refusing it would cost the author what he has just typed.
  await writeChapterFile(project, 2, "夜", "手写", { reason: "manual" });
  expect(await readChapterText(project, 2)).toBe("手写");
});

test("a leftover with the same number does not get the real chapter overwritten", async () => {
  const files = { "041-今夜.md": `${marker("old00000")}今夜`, "041-夜雨.md": `${marker("ab12cd34")}夜雨` };
  const known = book(files, { 41: "夜雨 ab12cd34" });
  expect(await writeChapterFile(known, 41, "夜雨", "新")).toBe("书/chapters/041-夜雨.md");
  expect(known.fs.text("书/chapters/041-今夜.md")).toBe(files["041-今夜.md"]);

  // Neither file has the outline's id: the first is put aside, and the new name is already taken by the second.
  const lost = book(files, { 41: "夜雨 new00000" });
  await writeChapterFile(lost, 41, "夜雨", "新", { onIdConflict: async () => "trash" });
  // The file with this id is the second one, whose name the new text needs. A single version under
  // it shows that its text was kept before it was replaced.
  expect(await versions(lost, "ab12cd34")).toHaveLength(1);
});

test("a chapter typed into the outline by hand gets a file beside the one that had its number", async () => {
  const files = { "002-乙.md": `${marker("bbbbbbbb")}乙文` };
  // "乙" has moved to 3 while its file still begins with 002. Its id ties the file to chapter 3,
  // which leaves chapter 2 without a text, although a file has its number.
  const project = book(files, { 2: "新章", 3: "乙 bbbbbbbb" });
  expect(await readChapterText(project, 2)).toBeUndefined();
  await writeChapterFile(project, 2, "新章", "新文");
  expect(project.fs.snapshot()).toEqual(book({ ...files, "002-新章.md": "新文" }).fs.snapshot());
  expect([await readChapterText(project, 2), await readChapterText(project, 3)]).toEqual(["新文", "乙文"]);
});

/** Their files have the numbers from before. */
test.each([
  ["deleted", { 1: "甲 aaaaaaaa", 2: "丙 cccccccc", 3: "丁 dddddddd", 4: "戊 eeeeeeee" }, [1, 2, 3]],
  ["added", { 1: "甲 aaaaaaaa", 2: "新 ffffffff", 3: "乙 bbbbbbbb", 4: "丙 cccccccc", 5: "丁 dddddddd" }, [1, 3, 4, 5]],
  ["moved", { 1: "丁 dddddddd", 2: "甲 aaaaaaaa", 3: "乙 bbbbbbbb", 4: "丙 cccccccc", 5: "戊 eeeeeeee" }, [1, 2, 3, 4]],
  ["added, and all ids lost,", { 1: "新", 2: "甲", 3: "乙", 4: "丙", 5: "丁" }, [2, 3, 4, 5]],
  ["added, and one id lost,", { 1: "甲 aaaaaaaa", 2: "新", 3: "乙", 4: "丙 cccccccc", 5: "丁 dddddddd" }, [1, 3, 4, 5]],
])("a chapter %s in the outline's text: the others keep their own", async (_, plan, written) => {
  const texts = { 甲: "aaaaaaaa", 乙: "bbbbbbbb", 丙: "cccccccc", 丁: "dddddddd" };
  // In every row the files are 001-甲 to 004-丁, each with its id. "戊" and "新" have no file, so
  // their numbers are missing from the expected lists.
  const files = Object.entries(texts).map(([title, id], at) => [`00${at + 1}-${title}.md`, `${marker(id)}${title}`]);
  const project = book(Object.fromEntries(files), plan);
  const titleAt = (index: number) => plan[index as keyof typeof plan]?.split(" ")[0];
  expect(await writtenChapterIndexes(project)).toEqual(new Set(written));
  const latest = written.at(-1) ?? 0;
  // In the row "moved", the last written number is 4, which the plan gives to "丙": its text has to
  // come under 4, although its file is numbered 3.
  expect(await previousChapterTexts(project, latest + 1, 1)).toEqual([{ index: latest, text: titleAt(latest) }]);

  const before = project.fs.snapshot();
  for (const index of written) {
    expect(await readChapterText(project, index)).toBe(titleAt(index));
    const path = await writeChapterFile(project, index, titleAt(index) ?? "", `新${titleAt(index)}`);
    // The path written to must have held this very chapter before. A new file would have no entry
    // in the earlier snapshot, and a neighbour's would have another text. Each file is written
    // once, so one snapshot taken before the loop will do.
    expect(before[path]).toContain(`-->\n${titleAt(index)}`);
  }
});

test("the next chapter is not written yet because one that was cut out of the outline had its number", async () => {
  const files = { "001-甲.md": `${marker("aaaaaaaa")}甲文`, "002-乙.md": `${marker("bbbbbbbb")}乙文` };
  // The id of "甲" is in both plan and file, which lets the outline rule out the file with
  // bbbbbbbb. In the conflict test above no file's id was in the plan, and there the file at the
  // number still counted as the chapter's, so the author was asked.
  const project = book(files, { 1: "甲 aaaaaaaa", 2: "丙 cccccccc" });
  expect(await writtenChapterIndexes(project)).toEqual(new Set([1]));
  expect(await readChapterText(project, 2)).toBeUndefined();
  await writeChapterFile(project, 2, "丙", "丙文");
  expect(project.fs.text("书/chapters/002-乙.md")).toBe(files["002-乙.md"]);
  expect(await readChapterText(project, 2)).toBe("丙文");
});

test("a written chapter that was taken out at the outline's end is no part of the book any more", async () => {
  const files = { "001-甲.md": `${marker("aaaaaaaa")}甲文`, "002-乙.md": `${marker("bbbbbbbb")}乙文` };
  expect(await writtenChapterIndexes(book(files, { 1: "甲 aaaaaaaa" }))).toEqual(new Set([1]));
  // An outline that knows no text by its id takes none away.
  expect(await writtenChapterIndexes(book(files, { 1: "甲" }))).toEqual(new Set([1, 2]));
});

test("a new chapter is written beside the file that a neighbour has under its name", async () => {
  const files = { "003-翻墙.md": `${marker("ab12cd34")}开端的正文` };
  // The file named after chapter 3 belongs to chapter 1 by its id, so the plain name is taken, and
  // chapter 3 gets its own id appended.
  const project = book(files, { 1: "开端 ab12cd34", 3: "翻墙 ef56ab78" });
  const beside = "003-翻墙-ef56ab78.md";
  // The second round must find the file of the first again, even though it is told that none
  // exists. Otherwise "初稿" would be replaced without the version that is counted below.
  for (const text of ["初稿", "正文三"]) {
    expect(await writeChapterFile(project, 3, "翻墙", text, { existing: undefined })).toBe(`书/chapters/${beside}`);
  }
  expect([await readChapterText(project, 1), await readChapterText(project, 3)]).toEqual(["开端的正文", "正文三"]);
  expect(await versions(project, "ef56ab78")).toHaveLength(1);
  expect(await versions(project, "ab12cd34")).toEqual([]);

  // Without an id there is no name that is its own.
  const unmarked = book(files, { 1: "开端 ab12cd34", 3: "翻墙" });
  await expect(writeChapterFile(unmarked, 3, "翻墙", "正文三")).rejects.toThrow("这次没有写入。");
  expect(unmarked.fs.snapshot()).toEqual(book(files).fs.snapshot());
});

test.each([
  ["another title", "渡口 dddddddd", undefined],
  ["another title and no id yet", "渡口", undefined],
  ["the same title", "夜 dddddddd", undefined],
  ["the title of several and no id yet", "夜", undefined],
  ["a title that only the old file has, and no id yet", "翻墙", "翻墙的正文"],
])("the text of a chapter that is gone is not that of the next one with its number: %s", async (_, third, text) => {
  // The old file is called "翻墙" in the last row alone. In the others it is "夜", the title that
  // chapter 1 has as well, so for a chapter 3 named "夜" without an id the title can't tell whose
  // text it is.
  const title = text ? "翻墙" : "夜";
  const files = { "001-夜.md": `${marker("aaaaaaaa")}一`, [`003-${title}.md`]: `${marker("cccccccc")}${title}的正文` };
  const project = book(files, { 1: "夜 aaaaaaaa", 2: "灯 bbbbbbbb", 3: third });
  expect(await readChapterText(project, 3)).toBe(text);
  expect(await writtenChapterIndexes(project)).toEqual(new Set(text ? [1, 3] : [1]));
});

test("the file of a chapter that is gone is only written over when the author says so", async () => {
  const files = { "001-甲.md": `${marker("aaaaaaaa")}一`, "002-夜.md": `${marker("zz99zz99")}旧` };
  const write = async (plan: string, choice: ChapterIdChoice) => {
    const project = book(files, { 1: "甲 aaaaaaaa", 2: plan });
    // The message is checked if the write is refused, but a write that goes through skips the
    // check. Which of the two happened shows in the values returned below.
    await writeChapterFile(project, 2, "夜", "新", { existing: undefined, onIdConflict: async () => choice }).catch(
      (error: Error) => expect(error.message).toContain("第2章文件「002-夜.md」的 id 标记与大纲不一致（文件 zz99zz99"),
    );
    const { "书/chapters/002-夜.md": now, "书/chapters/trash/002-夜.md": trashed } = project.fs.snapshot();
    return [now, trashed, (await versions(project, "zz99zz99")).length];
  };
  const old = files["002-夜.md"];
  expect(await write("夜 ab12cd34", "cancel")).toEqual([old, undefined, 0]);
  // No version is needed, since the file itself is in the trash. Adopting writes over it, so there
  // the count is 1, under the old id.
  expect(await write("夜 ab12cd34", "trash")).toEqual([`${marker("ab12cd34")}新`, old, 0]);
  expect(await write("夜 ab12cd34", "adopt")).toEqual([`${marker("ab12cd34")}新`, undefined, 1]);
  // The outline has no id that the file could take on, so even "adopt" leaves it as it was.
  expect(await write("夜", "adopt")).toEqual([old, undefined, 0]);
});

test("a text whose chapter made way for another one meanwhile is not written under its number", async () => {
  const project = book({}, { 1: "楔子 zzzzzzzz", 2: "夜 aaaaaaaa" });
  // The id says whose text this is: the plan now has aaaaaaaa at 2 and another chapter at 1. The
  // write is refused instead of being sent on to 2.
  const late = writeChapterFile(project, 1, "夜", "新文", { id: "aaaaaaaa", existing: undefined });
  await expect(late).rejects.toThrow("第1章在保存期间被移动或删除，这次没有写入。请刷新后再保存。");
  expect(project.fs.snapshot()).toEqual({});
});

test("the trash never replaces what it holds, whatever the case of the names", async () => {
  const files = {
    "005-X.md": "甲",
    "trash/005-x.md": "乙",
    "trash/005-x-aaaaaaaa.md": "丙",
    "trash/005-x-aaaaaaaa-1.md": "丁",
  };
  const project = book(files);
  await moveChapterToTrash(project, "书/chapters/005-X.md", "aaaaaaaa");
  // Taken, when case is ignored, are the plain name, the one with the id and the one with -1 after
  // it, which leaves -2. The file keeps its own capital X.
  expect(project.fs.text("书/chapters/trash/005-X-aaaaaaaa-2.md")).toBe("甲");
});

test("writing many chapters whose files are known to be new costs the same for each", async () => {
  const callsFor = async (count: number) => {
    const project = book({});
    for (let index = 1; index <= count; index++) {
      await writeChapterFile(project, index, "章", `第${index}章`, { existing: undefined });
    }
    expect(project.fs.calls.filter(({ operation }) => operation === "readDir")).toEqual([]);
    return project.fs.calls.length;
  };
  // Twice the chapters must make exactly twice the calls. A cost that grows with the book would
  // break this, and so would one that is paid once per book.
  expect(await callsFor(40)).toBe(2 * (await callsFor(20)));
});

test.each<[string, WriteChapterOptions | "restore"]>([
  ["saving", {}],
  ["adopting a file", { onIdConflict: async (): Promise<ChapterIdChoice> => "adopt" }],
  ["putting a file aside", { onIdConflict: async (): Promise<ChapterIdChoice> => "trash" }],
  ["restoring a version", "restore"],
])("%s: whatever store call fails, every text that was there still is", async (_, options) => {
  const isConflict = typeof options === "object" && options.onIdConflict;
  // Two files have number 5, and the trash already holds the name of one, so that putting aside,
  // overwriting and keeping a version can each run into a text that must survive. The stored
  // version's name needs the right form to be listed; its digest is not compared with its text.
  const files = {
    "书/chapters/005-夜雨.md": `${marker(isConflict ? "zz99zz99" : "ab12cd34")}今稿`,
    "书/chapters/005-别稿.md": `${marker("yy88yy88")}别稿`,
    "书/chapters/trash/005-别稿.md": "弃稿",
    "书/.novel/chapter-history/ab12cd34/1700000000000-0123456789abcdef-save-2.md": `${marker("ab12cd34")}初稿`,
  };
  await runWithFaults(
    files,
    async (fs) => {
      const project = bookOf(fs, { 5: "夜雨 ab12cd34" });
      if (options !== "restore") return writeChapterFile(project, 5, "夜雨", "新稿", options);
      const [version] = await listChapterSnapshots(fs, "书", "ab12cd34");
      const text = await readChapterSnapshot(fs, "书", "ab12cd34", version?.id ?? "");
      // Strict, so that a failed read ends the restore instead of passing for a chapter without a
      // file, whose text nobody would keep.
      const existing = await readChapterByIndex(project, 5, { strict: true });
      return writeChapterFile(project, 5, "夜雨", text, { existing, reason: "restore" });
    },
    ({ store, result }) => {
      // All files are joined, because a text may end up in the chapter, the trash or the history;
      // it counts as kept wherever it stands.
      const texts = Object.values(store.snapshot()).join("|");
      for (const text of ["今稿", "别稿", "弃稿", "初稿"]) expect(texts).toContain(text);
      // A run that failed may have stopped before the new text was written, so that text is asked
      // for after a success alone. Restoring writes "初稿", which is checked above.
      if (result.ok && options !== "restore") expect(texts).toContain("新稿");
    },
  );
});
