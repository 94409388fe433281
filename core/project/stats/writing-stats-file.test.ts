import { expect, test } from "vitest";
import { type PlatformAdapter, ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { runWithFaults } from "../../../testing/fault-loop.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { parseOutline } from "../outline/outline-document.ts";
import {
  emptyWritingStats,
  parseWritingStats,
  serializeWritingStats,
  todayStats,
  type WritingStats,
} from "./writing-stats.ts";
import {
  readWritingStats,
  recordManualEditDelta,
  recordWritingDelta,
  saveGeneratedChapter,
} from "./writing-stats-file.ts";

const PATH = "书/.novel/stats.json";

function context(fs: MemoryFileStore, root: string | undefined): ProjectContext {
  const ctx = new ProjectContext({ fs } as unknown as PlatformAdapter);
  ctx.projectRoot = root;
  return ctx;
}

function stored(fs: MemoryFileStore): WritingStats {
  return parseWritingStats(fs.text(PATH) ?? "");
}

test("an accepted chapter counts as the model's words, what the author cuts from it as his", async () => {
  const fs = new MemoryFileStore({ "书/chapters/001-夜探.md": "<!-- cid:ab12cd34 -->\n旧稿十个字还不到。" });
  const outline = parseOutline("## 第一卷\n\n### 第1章 夜探 <!-- cid:ab12cd34 -->");
  const ctx = context(fs, "书");
  const draft = "夜".repeat(3009);
  await saveGeneratedChapter(ctx, { fs, root: "书", outline }, 1, "夜探", draft);
  const marked = fs.text("书/chapters/001-夜探.md") ?? "";
  await recordManualEditDelta(ctx, marked, draft.slice(40));
  await recordManualEditDelta(ctx, draft, draft);
  const record = await readWritingStats(ctx);
  expect(record && todayStats(record)).toEqual({ net: 2960, events: 2, ai: 3000, manual: -40 });
});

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
