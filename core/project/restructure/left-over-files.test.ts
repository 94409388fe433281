/*
 * Checks that chapter texts, recaps and clues stay with their own chapter when the outline loses,
 * gains or shifts chapters, above all when several share one title. A test opens a book, changes
 * its outline through `drop`, a structure operation or an edit of the outline's text, then reads
 * the result back. Because `openNamesakes` repeats a chapter's plan in its text, recap and clue,
 * `told` can show by plain string comparison whether a note ended up at the wrong chapter. File
 * names are asserted separately, since a dropped chapter's file keeps its name and may occupy the
 * one a moved chapter would take.
 */
import { expect, test } from "vitest";
import { readChapterText } from "../../../src/platform/book/chapter-store.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { saveChapter } from "../../../src/platform/book/save-chapter.ts";
import type { Question } from "../../../testing/scripted-author.ts";
import { type BookChanges, bookFiles, type OpenTestBook, openTestBook } from "../../../testing/written-book.ts";
import { parseOutline } from "../outline/outline-document.ts";
import { outlineChapters } from "../outline/outline-model.ts";
import { followOutlineText } from "./follow-outline-text.ts";
import { prepareApplyOutline } from "./outline-commit.ts";
import { applyStructureOp } from "./structure-commands.ts";

const agree = ({ choices }: Question) => choices?.[0];

/**
 * Plans take these ids by position, so a book from `openNamesakes` can have at most four chapters.
 */
const IDS = ["aaaaaaaa", "bbbbbbbb", "cccccccc", "dddddddd"];
const heading = (title: string, plan: string, at: number) => `### ${title} <!-- cid:${IDS[at]} -->\n\n${plan}\n\n`;

/** Written chapters of one title. Of each its plan is told again in its text, its recap and its clue. */
function openNamesakes(title: string, plans: readonly string[]): Promise<OpenTestBook> {
  const chapters: BookChanges = Object.fromEntries(
    plans.map((plan, at) => [`chapters/00${at + 1}-${title}.md`, `<!-- cid:${IDS[at]} -->\n${plan}\n`]),
  );
  // The chapters are spread in last, so a title that matches one of the names set to undefined
  // would still get its file.
  const files = bookFiles({
    "outline.md": `# 雨夜\n\n## 卷\n\n${plans.map((plan, at) => heading(title, plan, at)).join("")}`,
    "recap.md": plans.map((plan, at) => `## 第${at + 1}章 ${title} ★★\n\n${plan}\n`).join("\n"),
    "foreshadowing.md": plans.map((plan, at) => `## 伏笔：${plan}\n- 埋设章：${at + 1}\n`).join("\n"),
    "chapters/001-开端.md": undefined,
    "chapters/002-追兵.md": undefined,
    "chapters/003-翻墙.md": undefined,
    ...chapters,
  });
  return openTestBook(files, ...Array(4).fill(agree));
}

