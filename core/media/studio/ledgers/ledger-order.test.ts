/*
 * Checks both orders of the ledgers on small unsorted lists, with nulls among them to show at
 * which end they come out.
 */
import { expect, test } from "vitest";
import type { ForeshadowState, StudioState } from "../../../studio/studio-protocol.ts";
import { inStoryOrder, longestAsleepFirst } from "./ledger-order.ts";

test("the clues that slept longest come first", () => {
  // From 15 on a clue is overdue: here 16 and 30, which go before 10 and null.
  const clue = (dormant: number | null) => ({ dormant, overdue: (dormant ?? 0) >= 15 }) as ForeshadowState;
  const order = [clue(16), clue(null), clue(30), clue(10)].sort(longestAsleepFirst);
  expect(order.map(({ dormant }) => dormant)).toEqual([30, 16, 10, null]);
});

test("events stand by chapter and day, those without a chapter last", () => {
  type Event = StudioState["timeline"]["events"][number];
  const event = (title: string, chapter: number | null, day: number | null) => ({ title, chapter, day }) as Event;
  // 乙 has no day, which counts as 0, and so goes before 丙 with day 5.
  const events = [event("丙", 3, 5), event("丁", null, 1), event("乙", 3, null), event("甲", 1, 9)];
  expect(inStoryOrder(events).map(({ title }) => title)).toEqual(["甲", "乙", "丙", "丁"]);
});
