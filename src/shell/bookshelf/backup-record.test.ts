import { expect, test, vi } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import {
  backupReminderText,
  findBackupReminder,
  markBackupNoticeToday,
  parseBackupRecord,
  readBackupRecord,
  recordExport,
  snoozeBackupReminder,
} from "./backup-record.ts";

const DAY = 86_400_000;
const NOW = Date.parse("2026-03-14T12:00:00Z");
const exported = (days: number) => JSON.stringify({ lastExportAt: new Date(NOW - days * DAY).toISOString() });

test.each([
  ["", { version: 1, exports: 0 }],
  ["null", { version: 1, exports: 0 }],
  ["{", { version: 1, exports: 0 }],
  ['{"lastExportAt":"2026-03-01T00:00:00Z"}', { version: 1, exports: 1, lastExportAt: "2026-03-01T00:00:00Z" }],
  ['{"lastExportAt":"昨天","lastExportFormat":" ","exports":2.9}', { version: 1, exports: 2 }],
])("the record %s", (text, record) => expect(parseBackupRecord(text)).toEqual(record));

test("exports are counted, and one that can't be recorded is no failure", async () => {
  const fs = new MemoryFileStore({ "雨夜/novel.json": "{}" });
  await recordExport(fs, "雨夜", "txt", new Date(NOW - DAY));
  await recordExport(fs, "雨夜", "backup", new Date(NOW));
  const record = { version: 1, lastExportAt: "2026-03-14T12:00:00.000Z", lastExportFormat: "backup", exports: 2 };
  expect(await readBackupRecord(fs, "雨夜")).toEqual(record);
  fs.beforeCall = () => {
    throw new Error("磁盘已满");
  };
  vi.spyOn(console, "warn").mockImplementation(() => {});
  await expect(recordExport(fs, "雨夜", "txt")).resolves.toBeUndefined();
});

test.each<[string, Record<string, string>, string | undefined]>([
  ["a book without chapters", { "雨夜/chapters/trash/001-旧.md": "" }, undefined],
  ["never exported", { "雨夜/chapters/001-雨.md": "" }, "《雨夜》还没有导出过备份"],
  ["6 days ago", { "雨夜/chapters/001-雨.md": "", "雨夜/.novel/backup.json": exported(6) }, undefined],
  [
    "7 days ago",
    { "雨夜/chapters/001-雨.md": "", "雨夜/.novel/backup.json": exported(7) },
    "《雨夜》已经 7 天没有导出备份",
  ],
])("reminded: %s", async (_, files, text) => {
  for (const basic of [false, true]) {
    const { context } = await createTestContext({ files: new MemoryFileStore(files, { basic }) });
    const { fs, kv } = context.adapter;
    const reminder = await findBackupReminder(fs, kv, [{ root: "雨夜", title: "雨夜" }], { now: NOW });
    expect(reminder && backupReminderText(reminder, reminder.title).split("——")[0]).toBe(text);
  }
});

test("one book is named: the preferred one, no sample, and none that was put off in the last three days", async () => {
  const books = ["甲", "乙", "丙"].map((root) => ({ root, title: root }));
  const files = Object.fromEntries(books.map(({ root }) => [`${root}/chapters/001-一.md`, ""]));
  const { fs, kv } = (await createTestContext({ files })).context.adapter;
  const named = async (now: number) =>
    (await findBackupReminder(fs, kv, books, { now, preferRoot: "丙", skipRoots: ["甲"] }))?.root;
  expect(await named(NOW)).toBe("丙");
  await snoozeBackupReminder(kv, "丙", NOW);
  expect(await named(NOW + 3 * DAY - 1)).toBe("乙");
  expect(await named(NOW + 3 * DAY)).toBe("丙");
});

test("a book is mentioned once a day, and twenty books are remembered", async () => {
  const { kv } = (await createTestContext()).context.adapter;
  const today = new Date(2026, 2, 14, 9);
  expect(await markBackupNoticeToday(kv, "首", today)).toBe(true);
  expect(await markBackupNoticeToday(kv, "首", new Date(2026, 2, 14, 23))).toBe(false);
  for (let i = 0; i < 20; i++) await markBackupNoticeToday(kv, `书${i}`, today);
  expect(await markBackupNoticeToday(kv, "首", today)).toBe(true);
  expect(await markBackupNoticeToday(kv, "书19", today)).toBe(false);
  expect(await markBackupNoticeToday(kv, "书19", new Date(2026, 2, 15, 1))).toBe(true);
});
