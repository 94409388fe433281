/*
 * Drives a PanelBus without a real page: a test plays the host through `post` and the page through
 * the `api` of an opened channel, then looks at what reached the `deliver` hook or the
 * controller's handler. The cases cover copying, takeover of a panel id, failures and saved state.
 * Each test builds its own bus, so no state carries over.
 */
import { expect, test, vi } from "vitest";
import { PanelBus, type PanelBusHooks } from "./panel-bus.ts";

/**
 * `hooks` is spread last, so a test's own hook replaces the default; with its own `deliver`,
 * `delivered` stays empty.
 */
function openBus(hooks: Partial<PanelBusHooks> = {}) {
  const delivered: unknown[] = [];
  const destroyView = vi.fn();
  const bus = new PanelBus({ deliver: (_, message) => void delivered.push(message), destroyView, ...hooks });
  return { bus, delivered, destroyView };
}

test("host and page never share an object", () => {
  const { bus, delivered } = openBus();
  const received: unknown[] = [];
  const channel = bus.openPanel("diff", (message) => received.push(message));
  const message = { type: "x", list: [1] };
  channel.post(message);
  channel.api.postMessage(message);
  message.list.push(2);
  expect(delivered).toEqual([{ type: "x", list: [1] }]);
  expect(received).toEqual([{ type: "x", list: [1] }]);
});

test("a message arrives as plain data, whatever it was made of", () => {
  const { bus, delivered } = openBus();
  const message = {
    type: "x",
    text: "雨",
    none: undefined,
    null: null,
    call: () => {},
    list: [1, undefined, Number.NaN, [{ a: undefined }]],
    at: new Date(0),
    found: new Map([["a", 1]]),
    from: Object.assign(Object.create(null), { a: 1 }),
    hostile: JSON.parse('{"__proto__":{"isAdmin":true},"b":2}'),
  };
  bus.post("diff", message);
  const [received] = delivered as (typeof message)[];
  expect(received).toEqual({
    type: "x",
    text: "雨",
    null: null,
    list: [1, null, null, [{}]],
    at: "1970-01-01T00:00:00.000Z",
    found: {},
    from: { a: 1 },
    hostile: { b: 2 },
  });
  // `toEqual` treats an undefined member like a missing one, so the key itself has to be looked
  // for.
  expect(Object.keys(received ?? {})).not.toContain("none");
  expect(received?.hostile.isAdmin).toBeUndefined();
});

test("the newest controller hears the panel, and an older one can't close it", () => {
  const { bus, destroyView } = openBus();
  const heard: string[] = [];
  const first = bus.openPanel("candidates", () => heard.push("first"));
  const second = bus.openPanel("candidates", () => heard.push("second"));
  first.api.postMessage({ type: "ready" });
  expect(heard).toEqual(["second"]);
  // `second` took over the id, so this close finds another channel registered and leaves the panel
  // open.
  first.close();
  expect(bus.isOpen("candidates")).toBe(true);
  second.close();
  // The entry is already gone, so `destroyView` isn't called again, and the late message below
  // finds no handler.
  second.close();
  expect(destroyView).toHaveBeenCalledTimes(1);
  second.api.postMessage({ type: "late" });
  expect(heard).toHaveLength(1);
});

test("what fails on the host's side never reaches the page", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const { bus } = openBus({
    deliver: () => {
      throw new Error("the frame is gone");
    },
  });
  const failures = [
    () => {
      throw new Error("at once");
    },
    () => Promise.reject(new Error("later")),
  ];
  for (const fail of failures) bus.openPanel("diff", fail).api.postMessage({ type: "ready" });
  bus.post("diff", { type: "x" });
  // The rejection is reported in a microtask, which runs before the test goes on. One throw, one
  // rejection and one failed `deliver` make 3.
  await Promise.resolve();
  expect(logged).toHaveBeenCalledTimes(3);
  logged.mockRestore();
});

test("a page finds its state again", () => {
  const { bus } = openBus();
  bus.openPanel("diff", () => {}).api.setState({ mode: "split" });
  // State is kept by panel id, not by channel, so a second channel reads what the first one set.
  expect(bus.openPanel("diff", () => {}).api.getState()).toEqual({ mode: "split" });

  const saved = new Map<string, unknown>();
  const persistent = openBus({
    persistState: (id, state) => saved.set(id, state),
    restoreState: (id) => saved.get(id),
  });
  const { api } = persistent.bus.openPanel("diff", () => {});
  expect(api.getState()).toBeUndefined();
  api.setState(1);
  expect(api.getState()).toBe(1);
});
