/*
 * Runs `archiveReport` on a store in memory: which reports stay after pruning by the dates in
 * their names, and that false comes back when nothing was written.
 */
import { afterEach, expect, test, vi } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { archiveReport } from "./report-archive.ts";

afterEach(() => void vi.useRealTimers());

test("the five newest reports of a kind stay, and other kinds are left alone", async () => {
  vi.useFakeTimers();
  const fs = new MemoryFileStore({ "书/.novel/report-archive/synopsis-review-20200101-000000-000.md": "主线" });
  const book = { fs, root: "书" };
  for (let number = 1; number <= 7; number++) {
    // File names carry the time, so each report needs its own second: under a stopped clock all
    // seven would go to one file.
    vi.setSystemTime(new Date(2031, 2, 4, 9, 0, number));
    expect(await archiveReport(book, "contract-review", `第${number}份`)).toBe(true);
  }
  expect(await archiveReport(book, "contract-review", " \n")).toBe(false);
  expect(Object.values(fs.snapshot()).sort()).toEqual(["主线", "第3份", "第4份", "第5份", "第6份", "第7份"]);
  expect(fs.text("书/.novel/report-archive/contract-review-20310304-090007-000.md")).toBe("第7份");
});

test("reports dated ahead make way for one that is archived now", async () => {
  // Five names from the year 9999 fill the limit by themselves. Sorted by name alone, the new
  // report would come sixth and be deleted right after it was written.
  const ahead = [1, 2, 3, 4, 5].map((day) => [`书/.novel/report-archive/review-9999010${day}-000000-000.md`, "旧"]);
  const fs = new MemoryFileStore(Object.fromEntries(ahead));
  await archiveReport({ fs, root: "书" }, "review", "新");
  expect(Object.values(fs.snapshot())).toContain("新");
});

test("a report that can't be archived stops nobody", async () => {
  const fs = new MemoryFileStore();
  fs.beforeCall = () => {
    throw new Error("存储已满");
  };
  expect(await archiveReport({ fs, root: "书" }, "contract-review", "旧")).toBe(false);
});
