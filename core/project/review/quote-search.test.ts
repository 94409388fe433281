import { expect, test } from "vitest";
import { createQuoteSearch, locateQuote, partitionByQuote } from "./quote-search.ts";
import type { ReviewIssue } from "./review-issues.ts";

test.each([
  ["over a line break", "他推开\n门", "他推开门", { line: 0, character: 0, length: 5 }],
  ["exactly, before a looser match", "他推 开门\r\n他推开门", " 他推开门 ", { line: 1, character: 0, length: 4 }],
  ["without the blanks of the quote", "一\n　　𠮷他 走", "𠮷 他走", { line: 1, character: 2, length: 5 }],
  [
    "without the marks and notes around it",
    "他推开门，雨停了",
    "「他推开门……」（第3章）",
    { line: 0, character: 0, length: 4 },
  ],
  [
    "by its first words, where some are left out",
    "他推开门走了",
    "他推开门走……。",
    { line: 0, character: 0, length: 5 },
  ],
  ["by its first words, before plain dots", "他推开门走了", "他推开门走...走远", { line: 0, character: 0, length: 5 }],
  ["with marks of its own", "门\n“门”", "“门”", { line: 1, character: 0, length: 3 }],
  [
    "with other marks",
    "他停了。\n“你走吧。”他说，“别回头。”",
    '"你走吧。"他说，"别回头。"',
    { line: 1, character: 1, length: 12 },
  ],
  ["with other marks and a note", "他说：“别回头。”", "「他说:别回头」（第3章）", { line: 0, character: 0, length: 7 }],
  ["not by other words", "“你走吧。”他说，“别回头。”", "你走了，他说别回头", null],
  ["not by a few letters between marks", "他说，好", "他说：好", null],
  ["only whole", "他推开", "他推开门", null],
  ["never when empty", "他", " ", null],
  ["never when nothing is quoted", "他……", "“……”", null],
])("a quote is found %s", (_, text, quote, position) => {
  expect(locateQuote(text, quote)).toEqual(position);
  expect(createQuoteSearch()(1, text, quote)).toEqual(position);
});

test("a remembered position goes with the text that it was found in", () => {
  const search = createQuoteSearch();
  expect(["门", "开门", "门"].map((text) => search(1, text, "门")?.character)).toEqual([0, 1, 0]);
});

test("issues that quote what the chapter doesn't say are set apart", () => {
  const issue = (quote: string) => ({ quote }) as ReviewIssue;
  const { kept, dropped } = partitionByQuote([issue(""), issue("（倒数第三段）"), issue("门"), issue("窗")], "开门");
  expect(kept.map(({ quote }) => quote)).toEqual(["", "（倒数第三段）", "门"]);
  expect(dropped.map(({ quote }) => quote)).toEqual(["窗"]);
});
