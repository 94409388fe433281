/** The workbench's page in a frame of its own, before a host that answers as it is told. */
import type { StudioMessage, StudioRequest } from "../core/studio/studio-protocol.ts";
import { loadPanelAssets } from "../src/panels/panel-assets.ts";
import { PanelBus } from "../src/panels/panel-bus.ts";
import { readPanelState, writePanelState } from "../src/panels/panel-state.ts";
import { PanelViewManager } from "../src/panels/panel-view-manager.ts";
import { attachSwipeDismiss } from "../src/shell/dialogs/swipe-dismiss.ts";

/**
 * The one book that states are saved under, read back from and shown for; with differing values a
 * saved state would not be looked up for the page shown.
 */
const ROOT = "书";

interface StudioPage {
  views: PanelViewManager;
  say(message: StudioMessage): void;
  show(): Promise<unknown>;
}

/**
 * Each call starts over with an emptied document body. Nothing is shown until `show` is called, so
 * a test can prepare its host first.
 */
export async function openStudioPage(answer: (request: StudioRequest) => void): Promise<StudioPage> {
  const main = document.createElement("div");
  main.style.cssText = "position: fixed; inset: 0";
  document.body.replaceChildren(main);
  window.__novelSwipeSheet = attachSwipeDismiss;
  // Loaded once, ahead of the manager, which then gets the same assets whenever it asks.
  const assets = await loadPanelAssets("studio");
  const views = new PanelViewManager({ overlayMount: main, loadAssets: async () => assets });
  const { deliver, onOpenView, destroyView, isVisible } = views;
  const bus = new PanelBus({
    deliver,
    onOpenView,
    destroyView,
    isVisible,
    persistState: (id, value) => writePanelState(localStorage, id, ROOT, value),
    restoreState: (id) => readPanelState(localStorage, id, ROOT),
  });
  // What the page sends goes to `answer` unchecked; a reply has to be sent separately through
  // `say`.
  const channel = bus.openPanel("studio", (message) => answer(message as StudioRequest));
  return {
    views,
    say: (message) => channel.post(message),
    show: () => views.mountMain("studio", main, ROOT),
  };
}
