/*
 * Checks the order of queued tasks through a shared log, then which of the two ways into the queue
 * takes a browser lock.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { enqueueByKey, enqueueInWindow } from "./keyed-queue.ts";

test("tasks of one key run one after another, whatever becomes of them; other keys don't wait", async () => {
  const log: string[] = [];
  const task =
    (name: string, fails = false) =>
    async () => {
      log.push(`${name} starts`);
      // The pause gives tasks room to overlap: a second task that didn't wait would log its start
      // before "first ends".
      await new Promise((resolve) => setTimeout(resolve, 5));
      log.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    };
  // The first task rejects on purpose; allSettled still waits for the others, which must run all
  // the same.
  const results = await Promise.allSettled([
    enqueueByKey("a", task("first", true)),
    enqueueByKey("a", task("second")),
    enqueueByKey("b", task("other")),
  ]);
  const ofOneKey = log.filter((line) => !line.startsWith("other"));
  expect(ofOneKey).toEqual(["first starts", "first ends", "second starts", "second ends"]);
  expect(log.indexOf("other starts")).toBeLessThan(log.indexOf("first ends"));
  expect(results.map(({ status }) => status)).toEqual(["rejected", "fulfilled", "fulfilled"]);
});

test("other windows wait for work on a file, never for a question that one of them asks", async () => {
  const request = vi.fn((_name: string, task: () => Promise<void>) => task());
  // The locks are looked up at each call, so a stub set after the import still counts.
  vi.stubGlobal("window", { navigator: { locks: { request } } });
  onTestFinished(() => void vi.unstubAllGlobals());
  await enqueueInWindow("a", async () => {});
  expect(request).not.toHaveBeenCalled();
  await enqueueByKey("a", async () => {});
  expect(request).toHaveBeenCalledOnce();
});
