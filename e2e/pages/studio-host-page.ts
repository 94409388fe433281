/** The workbench's page before a host that does what the test says. */

import { BatchController } from "../../core/ai/batch/batch-controller.ts";
import { emptyStudioState } from "../../core/studio/state/empty-state.ts";
import type { StudioDrafts, StudioMessage, StudioRequest, StudioState } from "../../core/studio/studio-protocol.ts";
import { loadPanelAssets } from "../../src/panels/panel-assets.ts";
import { PanelBus } from "../../src/panels/panel-bus.ts";
import { readPanelState, writePanelState } from "../../src/panels/panel-state.ts";
import { PanelViewManager } from "../../src/panels/panel-view-manager.ts";
import { attachSwipeDismiss } from "../../src/shell/dialogs/swipe-dismiss.ts";
import { createTestContext } from "../../testing/test-context.ts";

export interface StudioBook {
  state?: Partial<StudioState>;
  /** What the files say: of chapters by their number, of materials by their name. */
  texts?: Record<string, string>;
  drafts?: StudioDrafts;
}

const main = document.createElement("div");
main.style.cssText = "position: fixed; inset: 0";
document.body.replaceChildren(main);
window.__novelSwipeSheet = attachSwipeDismiss;

async function openStudio({ state = {}, texts = {}, drafts }: StudioBook) {
  const { context } = await createTestContext();
  const batch = new BatchController(context, () => Promise.reject(new Error("no batch")));
  const blank = emptyStudioState(context, batch, { configured: true, source: "secret", masked: "sk-…1234" });
  const assets = await loadPanelAssets("studio");
  const views = new PanelViewManager({
    overlayMount: main,
    loadAssets: async () => assets,
  });
  const { deliver, onOpenView, destroyView, isVisible } = views;
  const bus = new PanelBus({
    deliver,
    onOpenView,
    destroyView,
    isVisible,
    persistState: (id, value) => writePanelState(localStorage, id, "书", value),
    restoreState: (id) => readPanelState(localStorage, id, "书"),
  });
  const host = {
    views,
    texts,
    /** What the page has posted, oldest first. */
    heard: [] as StudioRequest[],
    say: (message: StudioMessage) => channel.post(message),
    show: () => views.mountMain("studio", main, "书"),
  };
  const channel = bus.openPanel("studio", (message) => {
    const request = message as StudioRequest;
    host.heard.push(request);
    if (request.type === "ready") {
      host.say({ type: "drafts", data: drafts ?? null });
      host.say({ type: "state", data: { ...blank, hasProject: true, title: "雨夜", ...state } });
    } else if (request.type === "getChapter") {
      const { id, index } = request;
      const text = host.texts[index] ?? "";
      host.say({ type: "chapter", id, index, text, found: text.trim() !== "" });
    } else if (request.type === "getMaterial") {
      host.say({ type: "material", name: request.name, found: true, text: host.texts[request.name] ?? "" });
    }
  });
  await host.show();
  return host;
}

declare global {
  interface Window {
    openStudio: typeof openStudio;
    host: Awaited<ReturnType<typeof openStudio>>;
  }
}
window.openStudio = openStudio;
