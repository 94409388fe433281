/*
 * Checks how a place that the page reports is turned into a range of the chapter file, or into a
 * reason for refusing it. Most cases write one chapter into a test book and pass a selection or a
 * finding to its validator. The last two test the helpers for offsets and sentence bounds on plain
 * strings, without a book.
 */
import { expect, test } from "vitest";
import { createTestContext } from "../../../testing/test-context.ts";
import { bookFiles, ROOT } from "../../../testing/written-book.ts";
import {
  expandToSentence,
  offsetOfLineColumn,
  validateRewriteIssue,
  validateRewriteSelection,
} from "./rewrite-place.ts";

async function chapter(text: string) {
  const files = bookFiles({ "chapters/001-开端.md": text });
  return (await createTestContext({ files, projectRoot: ROOT })).context;
}

/**
 * The comment has 21 characters and the line break makes 22. The page counts from behind it, so a
 * selection from 0 to 2 lies at 22 to 24 in the file.
 */
const MARKER = "<!-- cid:aaaaaaaa -->\n";

test("a selection is found in the file behind the line that carries the chapter's id", async () => {
  const selection = { index: 1, start: 0, end: 2, text: "林青" };
  expect(await validateRewriteSelection(await chapter(`${MARKER}林青推门。`), selection)).toEqual({
    ok: true,
    selection: { file: "chapters/001-开端.md", text: "林青", start: 22, end: 24 },
  });
  // The range is still valid but holds 沈青 now, so the quoted text is what shows that the chapter
  // has changed.
  expect(await validateRewriteSelection(await chapter(`${MARKER}沈青推门。`), selection)).toEqual({
    ok: false,
    reason: "stale",
  });
});

// Each row spoils one aspect of a selection that would otherwise be accepted.
test.each([
  ["no-chapter", { index: 9 }],
  ["bad-index", { index: 1.5 }],
  ["bad-range", { end: 99 }],
  ["too-short", { end: 1, text: "林" }],
])("a selection is refused: %s", async (reason, change) => {
  const selection = { index: 1, start: 0, end: 2, text: "林青", ...change };
  expect(await validateRewriteSelection(await chapter(`${MARKER}林青推门。`), selection)).toEqual({
    ok: false,
    reason,
  });
});

test("positions can't be trusted in a chapter with other line endings", async () => {
  // The two characters stand before the "\r\n" and would match, yet the whole chapter is refused.
  const context = await chapter(`${MARKER}林青\r\n推门。`);
  expect(await validateRewriteSelection(context, { index: 1, start: 0, end: 2, text: "林青" })).toMatchObject({
    reason: "crlf",
  });
});

test("a flagged word stands for its sentence, and a short one is too little to ask for", async () => {
  const context = await chapter(`${MARKER}他走了。\n“雨下了一整夜，谁也没有忽然出门。”她说。`);
  // Lines count from 0 behind the id's line, and character 12 is where 忽然 begins. The sentence
  // found takes in both quotation marks but not 她说.
  const place = { index: 1, line: 1, character: 12, length: 2, quote: "忽然" };
  expect(await validateRewriteIssue(context, place)).toMatchObject({
    selection: { text: "“雨下了一整夜，谁也没有忽然出门。”" },
  });
  expect(await validateRewriteIssue(context, { ...place, line: 0, character: 0, quote: "他走" })).toEqual({
    ok: false,
    reason: "short-sentence",
  });
});

test("an indented line and a long one are known by what the finding quotes of them", async () => {
  const line = `　　${"雨下了一整夜，谁也没有出门，".repeat(10)}天亮了。`;
  const place = { index: 1, line: 0, character: 0, length: line.length };
  const context = await chapter(`${MARKER}${line}`);
  // The quote lacks the two leading spaces and stops at 120 characters, while the place spans the
  // whole line of 146. It must still match.
  expect(await validateRewriteIssue(context, { ...place, quote: line.trim().slice(0, 120) })).toMatchObject({
    ok: true,
  });
  expect(await validateRewriteIssue(context, { ...place, quote: "雪下了一整夜" })).toMatchObject({ reason: "stale" });
});

test.each([
  [1, 1, 4],
  [1, 9, 5],
  [2, 0, -1],
  [0, -1, -1],
])("line %i, character %i lies at %i", (line, character, offset) => {
  expect(offsetOfLineColumn("一二\n三四", line, character)).toBe(offset);
});

test("a sentence without an end is not taken whole", () => {
  const text = "字".repeat(300);
  // With no sentence mark in 300 characters the range stays as it was, so a rewrite doesn't
  // swallow the whole text.
  expect(expandToSentence(text, 100, 120)).toEqual({ start: 100, end: 120 });
});
