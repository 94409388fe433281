/*
 * Checks that `numberedChapters` keeps one file per chapter number, the same that
 * `readChapterByIndex` opens.
 */
import { expect, test } from "vitest";
import { bookFiles, openTestBook } from "../../testing/written-book.ts";
import { readChapterByIndex } from "../platform/book/chapter-store.ts";
import { numberedChapters } from "./book-chapters.ts";

test("of two copies of a chapter's file, the one counts that opens in the studio", async () => {
  // Same id but different text, so the comparison shows which of the two files was kept.
  const copy = { "chapters/002-追兵 (1).md": "<!-- cid:bbbbbbbb -->\n正文二，改过\n" };
  const { project } = await openTestBook(bookFiles(copy));
  const chapters = await numberedChapters(project);
  expect(chapters.map(({ index }) => index)).toEqual([1, 2, 3]);
  expect(chapters[1]).toEqual(await readChapterByIndex(project, 2));
});
