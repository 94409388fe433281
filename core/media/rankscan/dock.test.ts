/*
 * Draws the dock for one candidate engine, first without and then with a kept premise, and reads
 * the confirm question back out of the markup. State is set directly on the shared desk. The
 * window stub must stand before the dynamic imports, because desk.ts opens its channel while it
 * loads.
 */
import { expect, test, vi } from "vitest";
import { EMPTY_STITCH } from "../../market/desk/stitch-protocol.ts";
import { EMPTY_STORY_ENGINE } from "../../market/story-engine.ts";
import { setMarkup } from "../../text/markup.ts";

test("a new list asks before it clears away kept premises, though none is on the screen", async () => {
  vi.stubGlobal("window", { acquireVsCodeApi: () => ({}) });
  const [{ drawDock }, { desk }] = await Promise.all([import("./dock.ts"), import("./desk.ts")]);
  vi.unstubAllGlobals();
  const question = (premiseVersions: typeof EMPTY_STITCH.premiseVersions) => {
    desk.stitch = { ...EMPTY_STITCH, candidates: [EMPTY_STORY_ENGINE], premiseVersions };
    return drawDock()
      .map((part) => {
        const element = { innerHTML: "" };
        setMarkup(element as Element, part);
        return /data-confirm="([^"]*)"/.exec(element.innerHTML)?.[1] ?? "";
      })
      .join("");
  };
  expect(question([])).toBe("再点一次确认");
  expect(question([{ id: "pv1", label: "引擎「夜行方」" }])).toBe("再点一次确认（选题会清空）");
});
