import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { pauseWhenDue } from "./long-work.ts";

beforeEach(() => void vi.useFakeTimers({ toFake: ["performance"] }));
afterEach(() => void vi.useRealTimers());

test("all that goes on pauses together, so that a tap waits for one slice and not for one of each", async () => {
  vi.advanceTimersByTime(1000);
  const pause = pauseWhenDue();
  expect(pause).toBeDefined();
  expect(pauseWhenDue()).toBe(pause);
  await pause;
  vi.advanceTimersByTime(20);
  expect(pauseWhenDue()).toBeUndefined();
  vi.advanceTimersByTime(5);
  expect(pauseWhenDue()).toBeDefined();
});
