/*
 * Runs the panel state functions against an in-memory storage, whose `setItem` some tests replace
 * to play a full one. Writes and reads meet only through the storage key, so a test has to pass
 * the same panel and book to both.
 */
import { expect, test, vi } from "vitest";
import { memoryPageStorage } from "../../testing/test-context.ts";
import {
  focusStudioView,
  panelStateKey,
  readPanelState,
  removePanelState,
  requestStudioAutoEdit,
  writePanelState,
} from "./panel-state.ts";

test("the studio remembers each book by itself, the others are the same for all", () => {
  expect(panelStateKey("studio", "长夜")).toBe("novel.panelState:studio:长夜");
  expect(panelStateKey("studio", undefined)).toBe("novel.panelState:studio:");
  expect(panelStateKey("candidates", "长夜")).toBe("novel.panelState:candidates");
});

test("a state that can't be read or written is no state", () => {
  const storage = memoryPageStorage({ "novel.panelState:diff": "{" });
  expect(readPanelState(storage, "diff", undefined)).toBeUndefined();
  // The stored "{" differs from the new text, so the write does reach this `setItem`; its error
  // must not come out.
  storage.setItem = () => {
    throw new Error("full");
  };
  expect(() => writePanelState(storage, "diff", undefined, 1)).not.toThrow();
});

test("where the newest text finds no room, no older one may pass for it", () => {
  const storage = memoryPageStorage();
  writePanelState(storage, "studio", "长夜", { text: "甲" });
  storage.setItem = () => {
    throw new Error("full");
  };
  // The failed write removes the key, so the read finds nothing instead of the earlier 甲.
  writePanelState(storage, "studio", "长夜", { text: "甲乙" });
  expect(readPanelState(storage, "studio", "长夜")).toBeUndefined();
});

test("only a changed state is written", () => {
  const storage = memoryPageStorage();
  const write = vi.spyOn(storage, "setItem");
  // The spy still stores, so the second "outline" matches the saved text and is skipped: two
  // writes for three calls.
  for (const view of ["outline", "outline", "shelf"]) writePanelState(storage, "studio", "长夜", { view });
  expect(write).toHaveBeenCalledTimes(2);
});

test("the shell decides what a studio page opens on, and leaves the rest of its state", () => {
  const storage = memoryPageStorage();
  writePanelState(storage, "studio", "长夜", { scroll: 7, view: "shelf" });
  focusStudioView(storage, "长夜", "entities");
  expect(readPanelState(storage, "studio", "长夜")).toEqual({ scroll: 7, view: "checks" });
  // The change is merged over the saved state: `view` is replaced, `autoEdit` added, and `scroll`
  // stays 7.
  requestStudioAutoEdit(storage, "长夜", "premise");
  expect(readPanelState(storage, "studio", "长夜")).toEqual({ scroll: 7, view: "overview", autoEdit: "premise" });
  removePanelState(storage, "studio", "长夜");
  expect(readPanelState(storage, "studio", "长夜")).toBeUndefined();
});
