/*
 * Pins down which chapters of a book are read, which of them give way when the budget is short,
 * and how the chapter list and the saved plan are written. The books are made up from volume sizes
 * alone, so the expected chapter numbers can be worked out by hand. The tests share no changing
 * state and can run in any order.
 */
import { expect, test } from "vitest";
import { estimateTokens } from "../../text/token-budget.ts";
import {
  compactChapterList,
  fitSamplePicks,
  type ListedChapter,
  type PickReason,
  parseSamplePicks,
  pickSampleChapters,
  samplePickReason,
  serializeSamplePicks,
} from "./sample-plan.ts";

/**
 * One number makes a book without volumes, several make one volume each. Titles start again at 灯0
 * in each volume, so they don't identify a chapter.
 */
const book = (...volumes: number[]): ListedChapter[] =>
  volumes.flatMap((count, volume) =>
    Array.from({ length: count }, (_, i) => ({ title: `灯${i}`, volume: volumes.length > 1 ? `第${volume}卷` : "" })),
  );
const picked = (chapters: ListedChapter[]) => pickSampleChapters(chapters).map(({ index }) => index + 1);

// Fifteen places are the limit: of 16 chapters, number 15 is left out and the last one stays. With
// volumes of 30, 30 and 40, the chapters on both sides of a border are read: 30 and 31, 60 and 61.
test.each([
  ["a short book whole", book(12), [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]],
  ["one more than fits", book(16), [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 16]],
  ["one volume", book(100), [1, 2, 3, 4, 12, 21, 30, 38, 47, 56, 65, 73, 82, 91, 100]],
  ["three volumes", book(30, 30, 40), [1, 2, 3, 4, 17, 30, 31, 32, 45, 58, 60, 61, 73, 86, 100]],
  ["nothing", [], []],
])("the chapters that are read: %s", (_, chapters, numbers) => expect(picked(chapters)).toEqual(numbers));

test("more volumes than places: the earlier ones", () => {
  // Three openings and the final chapter leave 11 places for the borders. They go to six volume
  // heads and five tails, so 61 is read and 60 is not.
  expect(picked(book(...Array(20).fill(10)))).toEqual([1, 2, 3, 10, 11, 20, 21, 30, 31, 40, 41, 50, 51, 61, 200]);
  // Chapter 100 also ends its volume, but "final" takes precedence over "volumeTail".
  expect([0, 29, 30, 31, 99].map((index) => samplePickReason(book(30, 70), index))).toEqual([
    "opening",
    "volumeTail",
    "volumeHead",
    "sample",
    "final",
  ]);
});

test("what doesn't fit goes by its weight, the opening never", () => {
  const reasons: PickReason[] = ["opening", "sample", "volumeTail", "volumeHead", "sample", "final"];
  const picks = reasons.map((reason, index) => ({ index, reason, tokens: 10 }));
  const dropped = (budget: number) => fitSamplePicks(picks, budget).dropped.map(({ index }) => index);
  // Six picks make 60 tokens. For 45 the samples go, the later one first, which leaves 40. For 25
  // the tail and the head follow, and for 5 the final chapter too.
  expect([60, 45, 25, 5].map(dropped)).toEqual([[], [4, 1], [4, 1, 2, 3], [4, 1, 2, 3, 5]]);
  // The opening stays although its 10 tokens exceed the budget of 5, so a caller still has to cut
  // the text.
  expect(fitSamplePicks(picks, 5).kept).toEqual([picks[0]]);
});

test("the list of a long book names its gaps", () => {
  const chapters = book(1000, 1000).map((chapter) => ({ ...chapter, title: "雨夜来客与旧账".repeat(3) }));
  const lines = compactChapterList(chapters).split("\n");
  expect(estimateTokens(lines.join("\n"))).toBeLessThan(6100);
  const gaps = lines.filter((line) => line.endsWith("章从略）"));
  // One gap in each volume: the chapters at the border, 1000 and 1001, are listed between the two.
  expect(gaps).toHaveLength(2);
  expect(lines.at(-1)).toContain("第2000章");
  expect(lines.slice(-5, -1).map((line) => line.slice(0, 10))).toEqual([
    gaps[0]?.slice(0, 10),
    "- 第1000章 雨",
    "- 第1001章 雨",
    "（第1002~199",
  ]);
  // A list that is short enough names every chapter and has no gap line.
  expect(compactChapterList(book(2))).toBe("- 第1章 灯0\n- 第2章 灯1");
});

test("a plan reads back, and an edited one as far as it goes", () => {
  const pick = { index: 3, title: "灯", reason: "final", words: 10, tokens: 8, kept: false } as const;
  const plan = {
    version: 1,
    bookTitle: "青灯",
    createdAt: "",
    totalChapters: 4,
    stage: "full",
    picks: [pick],
  } as const;
  expect(parseSamplePicks(serializeSamplePicks({ ...plan, picks: [pick] }))).toEqual(plan);
  // "toString" is a name that every plain object inherits, so a careless lookup would accept it as
  // a reason; it has to become "sample". The entries with a fractional index, a negative one and
  // null are dropped, and missing fields get defaults.
  const edited = '{"version":1,"picks":[{"index":3,"reason":"toString"},{"index":2.5},{"index":-1},null]}';
  expect(parseSamplePicks(edited)).toEqual({
    version: 1,
    bookTitle: "",
    createdAt: "",
    totalChapters: 0,
    stage: "preview",
    picks: [{ index: 3, title: "", reason: "sample", words: 0, tokens: 0, kept: true }],
  });
  // Broken JSON, an array, another version and a plan without picks give no plan at all, instead
  // of an error or an empty one.
  expect(["{", "[]", '{"version":2,"picks":[]}', '{"version":1}'].map(parseSamplePicks)).toEqual(
    Array(4).fill(undefined),
  );
});
