/*
 * Checks which sample a genre text leads to, and that the passage keeps the form that its readers
 * rely on.
 */
import { expect, test } from "vitest";
import { countWords } from "../../text/word-count.ts";
import { styleSampleFor } from "./style-samples.ts";

// Both 玄幻 and 规则怪谈 end at power, the lens for whatever has no sample of its own.
test.each([
  ["玄幻", "power"],
  ["规则怪谈", "power"],
  ["甜宠", "emotion"],
  ["悬疑", "suspense"],
  ["严肃文学", "literary"],
])("the sample for 「%s」 is short prose that no reader takes for headings or notes", (genre, expected) => {
  const { lens, text } = styleSampleFor(genre);
  expect(lens).toBe(expected);
  const paragraphs = text.split("\n");
  expect(paragraphs.length).toBeGreaterThanOrEqual(4);
  expect(paragraphs.length).toBeLessThanOrEqual(6);
  for (const paragraph of paragraphs) expect(paragraph).toMatch(/^[^\s#>]/);
  // Allows 130 to 170 words.
  expect(Math.abs(countWords(text) - 150)).toBeLessThanOrEqual(20);
});
