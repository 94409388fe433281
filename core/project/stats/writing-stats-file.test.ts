import { expect, test } from "vitest";
import { runWithFaults } from "../../../testing/fault-loop.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import {
  emptyWritingStats,
  parseWritingStats,
  serializeWritingStats,
  todayStats,
  type WritingStats,
} from "./writing-stats.ts";
import { recordWritingDelta } from "./writing-stats-file.ts";

const PATH = "书/.novel/stats.json";

function stored(fs: MemoryFileStore): WritingStats {
  return parseWritingStats(fs.text(PATH) ?? "");
}

test("recordings that overlap are all counted", async () => {
  const fs = new MemoryFileStore();
  const book = { fs, root: "书" };
  await Promise.all([recordWritingDelta(book, 5, "ai"), recordWritingDelta(book, 7, "manual")]);
  expect(todayStats(stored(fs))).toEqual({ net: 12, events: 2, ai: 5, manual: 7 });
  expect(Object.keys(fs.snapshot())).toEqual([PATH]);
});

test("no failure of the store reaches the caller or costs an earlier day", async () => {
  const day = { net: 500, events: 1, ai: 500, manual: 0 };
  const before = { ...emptyWritingStats(), days: { "2030-01-01": day } };
  await runWithFaults(
    { [PATH]: serializeWritingStats(before) },
    (store) => recordWritingDelta({ fs: store, root: "书" }, 5, "ai"),
    ({ store, result, fault }) => {
      expect(result.ok).toBe(true);
      expect(stored(store).days["2030-01-01"]).toEqual(day);
      expect(todayStats(stored(store)).net).toBe(fault ? 0 : 5);
    },
  );
});
