/*
 * Checks when `keepOfflineCopy` announces a new copy of the program. A bare `EventTarget` plays
 * the service worker container, and a stubbed `fetch` serves a start page naming one program,
 * which is compared with the one in the stubbed document.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { keepOfflineCopy } from "./platform-extras.ts";

/** What the page itself was loaded with. */
const RUNNING = "/assets/main-1.js";
/**
 * Makes a new `Response` for each call, as a body can be read just once.
 */
const pageOf = (program: string) => async () =>
  new Response(`<script type="module" crossorigin src="${program}"></script>`);

beforeEach(() => {
  vi.stubGlobal("document", { querySelector: () => ({ getAttribute: () => RUNNING }) });
  vi.stubGlobal("fetch", pageOf("/assets/main-2.js"));
});
afterEach(() => void vi.unstubAllGlobals());

// With no controller at first, the change to `first` is silent and the one to `second` is told.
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
    // Set before the event, because the listener reads it.
    serviceWorker.controller = next;
    serviceWorker.dispatchEvent(new Event("controllerchange"));
  }
  // A timer runs after the pending promises, so the comparison is done before the calls are
  // counted.
  await new Promise((resolve) => setTimeout(resolve));
  expect(info).toHaveBeenCalledTimes(notices);
});

test.each([
  ["is older", pageOf("/assets/main-2.js"), 1],
  ["came from the network after the release", pageOf(RUNNING), 0],
  ["can't be compared", () => Promise.reject(new TypeError("Failed to fetch")), 1],
])("a page that %s", async (_, fetchPage, notices) => {
  const serviceWorker = Object.assign(new EventTarget(), { controller: "first", register: async () => {} });
  vi.stubGlobal("navigator", { serviceWorker });
  vi.stubGlobal("fetch", fetchPage);
  const info = vi.fn();
  keepOfflineCopy({ info }, Promise.resolve());
  serviceWorker.dispatchEvent(new Event("controllerchange"));
  await new Promise((resolve) => setTimeout(resolve));
  expect(info).toHaveBeenCalledTimes(notices);
  // The next release is told to all that don't know of one yet.
  vi.stubGlobal("fetch", pageOf("/assets/main-3.js"));
  serviceWorker.dispatchEvent(new Event("controllerchange"));
  await new Promise((resolve) => setTimeout(resolve));
  // One in every row: rows already told have stopped listening, and the silent one is told now.
  expect(info).toHaveBeenCalledTimes(1);
});
