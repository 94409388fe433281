import { expect, test } from "vitest";
import { type PlatformAdapter, ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { runWithFaults } from "../../../testing/fault-loop.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import {
  emptyWritingStats,
  parseWritingStats,
  serializeWritingStats,
  todayStats,
  type WritingStats,
} from "./writing-stats.ts";
import { readWritingStats, recordWritingDelta } from "./writing-stats-file.ts";

const PATH = "书/.novel/stats.json";

function context(fs: MemoryFileStore, root: string | undefined): ProjectContext {
  const ctx = new ProjectContext({ fs } as unknown as PlatformAdapter);
  ctx.projectRoot = root;
  return ctx;
}

function stored(fs: MemoryFileStore): WritingStats {
  return parseWritingStats(fs.text(PATH) ?? "");
}

test("recordings that overlap are all counted, in the book that was open when they began", async () => {
  const fs = new MemoryFileStore();
  const ctx = context(fs, "书");
  const recordings = [recordWritingDelta(ctx, 5), recordWritingDelta(ctx, 7, "manual")];
  ctx.projectRoot = "另一本";
  await Promise.all(recordings);
  expect(todayStats(stored(fs))).toEqual({ net: 12, events: 2, ai: 5, manual: 7 });
  expect(Object.keys(fs.snapshot())).toEqual([PATH]);
});

test("no failure of the store reaches the caller or costs an earlier day", async () => {
  const day = { net: 500, events: 1, ai: 500, manual: 0 };
  const before = { ...emptyWritingStats(), days: { "2030-01-01": day } };
  await runWithFaults(
    { [PATH]: serializeWritingStats(before) },
    (store) => recordWritingDelta(context(store, "书"), 5),
    ({ store, result, fault }) => {
      expect(result.ok).toBe(true);
      expect(stored(store).days["2030-01-01"]).toEqual(day);
      expect(todayStats(stored(store)).net).toBe(fault ? 0 : 5);
    },
  );
});

test("without an open book nothing is read or written", async () => {
  const fs = new MemoryFileStore();
  const ctx = context(fs, undefined);
  await recordWritingDelta(ctx, 5);
  expect(await readWritingStats(ctx)).toBeNull();
  expect(fs.calls).toEqual([]);
});
