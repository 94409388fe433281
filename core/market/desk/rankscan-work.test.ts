/*
 * Checks that `runLocked` holds the task lock for exactly as long as its step, passes on the
 * step's error, and doesn't start a step while another task holds the lock.
 */
import { expect, test } from "vitest";
import { isTaskLockHeld, withTaskLock } from "../../ai/task-lock.ts";
import { type RankscanWork, runLocked } from "./rankscan-work.ts";

/**
 * Stands for a callback that must not run: calling it fails the test.
 */
const nobody = () => expect.unreachable();

test("a step holds the lock until it ends, and the author can cancel it", async () => {
  const work: Pick<RankscanWork, "running"> = {};
  const step = runLocked(
    work,
    async (signal) => {
      expect(isTaskLockHeld()).toBe(true);
      await new Promise((resolve) => signal.addEventListener("abort", resolve));
      throw new Error("已取消");
    },
    nobody,
  );
  // No wait is needed before this: `runLocked` has run up to the step's first `await`, so the
  // controller is set and the listener attached.
  work.running?.abort();
  await expect(step).rejects.toThrow("已取消");
  expect(work.running).toBeUndefined();
  expect(isTaskLockHeld()).toBe(false);
});

test("a step that finds another task at work says so and leaves that task alone", async () => {
  const work: Pick<RankscanWork, "running"> = {};
  const said: string[] = [];
  await withTaskLock("成章", () => runLocked(work, nobody, (message) => void said.push(message)));
  expect(said).toEqual(["另一个任务正在进行中，请等它结束再操作。"]);
  expect(work.running).toBeUndefined();
});
