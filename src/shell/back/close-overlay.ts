/**
 * Going back first closes what floats on top. Every overlay of the program, in this page or inside a panel's frame,
 * closes on Escape; this finds the topmost one and sends it that key.
 */

/** A new kind of overlay joins by adding its selector. */
const OVERLAY_SELECTOR = [
  ".assistant-sheet-backdrop",
  ".ui-sheet-overlay",
  ".ui-preview:not([hidden])",
  // Inside the studio's page: its guide, its navigation, its reading preferences, an open ⋯ menu.
  ".og-root",
  ".nav-sheet.open",
  ".rp-overlay:not([hidden])",
  ".cc-menu--portal",
  // Dialogs that a panel's page draws itself.
  ".modal-overlay",
].join();

/** Leaves the focus where the author writes, and so hears its keys only in its own text. Sheets above it hear them first. */
const PREVIEW_TEXT_SELECTOR = ".ui-preview:not([hidden]) .ui-preview__body";

const OVERLAY_PANEL_FRAME_SELECTOR = "iframe[data-overlay-panel]";

/** True when something was asked to close. */
export function closeTopOverlay(page: Document = document): boolean {
  const top = topOverlayPage(page);
  if (top) sendEscapeKey(top);
  return top !== undefined;
}

/** The page that the topmost overlay belongs to, this one or a frame's; none when nothing is open. */
export function topOverlayPage(page: Document = document): Document | undefined {
  if (hasOpenOverlay(page)) return page;
  return topFrame(page, OVERLAY_PANEL_FRAME_SELECTOR, () => true) ?? topFrame(page, "iframe", hasOpenOverlay);
}

function hasOpenOverlay(page: Document): boolean {
  return page.querySelector(OVERLAY_SELECTOR) !== null;
}

/** Later frames are drawn above earlier ones; one without a box, such as the suspended studio's, is not drawn at all. */
function topFrame(page: Document, selector: string, matches: (page: Document) => boolean): Document | undefined {
  return [...page.querySelectorAll<HTMLIFrameElement>(selector)]
    .filter((frame) => frame.getClientRects().length > 0)
    .map((frame) => frame.contentDocument)
    .findLast((inner): inner is Document => inner !== null && matches(inner));
}

function sendEscapeKey(page: Document): void {
  const view = page.defaultView;
  if (!view) return;
  const event = new view.KeyboardEvent("keydown", { key: "Escape", code: "Escape", bubbles: true, cancelable: true });
  const target = page.querySelector(PREVIEW_TEXT_SELECTOR) ?? page.activeElement ?? page.body ?? page.documentElement;
  target.dispatchEvent(event);
}
