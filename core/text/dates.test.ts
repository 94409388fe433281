import { expect, test } from "vitest";
import { compactTimestamp, localDayKey } from "./dates.ts";

test("dates are those of the author's clock, not of Greenwich", () => {
  const early = new Date(2026, 0, 2, 3, 4, 5, 6);
  expect([localDayKey(early), localDayKey(early.getTime())]).toEqual(["2026-01-02", "2026-01-02"]);
  expect(compactTimestamp(early)).toBe("20260102-030405-006");
});
