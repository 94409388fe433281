/*
 * Holds one task open by hand, queues two more behind it to fill the limit of three, and checks
 * refusal, order and recovery after a rejection.
 */
import { expect, test, vi } from "vitest";
import { SerialQueue } from "./serial-queue.ts";

test("tasks run in turn, a failure stops nobody, and the fourth is turned away", async () => {
  const overflow = vi.fn();
  const queue = new SerialQueue(3, overflow);
  let answer = (_: string) => {};
  const shown = new Promise<string>((resolve) => {
    answer = resolve;
  });
  const order: string[] = [];
  const first = queue.run(() => shown);
  const second = queue.run(async () => {
    order.push("second");
    throw new Error("失败");
  });
  const third = queue.run(async () => order.push("third"));
  // Held task plus two waiting make 3 pending, and 3 >= 3 refuses this one without calling it.
  expect(await queue.run(async () => order.push("fourth"))).toBeUndefined();
  expect(overflow).toHaveBeenCalledOnce();
  expect(order).toEqual([]);

  answer("done");
  expect(await first).toBe("done");
  await expect(second).rejects.toThrow("失败");
  await third;
  await queue.run(async () => order.push("later"));
  expect(order).toEqual(["second", "third", "later"]);
});
