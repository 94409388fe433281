/** The panel host as start-up builds it: views, bus and saved state, wired to each other. */
import type { PageStorage } from "../platform/platform-adapter.ts";
import { PanelBus, type PanelNotices } from "./panel-bus.ts";
import { readPanelState, writePanelState } from "./panel-state.ts";
import { PanelViewManager } from "./panel-view-manager.ts";

export function createPanels(options: {
  overlayMount: Element;
  notify: PanelNotices;
  storage: PageStorage;
  /** Root of the book that is open at the moment. */
  projectRoot(): string | undefined;
}): { views: PanelViewManager; bus: PanelBus } {
  const { overlayMount, notify, storage, projectRoot } = options;
  const views = new PanelViewManager({
    overlayMount,
    notify,
    loadAssets: async (id) => (await import("./panel-assets.ts")).loadPanelAssets(id),
  });
  const bus = new PanelBus({
    deliver: views.deliver,
    onOpenView: views.onOpenView,
    destroyView: views.destroyView,
    isVisible: views.isVisible,
    persistState: (id, state) => writePanelState(storage, id, projectRoot(), state),
    restoreState: (id) => readPanelState(storage, id, projectRoot()),
    notify,
  });
  return { views, bus };
}
