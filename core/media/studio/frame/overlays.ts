/** What floats above the page. One Escape, or one step back, closes one of them: the topmost. */
import { COVERED_MARK } from "../../shared/covered-mark.ts";
import { keepFocusInside } from "../../shared/focus-trap.ts";

interface Overlay {
  close(): void;
  /** Covers the page: the focus stays inside this element. */
  modal: HTMLElement | undefined;
  /** Has buttons along the lower edge, where the program's notices stand. */
  needsEdge: boolean;
}

const overlays: Overlay[] = [];

/** Returns what takes it off the list; the caller takes it off the screen. */
export function openOverlay(close: () => void, modal?: HTMLElement, needsEdge = modal !== undefined): () => void {
  const overlay = { close, modal, needsEdge };
  overlays.push(overlay);
  markPage();
  return () => {
    const at = overlays.indexOf(overlay);
    if (at >= 0) overlays.splice(at, 1);
    markPage();
  };
}

/** The application looks for the mark, and puts what it says out of the way. */
function markPage(): void {
  document.documentElement.toggleAttribute(
    COVERED_MARK,
    overlays.some(({ needsEdge }) => needsEdge),
  );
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
