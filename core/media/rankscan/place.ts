/** Where the reader is in the page's body, through everything that changes around him. */

import { followingEnd } from "../shared/follow-end.ts";

const FOLLOW_PX = 80;
/** What begins a little below the edge is still what he reads: so does a part that was brought into view. */
const EDGE_PX = 14;

interface Anchor {
  name: string;
  top: number;
}

const nameOf = (element: HTMLElement) => element.dataset.anchor ?? element.dataset.key ?? "";

function anchorsIn(body: Element): HTMLElement[] {
  // What is folded away stands nowhere.
  return [...body.querySelectorAll<HTMLElement>("[data-anchor], .r-stage")].filter(
    (element) => element.getClientRects().length > 0,
  );
}

/** Redraws the body and puts the part that the reader was in back to where it stood. */
export function keepPlace(body: HTMLElement, draw: () => void): void {
  const { top: edge } = body.getBoundingClientRect();
  const offset = (element: Element) => element.getBoundingClientRect().top - edge;
  let anchor: Anchor | undefined;
  for (const element of anchorsIn(body)) {
    const top = offset(element);
    if (top <= EDGE_PX) anchor = { name: nameOf(element), top };
  }
  const { scrollTop } = body;
  draw();
  body.scrollTop = scrollTop;
  const again = anchor && anchorsIn(body).find((element) => nameOf(element) === anchor.name);
  if (anchor && again) body.scrollTop += offset(again) - anchor.top;
}

/** Shows what has streamed in since; whoever reads the end follows it. */
export function fillStream(body: HTMLElement, phase: string, text: string): void {
  const box = body.querySelector(`[data-stream="${phase}"]`);
  const shown = box?.textContent ?? "";
  if (!box || shown === text) return;
  const put = () => {
    if (text.startsWith(shown)) box.append(text.slice(shown.length));
    else box.textContent = text;
  };
  followingEnd(body, put, FOLLOW_PX);
}
