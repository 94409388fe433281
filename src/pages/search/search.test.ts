/*
 * Checks the book search from the folding of letters to the finished result. The folding and query
 * tables call their functions directly, while the other tests open a test book from a map of paths
 * to texts and run searchBook() on it. They pin down which texts are covered, how sources are
 * ordered and cut, and what a hit's snippet and marks look like. The last test keeps one book open
 * across changes, so that an outdated index would show.
 */
import { expect, test } from "vitest";
import { charactersTemplate } from "../../../core/project/bible/new-book-documents.ts";
import { premiseTemplate } from "../../../core/project/bible/premise.ts";
import { storylineTemplate } from "../../../core/project/bible/storyline.ts";
import { bookFiles, openTestBook, ROOT } from "../../../testing/written-book.ts";
import { writeChapterFile } from "../../platform/book/chapter-store.ts";
import { notifyProjectChanged } from "../../platform/change-notification.ts";
import { searchBook } from "./book-index.ts";
import { foldSearchText } from "./fold-text.ts";
import { parseSearchQuery } from "./search-terms.ts";

/**
 * Opens a new book for each call and returns the result alone. Tests that need the stats, or a
 * second search in the same book, call searchBook() themselves.
 */
async function search(files: Record<string, string>, query: string, options = {}) {
  const { context } = await openTestBook(files);
  return (await searchBook(context, ROOT, query, options)).result;
}

const inChapter = (text: string) => bookFiles({ "chapters/001-开端.md": text });

// Hits are found in the folded text but cut from the written one, so folding must not move any
// character. Plain lower-casing would turn "İ" into two code units, and would give "Σ" another
// form at the end of a word than inside it.
test.each([
  ["full-width letters are plain ones", "ＡＢＣ级", "abc级"],
  ["a Roman numeral folds alike beside a capital and without one", "A级 第Ⅱ区", "a级 第ⅱ区"],
  ["a letter that would grow stays, so that marks keep their places", "İA", "İa"],
  ["a letter doesn't depend on where its word ends", "ΟΔΟΣ", "οδοσ"],
])("folding: %s", (_, text, folded) => expect(foldSearchText(text)).toBe(folded));

// Order counts in the expected lists: terms stay in the order of their first appearance, so of
// nine words the last one is dropped.
test.each([
  ["blanks part the words", "林风  玉佩", ["林风", "玉佩"]],
  ["a phrase keeps its blank", "“天下 第一” 「他说：走」", ["天下 第一", "他说：走"]],
  ["a mark without its partner counts for nothing", "“林风", ["林风"]],
  ["what is said twice counts once", "ABC abc 『ＡＢＣ』", ["abc"]],
  ["eight words are enough", "一 二 三 四 五 六 七 八 九", ["一", "二", "三", "四", "五", "六", "七", "八"]],
  ["nothing is no word", ' "" ', []],
])("query: %s", (_, query, terms) => expect(parseSearchQuery(query)).toEqual(terms));

test("all words must stand in one text, in whatever line and case", async () => {
  const files = bookFiles({
    "chapters/001-开端.md": "林风进城。\n他握着 ＶＩＰ 玉佩。",
    "chapters/002-追兵.md": "林风出城。",
  });
  // The two words stand on different lines of chapter 1, and each line gives a hit. Chapter 2 has
  // the name without "vip" and drops out as a whole.
  const found = await search(files, "林风 vip");
  expect(found.sources.map(({ label, hitCount }) => [label, hitCount])).toEqual([["第1章 开端", 2]]);
});

test("a hit says where it stands, and marks every word around it", async () => {
  // Two wide blanks and 40 characters come before the name, hence character 42, which counts in
  // the untrimmed line. Lines count from 0, so the second one is 1.
  const line = `　　${"远".repeat(40)}林舟把玉佩给了林舟的弟弟${"近".repeat(40)}  `;
  const { sources } = await search(inChapter(`第一行\r\n${line}`), "林舟 玉佩", { snippetRadius: 5 });
  const [hit] = sources[0]?.hits ?? [];
  expect(hit).toMatchObject({ line: 1, character: 42, length: 2, lineText: line.trim() });
  // Five characters are kept on each side of the first mark. The second "林舟" lies beyond them and
  // therefore has no mark in the snippet.
  expect(hit?.snippet).toBe("…远远远远远林舟把玉佩给了…");
  expect(hit?.marks.map(({ start, end }) => hit.snippet.slice(start, end))).toEqual(["林舟", "玉佩"]);
});

// Each "𠮷" takes two code units. A radius of 5 has room for two of them and half of a third, which
// must be left out whole.
test("a snippet holds no half character", async () => {
  const { sources } = await search(inChapter(`𠮷𠮷𠮷𠮷𠮷玉佩𠮷𠮷𠮷𠮷𠮷`), "玉佩", { snippetRadius: 5 });
  expect(sources[0]?.hits[0]?.snippet).toBe("…𠮷𠮷玉佩𠮷𠮷…");
});

test("chapters don't crowd out the one document that has the word", async () => {
  const chapters = Array.from({ length: 100 }, (_, at) => [`chapters/${at + 101}-夜路.md`, "林舟巡夜。"]);
  const files = bookFiles({ ...Object.fromEntries(chapters), "world.md": "# 世界观设定\n\n林舟巡夜。\n" });
  const found = await search(files, "林舟巡夜");
  expect(found).toMatchObject({ totalHits: 101, sourceCount: 101, truncated: true });
  expect(found.groups).toMatchObject({ chapter: { hits: 100, sources: 100 }, canon: { hits: 1, sources: 1 } });
  // One of the 81 is the world document, so 80 of the 100 chapters are listed. The totals above
  // still count all 101.
  expect(found.sources).toHaveLength(81);
  expect(found.sources.at(-1)?.label).toBe("世界观设定");
});

