/*
 * Checks how a new or edited outline gets into a book, on a small written book held in a test
 * store. Each test opens a book, prepares a change with `prepareApplyOutline` or
 * `prepareSaveOutline`, and then looks at what the commit does to the texts, the recap, the
 * project record and the questions put to the author. The answer handed to `openTestBook` decides
 * whether the confirmation is accepted. Preparing and committing are separate steps, so several
 * tests alter something between the two.
 */
import { afterEach, expect, test } from "vitest";
import { saveRecapEntry } from "../../../src/platform/book/project-docs.ts";
import { leastCpuTime } from "../../../testing/cpu-time.ts";
import { longBookFiles } from "../../../testing/long-book.ts";
import {
  BOOK,
  backupsIn,
  bookFiles,
  contentsOf,
  type OpenTestBook,
  openTestBook,
  ROOT,
  textsByChapter,
} from "../../../testing/written-book.ts";
import { replaceChapterSummary } from "../outline/chapter-header.ts";
import { chapterIndexList, findChapterBlock, parseOutlineBlocks } from "../outline/outline-blocks.ts";
import { parseOutline } from "../outline/outline-document.ts";
import { setBatchRunningProbe } from "./batch-probe.ts";
import { prepareApplyOutline, prepareSaveOutline } from "./outline-commit.ts";

// The probe is shared by the whole module. A test that fails while it reports a running batch
// would otherwise make the commits of later tests refuse.
afterEach(() => setBatchRunningProbe(() => false));

const applyOutline = ({ context, project }: OpenTestBook, text: string) =>
  prepareApplyOutline(context, project, parseOutline(text));

test("a revision that adds to an earlier volume leaves the later ones their texts", async () => {
  // Puts chapter 3 into a second volume with an inspiration of its own, so that the test can see
  // whether the note stays with that volume.
  const outline = BOOK["outline.md"].replace("### 第3章", "## 第二卷\n\n卷灵感：夜奔\n\n### 第3章");
  const book = await openTestBook(bookFiles({ "outline.md": outline }), "继续");
  // Only 翻墙 carries its id here; 开端 and 追兵 have to be recognised without one. The added chapter
  // takes number 3 and pushes 翻墙 from 3 to 4.
  const revised = "# 雨夜\n## 第一卷 起\n### 开端\n### 追兵\n### 新章\n## 第二卷\n### 翻墙 <!-- cid:cccccccc -->\n";
  const prepared = await applyOutline(book, revised);
  expect([prepared.baselineRaw, prepared.unmatchedVolumeNotes]).toEqual([outline, []]);
  expect(await prepared.commit()).toMatchObject({ moved: [{ id: "cccccccc", newIndex: 4 }], droppedIds: [] });
  expect(Object.values(textsByChapter(book.store))).toEqual(["正文一", "正文二", "", "正文三"]);
  expect(book.read("outline.md")).toBe(prepared.finalRaw);
  expect(book.project.outline.volumes[1]?.note?.inspiration).toBe("夜奔");
});

test("the recap of a chapter that a new outline drops outlives the next recap, as the author was promised", async () => {
  const book = await openTestBook(bookFiles(), "继续");
  const prepared = await applyOutline(
    book,
    "# 雨夜\n## 卷\n### 翻墙 <!-- cid:cccccccc -->\n### 城外 <!-- cid:dddddddd -->\n",
  );
  await prepared.commit();
  expect(book.author.questions[0]?.text).toContain("（第1章 开端 ★★），已原样保留在文件末尾");
  // 翻墙 now has number 1, which 开端 had before. Saving a recap for the new chapter 1 must not
  // replace the kept entry of the old one.
  await saveRecapEntry(book.project, { index: 1, title: "翻墙", summary: "重写：出城。", weight: 3 });
  // `prepare` plans with `keepDroppedFiles`, so the text of a dropped chapter stays where it was.
  expect(book.read("chapters/001-开端.md")).toBe(BOOK["chapters/001-开端.md"]);
  expect(book.read("recap.md")).toContain("进城。");
  expect(book.project.recap).toMatchObject([{ index: 1, summary: "重写：出城。" }]);
});

