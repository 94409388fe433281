/**
 * Runs a change of what the element scrolls; who was reading its end still is afterwards. A reader this near to the end
 * follows the text as it grows.
 */
export function followingEnd(scrolled: HTMLElement, change: () => void, nearPx = 40): void {
  const follows = scrolled.scrollHeight - scrolled.scrollTop - scrolled.clientHeight <= nearPx;
  change();
  if (follows) scrolled.scrollTop = scrolled.scrollHeight;
}
