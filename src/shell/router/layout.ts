/** The page's skeleton: a slot for each view, and above them the place where overlay panels are laid. */
import type { SlotName } from "./view-table.ts";

export type AppLayout = Record<SlotName, HTMLElement> & { viewHost: HTMLElement; overlayHost: HTMLElement };

export function createAppLayout(root: HTMLElement): AppLayout {
  root.replaceChildren();
  const viewHost = block("app-view-host");
  const slot = () => {
    const element = block("app-view-slot");
    element.hidden = true;
    viewHost.append(element);
    return element;
  };
  const layout: AppLayout = {
    viewHost,
    overlayHost: block("app-overlay-host"),
    homeSlot: slot(),
    studioSlot: slot(),
    settingsSlot: slot(),
    exportSlot: slot(),
    proofreadSlot: slot(),
    searchSlot: slot(),
    historySlot: slot(),
    assistantSlot: slot(),
    topicSlot: slot(),
  };
  layout.homeSlot.hidden = false;
  root.append(viewHost, layout.overlayHost);
  return layout;
}

function block(className: string): HTMLElement {
  const element = document.createElement("div");
  element.className = className;
  return element;
}
