/**
 * The frame of every sheet and dialog: one modal surface that keeps the focus inside and leaves on Escape, on a press
 * beside it, on a drag downwards and on a change of view.
 */
import { element } from "../elements.ts";
import { attachSwipeDismiss } from "./swipe-dismiss.ts";

/** Fired on the window whenever another view is shown. */
export const VIEW_CHANGE_EVENT = "app:viewchange";

/** Matches whatever covers the page with a question: this frame, and the assistant's sheets that are built on it. */
export const MODAL_SELECTOR = ".ui-sheet-overlay, .assistant-sheet-backdrop";

const UI_SHEET = { overlay: "ui-sheet-overlay", dialog: "ui-sheet", grab: "ui-sheet__grab" };

export interface SheetHandle {
  /** The dialog itself, for the caller to fill. */
  body: HTMLElement;
  close(): void;
}

/** Of several open frames only the newest reacts to keys. */
const openFrames: object[] = [];

const FOCUSABLE = [
  "button:enabled",
  "a[href]",
  "input:enabled",
  "select:enabled",
  "textarea:enabled",
  "[tabindex]",
].join();

/** The frame only asks to be closed; `onRequestClose` decides. */
export function openSheet(
  mount: HTMLElement,
  onRequestClose: () => void,
  options: { label?: string; classes?: Partial<typeof UI_SHEET> } = {},
): SheetHandle {
  const { label } = options;
  const classes = { ...UI_SHEET, ...options.classes };
  const frame = {};
  const focusedBefore = document.activeElement as HTMLElement | null;
  const overlay = element("div", classes.overlay);
  const dialog = element("div", classes.dialog);
  dialog.setAttribute("role", "dialog");
  dialog.setAttribute("aria-modal", "true");
  dialog.tabIndex = -1;
  if (label) dialog.setAttribute("aria-label", label);
  const grab = element("div", classes.grab);
  grab.setAttribute("aria-hidden", "true");
  dialog.append(grab);
  overlay.append(dialog);

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, the keys are its own.
    if (openFrames.at(-1) !== frame || event.isComposing) return;
    if (event.key === "Escape") {
      event.preventDefault();
      event.stopImmediatePropagation();
      onRequestClose();
    } else if (event.key === "Tab") keepFocusInside(dialog, event);
  };
  // A press that began inside, as when selecting text, is no press beside the dialog.
  let pressedBeside = false;
  overlay.addEventListener("pointerdown", (event) => {
    pressedBeside = event.target === overlay;
  });
  overlay.addEventListener("click", (event) => {
    if (pressedBeside && event.target === overlay) onRequestClose();
  });

  openFrames.push(frame);
  window.addEventListener("keydown", onKeyDown, true);
  window.addEventListener(VIEW_CHANGE_EVENT, onRequestClose);
  mount.append(overlay);
  dialog.focus();
  const detachSwipe = attachSwipeDismiss(dialog, { handle: grab, onDismiss: onRequestClose });

  return {
    body: dialog,
    close() {
      const index = openFrames.indexOf(frame);
      if (index < 0) return;
      openFrames.splice(index, 1);
      detachSwipe();
      window.removeEventListener("keydown", onKeyDown, true);
      window.removeEventListener(VIEW_CHANGE_EVENT, onRequestClose);
      const { activeElement } = document;
      const focusIsFree = !activeElement || activeElement === document.body || overlay.contains(activeElement);
      overlay.remove();
      if (focusIsFree && focusedBefore?.isConnected) focusedBefore.focus();
    },
  };
}

function keepFocusInside(dialog: HTMLElement, event: KeyboardEvent): void {
  const stops = [...dialog.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex !== -1 && element.getClientRects().length > 0 && isVisible(element),
  );
  const [first, last] = [stops.at(0), stops.at(-1)];
  const focused = document.activeElement;
  const atEdge = focused === dialog || !dialog.contains(focused) || focused === (event.shiftKey ? first : last);
  if (first && !atEdge) return;
  event.preventDefault();
  ((event.shiftKey ? last : first) ?? dialog).focus();
}

function isVisible(element: HTMLElement): boolean {
  return getComputedStyle(element).visibility !== "hidden";
}
