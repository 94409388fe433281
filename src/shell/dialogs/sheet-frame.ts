/**
 * The frame of every sheet and dialog: one modal surface that keeps the focus inside and leaves on Escape, on a press
 * beside it, on a drag downwards and on a change of view.
 */
import { keepFocusInside } from "../../../core/media/shared/focus-trap.ts";
import { element } from "../elements.ts";
import { focusAlong, focusPath } from "../focus-path.ts";
import { attachSwipeDismiss } from "./swipe-dismiss.ts";

/** Fired on the window whenever another view is shown. */
export const VIEW_CHANGE_EVENT = "app:viewchange";

/** Matches whatever covers the page with a question: this frame, and the assistant's sheets that are built on it. */
export const MODAL_SELECTOR = ".ui-sheet-overlay, .assistant-sheet-backdrop";

const UI_SHEET = { overlay: "ui-sheet-overlay", dialog: "ui-sheet", grab: "ui-sheet__grab" };

interface SheetHandle {
  /** The dialog itself, for the caller to fill. */
  body: HTMLElement;
  close(): void;
}

/** Of several open frames only the newest reacts to keys. */
const openFrames: object[] = [];

/** Who wants the frame closed: the author, or the program, which shows another view. */
export type CloseReason = "author" | "view";

/** The frame only asks to be closed; `onRequestClose` decides. */
export function openSheet(
  mount: HTMLElement,
  onRequestClose: (reason: CloseReason) => void,
  options: { label?: string; classes?: Partial<typeof UI_SHEET> } = {},
): SheetHandle {
  const { label } = options;
  const classes = { ...UI_SHEET, ...options.classes };
  const frame = {};
  const onDismiss = () => onRequestClose("author");
  const onViewChange = () => onRequestClose("view");
  const focusedBefore = focusPath();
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
      onDismiss();
    } else if (event.key === "Tab") keepFocusInside(dialog, event);
  };
  // A press that began inside, as when selecting text, is no press beside the dialog.
  let pressedBeside = false;
  overlay.addEventListener("pointerdown", (event) => {
    pressedBeside = event.target === overlay;
  });
  overlay.addEventListener("click", (event) => {
    if (pressedBeside && event.target === overlay) onDismiss();
  });

  openFrames.push(frame);
  window.addEventListener("keydown", onKeyDown, true);
  window.addEventListener(VIEW_CHANGE_EVENT, onViewChange);
  mount.append(overlay);
  dialog.focus();
  const detachSwipe = attachSwipeDismiss(dialog, { handle: grab, onDismiss });

  return {
    body: dialog,
    close() {
      const index = openFrames.indexOf(frame);
      if (index < 0) return;
      openFrames.splice(index, 1);
      detachSwipe();
      window.removeEventListener("keydown", onKeyDown, true);
      window.removeEventListener(VIEW_CHANGE_EVENT, onViewChange);
      const { activeElement } = document;
      const focusIsFree = !activeElement || activeElement === document.body || overlay.contains(activeElement);
      overlay.remove();
      if (focusIsFree) focusAlong(focusedBefore);
    },
  };
}
