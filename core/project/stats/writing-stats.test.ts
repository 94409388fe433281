import { expect, test } from "vitest";
import {
  addWritingDelta,
  averageDailyWords,
  daysToFinish,
  emptyWritingStats,
  parseWritingStats,
  recentDaySeries,
  serializeWritingStats,
  shiftDayKey,
  statsDayRows,
  todayStats,
  type WritingStats,
  writingStreak,
} from "./writing-stats.ts";

const NOW = new Date(2031, 2, 2, 1, 30);

/** Records by day key; a number is the day's net words. */
function stats(days: Record<string, number>): WritingStats {
  const entries = Object.entries(days).map(([key, net]) => [key, { net, events: 1, ai: net, manual: 0 }]);
  return { ...emptyWritingStats(""), days: Object.fromEntries(entries) };
}

test("a day adds up what the model and the author wrote", () => {
  const accepted = addWritingDelta(emptyWritingStats(), 3000, NOW, "ai");
  const cut = addWritingDelta(accepted, -40, NOW, "manual");
  expect(cut.days).toEqual({ "2031-03-02": { net: 2960, events: 2, ai: 3000, manual: -40 } });
  expect(cut.updatedAt).toBe(NOW.toISOString());
  expect(addWritingDelta(cut, 0, NOW, "ai")).toBe(cut);
  expect(todayStats(cut, NOW).net).toBe(2960);
  expect(parseWritingStats(serializeWritingStats(cut))).toEqual(cut);
});

test("reads records from before the split and leaves out what is no day", () => {
  const text = JSON.stringify({
    version: 1,
    updatedAt: "2030-01-01T00:00:00.000Z",
    days: {
      "2031-02-03": { net: 120, events: 2 },
      "2031-02-04": { net: 5, manual: 5 },
      "2031-2-3": { net: 1 },
      "2031-02-05": { net: "1" },
      "2031-02-06": null,
    },
  });
  expect(parseWritingStats(text)).toEqual({
    version: 2,
    updatedAt: "2030-01-01T00:00:00.000Z",
    days: {
      "2031-02-03": { net: 120, events: 2, ai: 120, manual: 0 },
      "2031-02-04": { net: 5, events: 0, ai: 0, manual: 5 },
    },
  });
});

test.each(["", "{", "null", "[]", '{"days":5}'])("the text %j is an empty record", (text) => {
  expect(parseWritingStats(text)).toMatchObject({ version: 2, days: {} });
});

test.each([
  ["nothing today yet", { "2031-03-01": 5, "2031-02-28": 5, "2031-02-27": 5, "2031-02-25": 5 }, 3],
  ["written today", { "2031-03-02": 5, "2031-03-01": 5, "2031-02-27": 5 }, 2],
  ["a day that came to nothing counts", { "2031-03-02": 0, "2031-03-01": 5 }, 2],
  ["nothing since the day before yesterday", { "2031-02-28": 5 }, 0],
])("streak: %s", (_, days, streak) => expect(writingStreak(stats(days), NOW)).toBe(streak));

test("the average needs three recorded days and covers the last seven", () => {
  const two = { "2031-03-02": 7000, "2031-03-01": 7000 };
  expect(averageDailyWords(stats(two), 7, NOW)).toBe(0);
  expect(averageDailyWords(stats({ ...two, "2031-02-01": 9999 }), 7, NOW)).toBe(2000);
  expect(daysToFinish(10_000, 3000)).toBe(4);
  expect(daysToFinish(0, 3000)).toBeNull();
  expect(daysToFinish(10_000, 0)).toBeNull();
});

test("days follow the calendar", () => {
  expect(recentDaySeries(stats({ "2031-02-28": 5 }), 3, NOW)).toEqual([
    { day: "2031-02-28", net: 5 },
    { day: "2031-03-01", net: 0 },
    { day: "2031-03-02", net: 0 },
  ]);
  expect(shiftDayKey("2032-02-28", 1)).toBe("2032-02-29");
  expect(shiftDayKey("2032-2-28", 1)).toBeNull();
});

test("the calendar lists active days in order", () => {
  const record = stats({ "2031-03-01": 7, "2031-02-28": 5 });
  record.days["2031-02-27"] = { net: 0, events: 0, ai: 0, manual: 0 };
  expect(statsDayRows(record)).toEqual([
    ["2031-02-28", 5, 5, 0, 1],
    ["2031-03-01", 7, 7, 0, 1],
  ]);
});
