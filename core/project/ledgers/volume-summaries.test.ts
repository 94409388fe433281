/*
 * Checks the ledger of volume summaries from heading text to prompt lines, with most weight on
 * what happens when the outline changes. Small outlines and summaries are built by the two
 * helpers, so a case is mostly a matter of chapter ranges. The renumbering tests pass the old
 * ledger text, a map from old to new chapter numbers and the volumes as they stand after the
 * change. They compare headings closely, since a heading's number and range tie a summary to its
 * volume.
 */
import { expect, test } from "vitest";
import type { OutlineVolume } from "../outline/outline-model.ts";
import {
  formatVolumeSummaryLines,
  isVolumeSummaryStale,
  parseVolumeSummaries,
  pickVolumeSummaries,
  renumberVolumeSummaries,
  stripVolumePrefix,
  summarizableVolumes,
  type VolumeSummary,
  withVolumeSummary,
} from "./volume-summaries.ts";

/**
 * Both ends are included, so `from` one above `to` gives a volume without chapters.
 */
function volume(from: number, to: number): OutlineVolume {
  const chapters = Array.from({ length: to - from + 1 }, (_, i) => ({ index: from + i, title: "", summary: "" }));
  return { title: "", chapters };
}

function summary(volumeIndex: number, fromChapter: number, toChapter: number, text = "摘要"): VolumeSummary {
  return { volumeIndex, title: "风起青萍", fromChapter, toChapter, summary: text };
}

test.each([
  ["风起青萍（第31~60章）", "风起青萍", 31, 60],
  ["风起青萍 (第31-60章) ", "风起青萍", 31, 60],
  ["（第31—60章）", "", 31, 60],
  ["风起青萍", "风起青萍", null, null],
])("reads the heading end %j", (rest, title, fromChapter, toChapter) => {
  expect(parseVolumeSummaries(`## 第2卷 ${rest}\n\n摘要`)).toEqual([
    { volumeIndex: 2, title, fromChapter, toChapter, summary: "摘要" },
  ]);
});

test("the file lists the volumes in order and reads back the same", () => {
  const summaries = [summary(1, 1, 30), summary(2, 31, 60)];
  // Volume 2 goes in first and volume 1 twice, so this covers ordering, replacement of 旧, and the
  // file title that an empty ledger receives.
  const text = [summary(2, 31, 60), summary(1, 1, 30, "旧"), summary(1, 1, 30)].reduce(withVolumeSummary, "");
  expect(text).toBe("# 卷摘要\n\n## 第1卷 风起青萍（第1~30章）\n\n摘要\n\n## 第2卷 风起青萍（第31~60章）\n\n摘要\n");
  expect(parseVolumeSummaries(text)).toEqual(summaries);
});

test.each([
  ["第一卷：风起", "风起"],
  ["  第１２卷 · 风起 ", "风起"],
  ["风起", "风起"],
  ["第一卷", ""],
])("volume title %j without its number", (title, name) => {
  expect(stripVolumePrefix(title)).toBe(name);
  expect(formatVolumeSummaryLines([{ ...summary(1, 1, 30, "甲\n乙"), title }])).toBe(
    `- 第1卷${name && `《${name}》`}（第1~30章）：甲 乙`,
  );
});

test("a summary is stale as soon as its volume has other chapters", () => {
  expect(isVolumeSummaryStale(summary(2, 31, 60), volume(31, 60))).toBe(false);
  expect(isVolumeSummaryStale(summary(2, 31, 60), volume(31, 62))).toBe(true);
  expect(isVolumeSummaryStale(summary(2, 31, 60), { title: "", chapters: [] })).toBe(true);
  // A null bound equals no chapter index, so a summary without a range is stale for whatever
  // volume it is held against.
  const withoutRange = { ...summary(2, 31, 60), fromChapter: null, toChapter: null };
  expect(isVolumeSummaryStale(withoutRange, volume(31, 60))).toBe(true);
});

test("a summary follows its chapters to their new numbers, but not into a volume that has others", () => {
  const text =
    "# 卷摘要\n作者的话\n\n## 第1卷 起（第1~2章）\n\n甲\n\n## 第2卷 承（第3~4章）\n\n乙\n\n## 第3卷 转（第5~6章）\n\n丙\n";
  // 起 covered 1 and 2, now 1 and 3: no volume has exactly those, so it stays with volume 1, which
  // holds both, and loses its range. 承 moves to 4 and 5, exactly volume 2, and gets the new range.
  // 转 keeps only chapter 6, which is not more than half of its two, so it keeps number 3 without a
  // range.
  const volumes = [volume(1, 3), volume(4, 5), volume(6, 6)];
  const numbers = new Map([
    [1, 1],
    [2, 3],
    [3, 4],
    [4, 5],
    [5, 6],
    [6, null],
  ]);
  const renumbered = text.replace("（第1~2章）", "").replace("第3~4章", "第4~5章").replace("（第5~6章）", "");
  expect(renumberVolumeSummaries(text, numbers, { title: "", volumes })).toBe(renumbered);
});

