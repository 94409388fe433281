/** Keeps the keyboard within a surface that covers everything else. */

const FOCUSABLE = [
  "button:enabled",
  "a[href]",
  "input:enabled",
  "select:enabled",
  "textarea:enabled",
  "summary",
  "[tabindex]",
].join();

/** At the last stop Tab goes on at the first, and the other way round. */
export function keepFocusInside(surface: HTMLElement, event: KeyboardEvent): void {
  const stops = [...surface.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex !== -1 && element.getClientRects().length > 0 && isVisible(element),
  );
  const [first, last] = [stops.at(0), stops.at(-1)];
  const focused = document.activeElement;
  const atEdge = focused === surface || !surface.contains(focused) || focused === (event.shiftKey ? first : last);
  if (first && !atEdge) return;
  event.preventDefault();
  ((event.shiftKey ? last : first) ?? surface).focus();
}

function isVisible(element: HTMLElement): boolean {
  return getComputedStyle(element).visibility !== "hidden";
}
