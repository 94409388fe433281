/** The page's skeleton: a slot for each view, and above them the place where overlay panels are laid. */
import { element } from "../elements.ts";
import { type SlotName, VIEW_NAMES } from "./view-table.ts";

export type AppLayout = Record<SlotName, HTMLElement> & { viewHost: HTMLElement; overlayHost: HTMLElement };

export function createAppLayout(root: HTMLElement): AppLayout {
  const viewHost = element("div", "app-view-host");
  const overlayHost = element("div", "app-overlay-host");
  const slots = {} as Record<SlotName, HTMLElement>;
  for (const view of VIEW_NAMES) {
    const slot = element("div", "app-view-slot");
    slot.hidden = view !== "home";
    slots[`${view}Slot`] = slot;
    viewHost.append(slot);
  }
  root.replaceChildren(viewHost, overlayHost);
  return { viewHost, overlayHost, ...slots };
}
