/*
 * Runs the history summary and the time wording against a book held in memory. The book's history
 * folders hold versions under a chapter's id, under its number and under keys that match no
 * chapter, so one fixture covers merging, sorting and counting. The first test loads the project,
 * builds the summary and then looks through the store's recorded calls. Another makes the store
 * fail after loading, and the rest pass fixed times straight to the formatters.
 */
import { expect, test } from "vitest";
import {
  type MemoryFileStore,
  type MemoryFileStoreOptions,
  MemoryFileStore as Store,
} from "../../../testing/memory-file-store.ts";
import { type BookChanges, bookFiles, ROOT } from "../../../testing/written-book.ts";
import { loadProject } from "../../platform/book/project-loader.ts";
import { buildHistorySummary } from "./history-summary.ts";
import { formatHistoryTime, formatVersionTime } from "./version-times.ts";

/**
 * The file name carries the time, a hash, the reason and the word count: version("i2", 5) ends in
 * i2/1700000000005-0123456789abcdef-save-2.md.
 */
const version = (key: string, at: number, words = 2) =>
  `.novel/chapter-history/${key}/${1_700_000_000_000 + at}-0123456789abcdef-save-${words}.md`;

/**
 * Chapter 2 has versions under two keys, its id and "i2", the key of a chapter without an id. The
 * last two keys belong to no chapter, yet just one version may be counted as orphaned.
 */
const HISTORY: BookChanges = {
  [version("bbbbbbbb", 3)]: "乙",
  [version("i2", 5)]: "甲",
  [version("i2", 1)]: "甲",
  [version("zzzzzzzz", 9)]: "没有这一章",
  [version("../bad", 9)]: "没有这一章",
};

// Both ways of listing must give the same summary: the whole tree in one go, or the keys first and
// then the folder of each.
test.each<[string, MemoryFileStoreOptions]>([
  ["one listing of everything", {}],
  ["a listing for each chapter", { basic: true }],
])("versions are told by chapter, those from before it had an id as well: %s", async (_, options) => {
  const fs: MemoryFileStore = new Store(bookFiles(HISTORY), options);
  const { chapters, ...totals } = await buildHistorySummary(await loadProject(fs, ROOT));
  // The last digit of the time is enough to tell versions apart: 1700000000005 % 10 is 5. The
  // order 5, 3, 1 shows that the two folders are merged before sorting, as 5 and 1 come from "i2"
  // and 3 from the id. The 3 words are those of the present text; the version names say 2.
  expect(chapters.map(({ versions, ...chapter }) => [chapter, versions.map(({ at }) => at % 10)])).toEqual([
    [{ id: "bbbbbbbb", index: 2, title: "追兵", words: 3 }, [5, 3, 1]],
  ]);
  // The orphan was kept at offset 9, later than the others, and still moves neither the total nor
  // lastAt.
  expect(totals).toEqual({ totalVersions: 3, lastAt: 1_700_000_000_005, orphanVersions: 1 });
  const read = fs.calls.filter(({ operation, path }) => operation.startsWith("read") && /history.*\.md/.test(path));
  expect(read).toEqual([]);
});

test("versions of a book that can't be read are not called those of lost chapters", async () => {
  const fs = new Store(bookFiles(HISTORY));
  const project = await loadProject(fs, ROOT);
  // Set after loading, so that the failure meets the summary and not loadProject. Without the
  // error, a book with no chapters to match would have its versions counted as orphans.
  fs.beforeCall = ({ path }) => {
    if (path.endsWith("/chapters")) throw new Error("暂时读不出来");
  };
  await expect(buildHistorySummary(project)).rejects.toThrow("读取章节目录失败（chapters/）：暂时读不出来");
});

// Now is 00:10 on 1 January 2031. 23:59 is eleven minutes earlier but already yesterday, and a
// time on the following day gets the plain date. Months count from 0, so 11 is December.
test.each([
  [new Date(2031, 0, 1, 0, 5), "今天 00:05"],
  [new Date(2030, 11, 31, 23, 59), "昨天 23:59"],
  [new Date(2030, 11, 30, 9, 5), "12-30 09:05"],
  [new Date(2031, 0, 2, 9, 5), "01-02 09:05"],
])("times are told by the calendar: %s", (at, text) => {
  expect(formatVersionTime(at.getTime(), new Date(2031, 0, 1, 0, 10).getTime())).toBe(text);
});

test("a time that is none is unknown", () => {
  expect([undefined, Number.NaN].map(formatHistoryTime)).toEqual(["未知时间", "未知时间"]);
});
