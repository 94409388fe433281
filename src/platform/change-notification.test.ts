/*
 * Pins down who hears an emitter's change, and when a debounced callback runs.
 */
import { expect, test, vi } from "vitest";
import { debounce, EventEmitter } from "./change-notification.ts";

test("a listener is called once per change, until it leaves, and from the change after it came", () => {
  const emitter = new EventEmitter<string>();
  const heard: string[] = [];
  const late = (value: string) => void heard.push(`late ${value}`);
  const listener = (value: string) => {
    heard.push(value);
    emitter.event(late);
  };
  const handle = emitter.event(listener);
  // The listeners form a set, so adding the same function again changes nothing, and one dispose
  // removes it.
  emitter.event(listener);
  emitter.fire("a");
  emitter.fire("b");
  handle.dispose();
  handle.dispose();
  emitter.fire("c");
  expect(heard).toEqual(["a", "b", "late b", "late c"]);
});

test("a burst of calls runs the callback once, after the last", () => {
  vi.useFakeTimers();
  const refresh = vi.fn();
  const schedule = debounce(refresh, 200);
  for (let call = 0; call < 10; call++) {
    schedule();
    vi.advanceTimersByTime(50);
  }
  // The loop ends 50 ms after the last call; 149 more make 199 of the 200.
  vi.advanceTimersByTime(149);
  expect(refresh).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(refresh).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});
