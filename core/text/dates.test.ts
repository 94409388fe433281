/*
 * Checks the date formats against a time built from local parts.
 */
import { expect, test } from "vitest";
import { compactTimestamp, localClock, localDayKey, localStamp } from "./dates.ts";

test("dates are those of the author's clock, not of Greenwich", () => {
  // Months count from 0, so this is 2 January.
  const early = new Date(2026, 0, 2, 3, 4, 5, 6);
  expect([localDayKey(early), localDayKey(early.getTime())]).toEqual(["2026-01-02", "2026-01-02"]);
  expect(compactTimestamp(early)).toBe("20260102-030405-006");
  expect([localClock(early), localStamp(early.toISOString())]).toEqual(["03:04", "2026-01-02 03:04"]);
  // No date can be read here, so the text stays, with its T turned into a space.
  expect(localStamp("2026年T初，某个晚上的时候")).toBe("2026年 初，某个晚上的时候");
});