/** Applies a new outline that no longer has the chapter; the others keep their ids. */
async function drop({ context, project, read }: OpenTestBook, id: string): Promise<void> {
  // The lookahead splits in front of each chapter heading without consuming it, so joining the
  // remaining blocks restores the outline. The id stands in the heading's comment, which is how
  // the block to drop is found.
  const [head = "", ...blocks] = (read("outline.md") ?? "").split(/^(?=### )/m);
  const outline = parseOutline([head, ...blocks.filter((block) => !block.includes(id))].join(""));
  const prepared = await prepareApplyOutline(context, project, outline);
  expect(await prepared.commit()).toBeDefined();
}

/** The plan of each chapter that has one, with what its text, its recap and its clue say, "" for what it has none of. */
function told({ project }: OpenTestBook): Promise<string[]> {
  const planned = outlineChapters(project.outline).filter(({ summary }) => summary);
  return Promise.all(
    planned.map(async ({ index, summary }) => {
      const text = (await readChapterText(project, index))?.trim() ?? "";
      const recap = project.recap.find((entry) => entry.index === index)?.summary ?? "";
      const clues = project.foreshadow.filter(({ plantedAt }) => plantedAt === index).map(({ title }) => title);
      // A missing part leaves its separating space behind unless it is at the end, so a chapter
      // without text gives "进城  进城 进城" and cannot equal `same("进城")`.
      return [summary, text, recap, clues.includes(summary) ? summary : ""].join(" ").trim();
    }),
  );
}

const same = (plan: string) => Array(4).fill(plan).join(" ");

test("a dropped chapter keeps its file, and the one that takes its number and title gets another name", async () => {
  const book = await openNamesakes("未命名", ["进城", "遇敌", "翻墙", "渡河"]);
  await drop(book, "bbbbbbbb");
  expect(await told(book)).toEqual(["进城", "翻墙", "渡河"].map(same));
  expect(book.read("chapters/002-未命名.md")).toContain("遇敌");
  // 翻墙 moves from 3 to 2, where its plain name is still held by the file of 遇敌, so its id is added
  // to the name.
  expect(book.read("chapters/002-未命名-cccccccc.md")).toContain("翻墙");
});

test("chapters move past a dropped one's file, each with its text, recap and clue", async () => {
  const book = await openNamesakes("未命名", ["进城", "遇敌", "翻墙"]);
  const dropped = book.read("chapters/003-未命名.md");
  await drop(book, "cccccccc");
  // The first insertion moves 遇敌 from 2 to 3, the number of the dropped file; the second moves it
  // on to 4 and 进城 to 2. The inserted chapters, now 1 and 3, have no plan, so `told` passes over
  // them.
  for (const beforeId of ["bbbbbbbb", "aaaaaaaa"]) {
    await applyStructureOp(book.context, book.project, { kind: "insert", volumeIndex: 0, beforeId, title: "未命名" });
  }
  expect(await told(book)).toEqual([same("进城"), same("遇敌")]);
  expect(await readChapterText(book.project, 3)).toBeUndefined();
  expect(book.read("chapters/003-未命名.md")).toBe(dropped);
  expect(book.read("chapters/004-未命名.md")).toContain("遇敌");
});

test("a chapter typed in the place of a dropped one is unwritten and gets a file of its own", async () => {
  const book = await openTestBook(bookFiles(), agree);
  await drop(book, "cccccccc");
  await updateProjectDoc(book.project, "outline", (text) => `${text}\n### 第3章 渡口\n`);
  expect(await readChapterText(book.project, 3)).toBeUndefined();
  await saveChapter(book.project, { index: 3, title: "渡口" }, "船没来。", { reason: "manual" });
  expect(book.read("chapters/003-渡口.md")).toContain("船没来。");
  expect(book.read("chapters/003-翻墙.md")).toContain("正文三");
});

test("a chapter typed in front of one of the same title can be written, and neither gets the other's notes", async () => {
  const book = await openNamesakes("夜", ["进城", "遇敌", "翻墙"]);
  const { context, project } = book;
  // The lookahead matches the start of the heading line that holds the id, so the new chapter,
  // typed without an id, becomes number 2 and pushes 遇敌 to 3.
  await updateProjectDoc(project, "outline", (text) => text.replace(/^(?=.*bbbbbbbb)/m, "### 夜\n\n渡口\n\n"));
  await saveChapter(project, { index: 2, title: "夜" }, "渡口", { reason: "manual" });
  const texts = () => Promise.all([1, 2, 3, 4].map(async (index) => (await readChapterText(project, index))?.trim()));
  // The texts must already be right here, before `followOutlineText` has run.
  expect(await texts()).toEqual(["进城", "渡口", "遇敌", "翻墙"]);
  expect(await followOutlineText(context, project)).toBe(true);
  // 渡口 has only a plan and a text. A third word would mean that it had picked up the recap or clue
  // that 遇敌 had under number 2.
  expect(await told(book)).toEqual([same("进城"), "渡口 渡口", same("遇敌"), same("翻墙")]);
  // Index 1 after the split is the line below the id marker, where the text begins.
  expect([2, 3, 4].map((index) => book.read(`chapters/00${index}-夜.md`)?.split("\n")[1])).toEqual([
    "渡口",
    "遇敌",
    "翻墙",
  ]);
});