// The chapter numbers stay the same here and only the volume borders move, so a summary finds its
// volume by range alone. When two fit the same volume, the one already under its number wins:
// 2:3~4 stays and 3:3~4 goes. In the last row no volume has exactly chapters 1 and 2, but neither
// has moved, so the range may stay.
test.each<[string, number[], string, string]>([
  ["goes along when a volume in front is gone", [2, 4], "1:1~2 3:3~4", "1:1~2 2:3~4"],
  ["goes along when a volume comes in front", [0, 2, 4], "1:1~2 2:3~4", "2:1~2 3:3~4"],
  ["takes the number from one that fits none", [2, 4], "1:1~2 2:5~5 3:3~4", "1:1~2 2:3~4"],
  ["gives way to a newer one of the same volume", [2, 4], "2:3~4 3:3~4", "2:3~4"],
  ["keeps its range while a chapter stands in the next volume", [1, 4], "1:1~2", "1:1~2"],
])("a volume's summary %s, and the author's notes stay", (_, ends, before, after) => {
  const headings = (summaries: string) => summaries.replace(/(\d):(\S+)/g, "## 第$1卷 卷（第$2章）").split(/ (?=##)/);
  const text = headings(before).map((heading) => `${heading}\n\n摘要\n\n## 我的笔记\n`);
  // Each end closes a volume that starts right after the previous end; a leading 0 makes an empty
  // first volume.
  const volumes = ends.map((end, at) => volume((ends[at - 1] ?? 0) + 1, end));
  const numbers = new Map([1, 2, 3, 4].map((index) => [index, index]));
  const renumbered = renumberVolumeSummaries(text.join(""), numbers, { title: "", volumes });
  expect(renumbered.match(/^## 第.*/gm)).toEqual(headings(after));
  // Notes under their own heading must outlive even a summary that is dropped, hence one for each
  // entry of the input.
  expect(renumbered.match(/## 我的笔记/g)).toHaveLength(text.length);
});

test("two volumes change places and one gains a chapter: neither summary is lost", () => {
  const text = "## 第1卷 入城（第1~2章）\n\n进了城。\n\n## 第2卷 出城（第3~4章）\n\n出了城。\n";
  // The new chapter stands at the end of what was the first volume.
  const numbers = new Map([1, 2, 3, 4].map((old) => [old, old > 2 ? old - 2 : old + 2]));
  // 入城 now has chapters 3 and 4, but volume 2 runs from 3 to 5, so it moves there without a range.
  // The entries keep their places in the file; only their headings change.
  const volumes = [volume(1, 2), volume(3, 5)];
  expect(renumberVolumeSummaries(text, numbers, { title: "", volumes })).toBe(
    "## 第2卷 入城\n\n进了城。\n\n## 第1卷 出城（第1~2章）\n\n出了城。\n",
  );
});

test("three volumes change places and two gain a chapter: no summary is lost", () => {
  const text = "## 第1卷 甲（第1~2章）\n\n一。\n\n## 第2卷 乙（第3~4章）\n\n二。\n\n## 第3卷 丙（第5~6章）\n\n三。\n";
  // Now 乙 with a new chapter, 丙, 甲 with a new chapter.
  const numbers = new Map([6, 7, 1, 2, 4, 5].map((now, at) => [at + 1, now]));
  const volumes = [volume(1, 3), volume(4, 5), volume(6, 8)];
  expect(renumberVolumeSummaries(text, numbers, { title: "", volumes }).match(/^##.*/gm)).toEqual([
    "## 第3卷 甲",
    "## 第1卷 乙",
    "## 第2卷 丙（第4~5章）",
  ]);
});

test("a volume can be summarised once it is written whole and lies behind the chapter", () => {
  const volumes = [volume(1, 2), volume(3, 4), { title: "", chapters: [] }, volume(5, 6)];
  const indexes = (written: number[], chapter: number) =>
    summarizableVolumes({ title: "", volumes }, new Set(written), chapter).map(({ volumeIndex }) => volumeIndex);
  // The empty third volume is left out yet still counts as a position, so the last one stays
  // number 4.
  expect(indexes([1, 2, 3, 4, 5, 6], 7)).toEqual([1, 2, 4]);
  // A volume must end before the given chapter, and volume 4 ends at 6 itself.
  expect(indexes([1, 2, 3, 4, 5, 6], 6)).toEqual([1, 2]);
  expect(indexes([1, 2, 4], 7)).toEqual([1]);
});

test("the newest volumes come first; one that doesn't fit leaves its room to an older, smaller one", () => {
  const pairs = [
    { volume: volume(1, 2), entry: summary(1, 1, 2) },
    { volume: volume(3, 4), entry: summary(2, 3, 4, "长".repeat(100)) },
    { volume: volume(5, 6), entry: summary(3, 5, 6) },
  ];
  // Volume 3 is taken first, volume 2 is too long for what is left, and volume 1 still fits. The
  // result is back in volume order, and chapters 3 and 4 are not reported as covered.
  const { picked, coveredChapters } = pickVolumeSummaries(pairs, 60);
  expect(picked.map(({ volumeIndex }) => volumeIndex)).toEqual([1, 3]);
  expect([...coveredChapters].sort()).toEqual([1, 2, 5, 6]);
});
