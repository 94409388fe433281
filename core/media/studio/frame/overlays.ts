/** What floats above the page. One Escape, or one step back, closes one of them: the topmost. */
import { keepFocusInside } from "../../shared/focus-trap.ts";

interface Overlay {
  close(): void;
  /** Covers the page: the focus stays inside this element. */
  modal: HTMLElement | undefined;
}

const overlays: Overlay[] = [];

/** Returns what takes it off the list; the caller takes it off the screen. */
export function openOverlay(close: () => void, modal?: HTMLElement): () => void {
  const overlay = { close, modal };
  overlays.push(overlay);
  return () => {
    const at = overlays.indexOf(overlay);
    if (at >= 0) overlays.splice(at, 1);
  };
}

/** Something covers the page: its arrow keys and swipes mean nothing now. */
export function overlayOpen(): boolean {
  return overlays.some(({ modal }) => modal !== undefined);
}

window.addEventListener(
  "keydown",
  (event) => {
    const top = overlays.at(-1);
    // While an input method is composing, the keys are its own.
    if (!top || event.isComposing) return;
    if (event.key === "Escape") {
      event.preventDefault();
      event.stopImmediatePropagation();
      top.close();
    } else if (event.key === "Tab" && top.modal) keepFocusInside(top.modal, event);
  },
  true,
);
