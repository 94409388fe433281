/*
 * Runs keyword extraction on whole questions against a few names and a one-sentence book, checking
 * the keywords and their order, then bounds its cost on a huge blank question.
 */
import { expect, test } from "vitest";
import { cpuTime } from "../../../../testing/cpu-time.ts";
import { extractQuestionKeywords } from "./question-keywords.ts";

/**
 * 林舟 also matches a question about 林舟舟, but the longer name is offered first and its part dropped.
 */
const NAMES = ["林舟", "林舟舟", "沈清", "VIP 室", "渡"];
const keywordsOf = (question: string) =>
  extractQuestionKeywords(question, NAMES, (word) => "他把玉佩握在手里，进了医馆。".includes(word));

// In 把玉佩偷走 the longest part that the book has is 把玉佩; stripping 把 leaves 玉佩, and 偷走 yields
// nothing.
test.each([
  ["names of the book, the longest first", "沈清和林舟舟是什么关系？", ["林舟舟", "沈清"]],
  ["a phrase in quotation marks is meant as it stands", "「他没有回头」在哪一章？", ["他没有回头"]],
  ["not one of question words, nor half a page", `「什么」和「${"长".repeat(30)}」`, []],
  ["case doesn't matter", "vip 室在哪里", ["VIP 室"]],
  ["without a name, what is left between question words", "那枚玉佩后来在谁手里？", ["玉佩", "手里"]],
  ["a verb that clings to a word isn't looked for", "医馆开在哪里？", ["医馆"]],
  ["nor one that stands beside it in the book, too", "谁把玉佩偷走？", ["玉佩"]],
  ["what the book doesn't have is looked for as it was asked", "铜钥匙在哪里？", ["铜钥匙"]],
  ["what a person is asked about, as far as the book has it", "沈清昨晚为什么躲进医馆后院？", ["沈清", "医馆"]],
  ["nothing to look for", "现在怎么样了？", []],
])("keywords: %s", (_, question, keywords) => expect(keywordsOf(question)).toEqual(keywords));

test("forty thousand blanks are no question", async () => {
  // Over 40 characters is no quotation, so the blanks and commas reach the splitting as well.
  const question = `「${" ".repeat(40_000)}」${"，".repeat(40_000)}`;
  expect(await cpuTime(() => keywordsOf(question))).toBeLessThan(500);
});
