import { expect, test } from "vitest";
import { type CalendarDay, calendarMonth, dayLevel, shiftMonth, shortWords } from "./calendar.ts";

const day: CalendarDay = { net: 1, ai: 1, manual: 0, events: 1 };
const days = new Map(["2025-11-30", "2026-02-03", "2026-02-20"].map((key) => [key, day]));
const TODAY = "2026-03-15";

test.each([
  ["this month shows today", { month: "", day: "" }, "2026-03", "2026-03-15"],
  ["an earlier month its latest record", { month: "2026-02", day: "" }, "2026-02", "2026-02-20"],
  ["a chosen day stays chosen", { month: "2026-02", day: "2026-02-01" }, "2026-02", "2026-02-01"],
  ["in another month it counts for nothing", { month: "2026-01", day: "2026-02-01" }, "2026-01", ""],
  ["nothing comes after this month", { month: "2026-10", day: "" }, "2026-03", "2026-03-15"],
  ["nothing before the first record", { month: "2024-01", day: "" }, "2025-11", "2025-11-30"],
])("%s", (_, wanted, month, selected) => {
  expect(calendarMonth(days, TODAY, wanted)).toMatchObject({ month, selected, earliest: "2025-11", latest: "2026-03" });
});

test("a month is laid out in whole weeks from Sunday on", () => {
  const { cells } = calendarMonth(days, TODAY, { month: "2026-02", day: "" });
  expect([cells.length, cells[0], cells.at(-1)]).toEqual([28, "2026-02-01", "2026-02-28"]);
  const march = calendarMonth(new Map(), "2024-03-01", { month: "", day: "" }).cells;
  expect([march.length, march.indexOf("2024-03-01"), march.indexOf("2024-03-31")]).toEqual([42, 5, 35]);
  expect([shiftMonth("2026-01", -1), shiftMonth("2025-12", 1)]).toEqual(["2025-12", "2026-01"]);
});

test.each([
  [1200, 2000, "lv3"],
  [599, 2000, "lv1"],
  [2000, 2000, "lv4"],
  [-1, 2000, "negative"],
  [0, 0, "lv0"],
  [500, 0, "lv2"],
  [5000, 0, "lv4"],
] as const)("%i words on a day with a target of %i", (net, target, level) => expect(dayLevel(net, target)).toBe(level));

test.each([
  [25_000, "2.5万"],
  [12_000, "1.2万"],
  [3000, "3k"],
  [-1500, "-1.5k"],
  [999, "999"],
])("%i fits into a cell as %s", (words, short) => expect(shortWords(words)).toBe(short));
