/*
 * Checks that chapter files and ledgers stay with their chapters after the author has edited the
 * outline's text. The tests change the outline through updateProjectDoc, which leaves the files
 * where they are, then let followOutlineText bring files and notes under the new numbers. Some
 * read or save a chapter in between, while names and numbers still disagree. The scripted "继续" is
 * the author's consent; where no answer is given, no question is expected.
 */
import { expect, test } from "vitest";
import { readChapterText } from "../../../src/platform/book/chapter-store.ts";
import { saveRecapEntry, updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { saveChapter } from "../../../src/platform/book/save-chapter.ts";
import type { ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { BOOK, type BookChanges, bookFiles, openTestBook, textsByChapter } from "../../../testing/written-book.ts";
import { followOutlineText } from "./follow-outline-text.ts";

/**
 * Has neither a number nor an id marker, as when somebody types a heading by hand.
 */
const TYPED = "### 渡口\n\n船没来。\n\n";

/** The author types a chapter into the outline's text, in front of the second. */
async function openWithTypedChapter(...answers: ScriptedAnswer[]) {
  const book = await openTestBook(bookFiles(), ...answers);
  // The chapters are now 开端, 渡口, 追兵 and 翻墙, while the files of the last two are still numbered 002
  // and 003.
  await updateProjectDoc(book.project, "outline", (text) => text.replace("### 第2章", `${TYPED}### 第2章`));
  return book;
}

test("a note on a chapter doesn't take the place of another one's, after the author typed a chapter in", async () => {
  const { context, project, store, read } = await openWithTypedChapter("继续");
  expect(await followOutlineText(context, project)).toBe(true);
  // Number 3 belonged to 翻墙 until a moment ago. Had its entry not moved to 4 first, this one would
  // have replaced it.
  await saveRecapEntry(project, { index: 3, title: "追兵", summary: "追到城下。", weight: 2 });
  expect(project.recap.map(({ index, title, summary }) => [index, title, summary])).toEqual([
    [1, "开端", "进城。"],
    [3, "追兵", "追到城下。"],
    [4, "翻墙", "出城。"],
  ]);
  // The typed chapter has no text yet and shows up as an empty one.
  expect(Object.values(textsByChapter(store))).toEqual(["正文一", "", "正文二", "正文三"]);
  expect(read("foreshadowing.md")).toContain("- 埋设章：4");
  // There is nothing left to ask.
  expect(await followOutlineText(context, project)).toBe(true);
});

test("a chapter whose file lost its id in another program doesn't become the text of one typed in front", async () => {
  const book = await openTestBook(bookFiles({ "chapters/002-追兵.md": "正文二\n" }), "继续");
  const { context, project, store } = book;
  await updateProjectDoc(project, "outline", (text) => text.replace("### 第2章", `${TYPED}### 第2章`));
  // Nothing has moved yet. The file's number says 2, but its title is that of chapter 3, and its
  // text must be found there.
  expect([await readChapterText(project, 2), await readChapterText(project, 3)]).toEqual([undefined, "正文二\n"]);
  // Writes the text of 渡口 while 002-追兵.md still has the same number; that file must not be taken
  // for its own and overwritten.
  await saveChapter(project, { index: 2, title: "渡口" }, "新写的", {});
  expect(await followOutlineText(context, project)).toBe(true);
  expect(Object.values(textsByChapter(store))).toEqual(["正文一", "新写的", "正文二", "正文三"]);
});

/**
 * Takes the marker line off a chapter's file and keeps the text, as a one-entry change to spread
 * into others.
 */
const withoutId = (path: keyof typeof BOOK) => ({ [path]: BOOK[path].replace(/^<!--.*-->\n/, "") });
const [FIRST, SECOND, THIRD] = ["chapters/001-开端.md", "chapters/002-追兵.md", "chapters/003-翻墙.md"] as const;

// Each row has the changed files, the edit of the outline and the texts expected by chapter
// number. In the first, 渡口 comes in front of chapter 3, so the unmarked 003-翻墙.md belongs to
// chapter 4 and chapter 3 is empty.
test.each<[string, BookChanges, (outline: string) => string, string[]]>([
  [
    "the last one moves",
    withoutId(THIRD),
    (text) => text.replace("### 第3章", `${TYPED}### 第3章`),
    ["正文一", "正文二", "", "正文三"],
  ],
  [
    "the only one that has its id is cut out",
    { ...withoutId(FIRST), ...withoutId(THIRD) },
    (text) => text.replace(/### 第2章[^#]*/, ""),
    ["正文一", "正文三"],
  ],
  [
    "two have one title",
    { [SECOND]: undefined, "chapters/002-翻墙.md": "正文二", ...withoutId(THIRD) },
    (text) => text.replace("追兵", "翻墙").replace("### 第1章", `${TYPED}### 第1章`),
    ["", "正文一", "正文二", "正文三"],
  ],
  [
    "the outline has lost its ids, too",
    withoutId(SECOND),
    (text) => text.replace(/ <!--.*-->/g, "").replace("### 第1章", `${TYPED}### 第1章`),
    ["", "正文一", "正文二", "正文三"],
  ],
])("files that lost their ids stay with their chapters: %s", async (_, files, edit, texts) => {
  const { context, project, store } = await openTestBook(bookFiles(files), "继续");
  await updateProjectDoc(project, "outline", edit);
  // Read before any file is renamed: matching has to work with the old names, and again after the
  // move.
  const read = texts.map((_, at) => readChapterText(project, at + 1));
  expect((await Promise.all(read)).map((text = "") => text.trim())).toEqual(texts);
  expect(await followOutlineText(context, project)).toBe(true);
  expect(Object.values(textsByChapter(store))).toEqual(texts);
});

test("a file without an id doesn't hide the chapter's own, which has another number", async () => {
  const outline = BOOK["outline.md"].replace("追兵", "翻墙");
  const files = { "outline.md": outline, [SECOND]: undefined, "chapters/002-翻墙.md": "正文二" };
  const { project } = await openTestBook(bookFiles(files));
  // With the first chapter gone, the one with id cccccccc is number 2. 002-翻墙.md fits it by number
  // and title but has no marker; 003-翻墙.md has the id and must win.
  await updateProjectDoc(project, "outline", (text) => text.replace(/### 第1章[^#]*/, ""));
  expect(await readChapterText(project, 2)).toBe("正文三\n");
});

test("chapters that can't be listed don't pass for chapters in their places", async () => {
  const { context, project, store, notices } = await openWithTypedChapter();
  // An unreadable folder looks like one without chapters. The strict listing fails instead, so the
  // author gets a warning and no question, and may still go on.
  store.beforeCall = ({ operation, path }) => {
    if (operation === "readDir" && path.endsWith("chapters")) throw new Error("设备忙");
  };
  expect(await followOutlineText(context, project)).toBe(true);
  expect(notices.map(({ text }) => text)).toEqual([expect.stringContaining("设备忙")]);
});

test("an outline that came back without its ids doesn't lead the next chapter into another one's file", async () => {
  const book = await openTestBook(bookFiles(), "继续");
  // Takes all ids out of the outline and puts a chapter in front, so every number is off by one
  // and the outline has no id left to match the files by.
  const worked = (text: string) => text.replace(/ <!--.*-->/g, "").replace("### 第1章", `${TYPED}### 第1章`);
  await updateProjectDoc(book.project, "outline", worked);
  expect(await followOutlineText(book.context, book.project)).toBe(true);
  expect(Object.values(textsByChapter(book.store))).toEqual(["", "正文一", "正文二", "正文三"]);
  expect(book.read("recap.md")).toContain("## 第2章 开端");
});

test("the recap of a chapter that was cut out doesn't become that of the next one", async () => {
  const book = await openTestBook(bookFiles(), "继续");
  const last = "### 第3章 翻墙 <!-- cid:cccccccc -->";
  // The last chapter is exchanged for another with its own id, which ends up as number 4 behind
  // the typed one. The old recap has to keep its number and title instead of moving there.
  const cut = (text: string) => text.replace(last, "### 北上 <!-- cid:dddddddd -->");
  await updateProjectDoc(book.project, "outline", (text) => cut(text).replace("### 第2章", `${TYPED}### 第2章`));
  expect(await followOutlineText(book.context, book.project)).toBe(true);
  expect(book.read("recap.md")).toContain("## 第3章 翻墙");
  expect(book.read("recap.md")).not.toContain("北上");
});

test("what people know after a chapter that was cut out doesn't pass for what they know after the next one", async () => {
  const note = (fact: string) => ({ known: [{ person: "林舟", fact, keywords: [fact] }], unknown: [] });
  const knowledge = JSON.stringify({ v: 1, chapters: { 1: note("密道"), 2: note("追兵") } });
  const book = await openTestBook(bookFiles({ ".novel/knowledge.json": knowledge }), "继续");
  await updateProjectDoc(book.project, "outline", (text) => text.replace(/### 第1章[^#]*/, ""));
  await followOutlineText(book.context, book.project);
  // 追兵 is chapter 1 now and brings its note along; the note of the chapter cut out is gone, not
  // merged into it.
  expect(JSON.parse(book.read(".novel/knowledge.json") ?? "").chapters).toEqual({ 1: note("追兵") });
});

test("the author may say no, and a file in the way doesn't keep him from writing", async () => {
  // An undefined answer declines. The result is false, and not a single file may differ
  // afterwards.
  const declined = await openWithTypedChapter(undefined);
  const before = declined.store.snapshot();
  expect(await followOutlineText(declined.context, declined.project)).toBe(false);
  expect(declined.store.snapshot()).toEqual(before);

  const { context, project, store, notices } = await openWithTypedChapter();
  // Two files now claim the id of 翻墙, so the files can't follow. That ends in a warning and true,
  // since the author should still be able to write.
  await store.writeFile("雨夜/chapters/009-抄本.md", "<!-- cid:cccccccc -->\n正文三\n");
  expect(await followOutlineText(context, project)).toBe(true);
  expect(notices.at(-1)).toMatchObject({ level: "warn", text: expect.stringContaining("带有相同的 id 标记") });
});

test("a typed chapter keeps its text when the author types on", async () => {
  const { project, store, read } = await openWithTypedChapter();
  // Saving gives the typed chapter an id, in the outline and in its file. followOutlineText isn't
  // called in this test, so that id alone ties the two together.
  await saveChapter(project, { index: 2, title: "渡口" }, "他等到天亮。", { countAs: "manual" });
  await updateProjectDoc(project, "outline", (text) => text.replace(/### 第1章[^#]*/, ""));
  const [first] = project.outline.volumes[0]?.chapters ?? [];
  expect(first).toMatchObject({ index: 1, title: "渡口", id: expect.stringMatching(/^[a-z0-9]{8}$/) });
  // The chapter is number 1 by now, but its file keeps the old number beside 002-追兵.md, and
  // neither has overwritten the other.
  expect(read("chapters/002-渡口.md")).toBe(`<!-- cid:${first?.id} -->\n他等到天亮。`);
  expect(store.text("雨夜/chapters/002-追兵.md")).toContain("正文二");
});
