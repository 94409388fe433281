/*
 * Checks when DeltaBuffer emits, using schedules that merely collect callbacks, so that each test
 * decides when a tick happens. The tests cover joining, flushing, cancelling and text that is
 * added during emission.
 */
import { expect, test } from "vitest";
import { DeltaBuffer } from "./delta-buffer.ts";

/** A buffer whose ticks come when the test says so. Late callbacks of cancelled ticks come too. */
function manualBuffer() {
  const emitted: [string, string][] = [];
  const ticks: (() => void)[] = [];
  const buffer = new DeltaBuffer(
    (key, text) => void emitted.push([key, text]),
    (callback) => {
      ticks.push(callback);
      // Cancelling does nothing here, so the buffer itself has to ignore a callback that comes too
      // late.
      return () => {};
    },
  );
  const tick = () => {
    // Emptying the list first leaves a tick that is scheduled meanwhile for the next call.
    for (const callback of ticks.splice(0)) callback();
  };
  return { buffer, emitted, ticks, tick };
}

test("one tick brings each key's text once, in the order of their first pieces", () => {
  const { buffer, emitted, ticks, tick } = manualBuffer();
  buffer.add("a", "");
  expect(ticks).toHaveLength(0);
  buffer.add("a", "x");
  buffer.add("b", "y");
  buffer.add("a", "z");
  expect(ticks).toHaveLength(1);
  tick();
  expect(emitted).toEqual([
    ["a", "xz"],
    ["b", "y"],
  ]);
});

test("a flush emits at once, and the tick it overtook brings nothing twice", () => {
  const { buffer, emitted, tick } = manualBuffer();
  buffer.flush();
  buffer.add("a", "x");
  buffer.flush();
  expect(emitted).toEqual([["a", "x"]]);
  buffer.add("a", "y");
  // Both callbacks run now, the one overtaken by the flush and the one for "y", yet "y" comes
  // once.
  tick();
  expect(emitted.slice(1)).toEqual([["a", "y"]]);
});

test("what was cancelled never comes", () => {
  const { buffer, emitted, tick } = manualBuffer();
  buffer.add("a", "p");
  buffer.cancel();
  buffer.add("a", "q");
  tick();
  expect(emitted).toEqual([["a", "q"]]);
});

test("text that arrives while emitting waits for the next tick", () => {
  const ticks: (() => void)[] = [];
  const emitted: string[] = [];
  const buffer = new DeltaBuffer(
    (_, text) => {
      emitted.push(text);
      if (text === "x") buffer.add("a", "y");
    },
    (callback) => {
      ticks.push(callback);
      return () => {};
    },
  );
  buffer.add("a", "x");
  // Runs a single tick, so that the one scheduled during it can be seen waiting.
  ticks.shift()?.();
  expect(emitted).toEqual(["x"]);
  ticks.shift()?.();
  expect(emitted).toEqual(["x", "y"]);
});
