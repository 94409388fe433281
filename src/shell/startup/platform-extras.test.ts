import { afterEach, expect, test, vi } from "vitest";
import { keepOfflineCopy } from "./platform-extras.ts";

afterEach(() => void vi.unstubAllGlobals());

test.each([
  ["on the first visit", null, ["first", "second"], 1],
  ["on a later one", "first", ["second"], 1],
  ["once, however many follow", "first", ["second", "third"], 1],
  ["not for the first copy of all", null, ["first"], 0],
])("a new copy of the program is announced %s", async (_, controller, later, notices) => {
  const serviceWorker = Object.assign(new EventTarget(), { controller, register: async () => {} });
  vi.stubGlobal("navigator", { serviceWorker });
  const info = vi.fn();
  keepOfflineCopy({ info }, Promise.resolve());
  for (const next of later) {
    serviceWorker.controller = next;
    serviceWorker.dispatchEvent(new Event("controllerchange"));
  }
  await Promise.resolve();
  expect(info).toHaveBeenCalledTimes(notices);
});