test("a word that stands everywhere ends the scan, and the result says so", async () => {
  // Of 50 lines with the word, the scan takes 30, which becomes the hit count. The list of hits is
  // cut further, to 20.
  const found = await search(inChapter("了\n".repeat(50)), "了", { maxScanPerTerm: 30 });
  expect(found.sources[0]).toMatchObject({ hitCount: 30, truncated: true });
  expect(found.sources[0]?.hits).toHaveLength(20);
});

test("texts whose title has the word come first, then the order of the book", async () => {
  const files = bookFiles({
    "chapters/001-开端.md": "玉佩",
    "chapters/002-追兵.md": "玉佩",
    "outline.md": "# 雨夜\n\n## 卷一\n\n### 第1章 开端\n\n### 第2章 玉佩\n\n### 第3章 玉佩\n",
    "chapters/003-翻墙.md": "玉佩",
  });
  const { sources } = await search(files, "玉佩");
  const chapters = sources.filter(({ group }) => group === "chapter");
  // The outline's titles decide here, not the file names: the file 追兵 appears as 第2章 玉佩. Chapter 1
  // comes first in the book but last here, because its title lacks the word.
  expect(chapters.map(({ label }) => label)).toEqual(["第2章 玉佩", "第3章 玉佩", "第1章 开端"]);
});

test("what a new book's documents say of themselves is not found", async () => {
  const templates = bookFiles({
    "premise.md": premiseTemplate(),
    "synopsis.md": storylineTemplate(),
    "characters.md": charactersTemplate(),
    "style.md": "# 文风样例\n\n（在此粘贴文风样例）\n",
    "outline.md": "# 雨夜\n\n## 第一卷\n\n### 第1章 开端\n\n（在这里写这一章的情节梗概，或让 AI 生成大纲）\n",
    "foreshadowing.md": "# 伏笔台账\n\n> 每个伏笔一节\n",
    "chapters/001-开端.md": "  \n",
  });
  const { context } = await openTestBook(templates);
  const { stats } = await searchBook(context, ROOT, "的");
  // The stats tell what the index covers, so no documents here means that the templates were left
  // out, not merely that the word didn't occur in them.
  expect(stats).toEqual({ chapters: 2, docs: 0, materials: 0, reports: 0 });
});

// Each case adds the same few characters to a document that is otherwise still a template. That
// must be enough to bring the document in, and the list must hold nothing else.
test.each([
  ["a brief without its first sentence", { "premise.md": premiseTemplate({ genre: "都市异闻" }) }, "创作要求"],
  ["a story line that has only its ending", { "synopsis.md": `${storylineTemplate()}\n都市异闻\n` }, "故事主线"],
  [
    "the note of a volume without chapters",
    {
      "outline.md":
        "# 雨夜\n\n## 第一卷\n\n- 都市异闻\n\n### 第1章 待生成\n\n（在这里写这一章的情节梗概，或让 AI 生成大纲）\n",
    },
    "大纲",
  ],
])("a document that is only begun is searched, too: %s", async (_, files, label) => {
  expect((await search(bookFiles(files), "都市异闻")).sources.map((source) => source.label)).toEqual([label]);
});

test("the marks by which the program knows chapters are no part of the outline", async () => {
  const { sources } = await search(bookFiles(), "开端");
  expect(sources.flatMap(({ hits }) => hits.map(({ snippet }) => snippet))).toEqual(["### 第1章 开端"]);
  expect((await search(bookFiles(), "cid")).totalHits).toBe(0);
});

test("materials, reports on other books and ideas open where they lie", async () => {
  const files = bookFiles({
    "materials/灯市.md": "玉佩当铺",
    "materials/benchmarks/长夜/teardown-report.md": "玉佩当铺",
    "inbox.md": "# 灵感速记\n\n- [ ] 玉佩当铺\n",
    "review.md": "# 体检报告\n\n玉佩当铺\n",
  });
  const { sources } = await search(files, "玉佩当铺");
  // The report is keyed by the name of its folder, the plain material by its file name. The
  // comparison covers the order of the sources as well.
  expect(sources.map(({ key, meta }) => [key, meta])).toEqual([
    ["material:benchmark:长夜", { kind: "material", name: "拆书报告 · 长夜", benchmark: "长夜" }],
    ["material:灯市.md", { kind: "material", name: "灯市.md" }],
    ["inbox", { kind: "inbox" }],
    ["doc:review", { kind: "doc", docKind: "review" }],
  ]);
});

test("a change is found at once, and an unreadable book is not an empty one", async () => {
  const { context, store, project } = await openTestBook(bookFiles());
  // Every call uses the same context, so an index kept from the first search would miss the
  // chapter written after it.
  const hits = async (query: string) => (await searchBook(context, ROOT, query)).result.totalHits;
  expect(await hits("灯油")).toBe(0);
  await writeChapterFile(project, 2, "追兵", "灯油尽了。");
  notifyProjectChanged();
  expect(await hits("灯油")).toBe(1);

  await store.delete(`${ROOT}/novel.json`);
  notifyProjectChanged();
  // Without this rejection, a lost book would look like one that has 0 hits.
  context.projectRoot = undefined;
  await expect(hits("灯油")).rejects.toThrow("这本书打不开了：项目文件可能已被删除或改名。");
});
