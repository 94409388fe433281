import { expect, test } from "vitest";
import { coverGradient, coverInitials, formatRelativeDay, formatShelfWords } from "./covers.ts";

test.each([
  ["《雪中·归途》", "雪中"],
  ["——", "书"],
  ["Deep Sea", "De"],
  ["龙𠮷传", "龙𠮷"],
])("the cover of %s reads %s", (title, initials) => expect(coverInitials(title)).toBe(initials));

test("a title keeps its colour, and titles spread over all of them", () => {
  expect(coverGradient("雨夜")).toBe(coverGradient("雨夜"));
  expect(new Set(Array.from({ length: 40 }, (_, i) => coverGradient(`第${i}本`))).size).toBe(5);
});

test.each([
  [9999, "9,999 字"],
  [10_000, "1 万字"],
  [12_345, "1.2 万字"],
  [20_000, "2 万字"],
])("%d words read %s", (words, text) => expect(formatShelfWords(words)).toBe(text));

test.each([
  ["2026-03-14T01:00:00Z", "今天"],
  ["2026-03-20T00:00:00Z", "今天"],
  ["2026-03-13T11:00:00Z", "昨天"],
  ["2026-02-13T00:00:00Z", "29 天前"],
  ["2026-01-05T12:00:00", "1/5"],
  ["某天", ""],
])("%s was %s", (time, text) => expect(formatRelativeDay(time, Date.parse("2026-03-14T12:00:00Z"))).toBe(text));
