import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { inSlice, pauseWhenDue } from "./long-work.ts";

// One clock for all tests, as for all work in a page.
beforeAll(() => void vi.useFakeTimers({ toFake: ["performance"] }));
afterAll(() => void vi.useRealTimers());

test("all that goes on pauses together, so that a tap waits for one slice and not for one of each", async () => {
  vi.advanceTimersByTime(1000);
  const pause = pauseWhenDue();
  expect(pause).toBeDefined();
  expect(pauseWhenDue()).toBe(pause);
  await pause;
  vi.advanceTimersByTime(15);
  expect(pauseWhenDue()).toBeUndefined();
  vi.advanceTimersByTime(5);
  expect(pauseWhenDue()).toBeDefined();
});

test("steps that waited for the same pause don't all run right after it", async () => {
  vi.advanceTimersByTime(1000);
  const step = () => {
    const isLate = pauseWhenDue() !== undefined;
    vi.advanceTimersByTime(30);
    return isLate;
  };
  expect(await Promise.all([inSlice(step), inSlice(step), inSlice(step)])).toEqual([false, false, false]);
});
