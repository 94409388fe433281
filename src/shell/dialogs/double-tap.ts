/**
 * Whoever taps twice means what he saw at the first tap. The second one may find a question that has just come up, or
 * the page that a closed one uncovered: a double tap on "delete" must not answer whether he is sure.
 */
import { MODAL_SELECTOR } from "./sheet-frame.ts";

export function installDoubleTapGuard(): void {
  let tapped: Element | null = null;
  const onClick = (event: MouseEvent) => {
    const surface = (event.target as Element).closest(MODAL_SELECTOR);
    // Counts the taps that follow one another at one place; a key's press counts none.
    if (event.detail <= 1) tapped = surface;
    else if (surface !== tapped) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  window.addEventListener("click", onClick, true);
}