test("an old book's texts stay with their chapters between the comparison and the commit", async () => {
  // Takes the id markers out of the outline and the chapters alike. Ids are then drawn at random,
  // and a second draw at the commit would no longer fit the first.
  const unmarked = Object.entries(BOOK).map(([path, text]) => [path, text.replace(/ ?<!--.*-->\n?/g, "")]);
  const book = await openTestBook(bookFiles(Object.fromEntries(unmarked)), "继续");
  const prepared = await applyOutline(book, "# 雨夜\n## 卷\n### 开端\n### 夜探\n### 翻墙\n");
  await prepared.commit();
  expect(Object.values(textsByChapter(book.store)).map((text) => text.slice(0, 3))).toEqual([
    "正文一",
    "正文二",
    "正文三",
  ]);
});

test("declined, changed meanwhile or during a batch: nothing is written", async () => {
  // Without an agreeing answer the confirmation counts as declined.
  const book = await openTestBook(bookFiles(), undefined);
  const before = contentsOf(book.store);
  const prepared = await applyOutline(book, "# 雨夜\n## 卷\n### 新\n### 开端 <!-- cid:aaaaaaaa -->\n");
  expect(await prepared.commit()).toBeUndefined();
  // The same prepared outline is committed again: the probe is asked at each commit, before the
  // question.
  setBatchRunningProbe(() => true);
  await expect(prepared.commit()).rejects.toThrow("批量生成正在进行中，请先停止批量任务再应用新大纲。");
  setBatchRunningProbe(() => false);
  expect(contentsOf(book.store)).toEqual(before);
  // One more character is enough, since the commit compares the whole outline text with the one
  // read during preparation.
  await book.store.writeFile(`${ROOT}/outline.md`, `${BOOK["outline.md"]}改`);
  await expect(prepared.commit()).rejects.toThrow("大纲在确认期间被外部修改，请重新执行。");
  expect(backupsIn(book.store)).toEqual([]);
});

test("blocks are saved only over the chapters that they were made from", async () => {
  const book = await openTestBook(bookFiles());
  const blocks = parseOutlineBlocks(BOOK["outline.md"]);
  const chapters = chapterIndexList(blocks);
  const renamed = chapters.map((chapter) => ({ ...chapter, title: `${chapter.title}（旧）` }));
  // The shorter list fails on its length; the renamed one has the right length and fails on its
  // titles.
  for (const expected of [chapters.slice(1), renamed]) {
    const save = prepareSaveOutline(book.context, book.project, blocks, expected);
    await expect(save).rejects.toThrow("大纲在本次操作期间被外部修改，请重新执行。");
  }
});

test("a new summary in a long book asks nothing, touches no chapter file and is quick", async () => {
  // Its chapters are short: none of them is read.
  const files = [...longBookFiles({ chapterLength: 30, versions: 0 })].map(({ path, text }) => [
    `${ROOT}/${path}`,
    text,
  ]);
  const book = await openTestBook(Object.fromEntries(files));
  const save = async (summary: string) => {
    const blocks = parseOutlineBlocks(book.read("outline.md") ?? "");
    // Chapter numbers start at 1 and list places at 0, so chapter 1200 stands at 1199.
    const block = findChapterBlock(blocks, { index: 1200, title: chapterIndexList(blocks)[1199]?.title ?? "" });
    if (!block) throw new Error("no chapter");
    block.body = replaceChapterSummary(block.body, summary);
    const prepared = await prepareSaveOutline(book.context, book.project, blocks);
    return prepared.commit();
  };
  await save("初稿");
  // Only calls after the first save are counted, so whatever that one did is left out.
  const calls = book.store.calls.length;
  // The run number changes the summary each time; an unchanged outline would leave nothing to
  // write.
  const saveAgain = async (run: number) => expect(await save(`第${run}次修改`)).toBeDefined();
  expect(await leastCpuTime(saveAgain)).toBeLessThan(1000);
  const touched = book.store.calls.slice(calls).filter(({ path }) => /chapters\/\d/.test(path));
  expect(touched).toEqual([]);
  expect(book.author.questions).toEqual([]);
});
