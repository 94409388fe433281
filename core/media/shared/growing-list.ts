/**
 * Parts of the page whose entries are put in, kept and taken out one by one. A long one begins with its first portion and
 * grows as the author comes near its end: nobody waits for findings or paragraphs that he may never scroll to.
 */
import { html, type Markup } from "../../text/markup.ts";
import { redraw as putIn } from "./redraw.ts";

interface ListItems {
  count: number;
  draw(at: number): Markup;
  /** How many entries it begins with. */
  portion?: number;
}

/** A page has many lists, and a slow phone draws the first portion of each before it shows any. */
const PORTION = 20;
/** How far below the window's edge the end may lie before more is drawn. */
const AHEAD_PX = 1200;

const END = html`<span class="list-end" aria-hidden="true"></span>`;

const lists = new Map<string, ListItems>();
/** How much of a list was drawn already: it is the same when the author comes back. */
const drawnCounts = new Map<string, number>();
/** The elements that held the lists when they were last filled. */
const regions = new Map<string, HTMLElement>();

/** Makes the element that bears it a list. The key names it among all lists of the page. */
export function growing(key: string, items: ListItems): Markup {
  lists.set(key, items);
  return html` data-list="${key}"`;
}

/** Makes the element that bears it a frame whose parts are drawn anew each by itself. */
export function parts(key: string, blocks: readonly Markup[]): Markup {
  const draw = (at: number) => blocks[at] ?? html``;
  return growing(key, { count: blocks.length, draw, portion: Number.POSITIVE_INFINITY });
}

let observer: IntersectionObserver | undefined;

/** Brings all lists below the element up to date. */
export function fillLists(root: Element): void {
  // A page that was built anew scrolls in another element.
  if (observer?.root !== root) {
    observer?.disconnect();
    observer = new IntersectionObserver(growWhatIsNear, { root, rootMargin: `${AHEAD_PX}px 0px` });
  }
  const keys = new Set(fillBelow(root));
  for (const key of [...lists.keys(), ...regions.keys()]) {
    if (keys.has(key)) continue;
    lists.delete(key);
    regions.delete(key);
  }
}

/**
 * A list in a part of the page that was just drawn anew, for instance because its heading counts the entries, goes on with
 * the elements that it had: they know their heights, and the page doesn't jump.
 */
function withFormerEntries(region: HTMLElement): HTMLElement {
  const key = region.dataset.list ?? "";
  const former = regions.get(key);
  const isReplaced = former && former !== region && !former.isConnected && former.className === region.className;
  if (isReplaced && former.tagName === region.tagName) region.replaceWith(former);
  const current = isReplaced && former.isConnected ? former : region;
  regions.set(key, current);
  return current;
}

/** A list may hold further lists, which are there only once it is filled. */
function fillBelow(root: Element): string[] {
  const keys: string[] = [];
  for (const drawn of root.querySelectorAll<HTMLElement>("[data-list]")) {
    const outer = drawn.parentElement?.closest("[data-list]");
    if (outer && !outer.contains(root)) continue;
    const region = withFormerEntries(drawn);
    fill(region);
    keys.push(region.dataset.list ?? "", ...fillBelow(region));
  }
  return keys;
}

function fill(region: HTMLElement): void {
  const key = region.dataset.list ?? "";
  const items = lists.get(key);
  if (!items) return;
  const { count, draw, portion = PORTION } = items;
  const drawn = Math.min(count, drawnCounts.get(key) ?? portion);
  const blocks = Array.from({ length: drawn }, (_, at) => draw(at));
  if (drawn < count) blocks.push(END);
  putIn(region, blocks);
  const end = region.lastElementChild;
  if (drawn < count && end) {
    // The observer speaks only of changes: an end that is still near has to be shown to it again.
    observer?.unobserve(end);
    observer?.observe(end);
  }
}

function growWhatIsNear(entries: readonly IntersectionObserverEntry[]): void {
  for (const { isIntersecting, target } of entries) {
    const region = target.parentElement;
    const key = region?.dataset.list;
    const items = key === undefined ? undefined : lists.get(key);
    if (!isIntersecting || !region || key === undefined || !items) continue;
    growTo(region, (drawnCounts.get(key) ?? items.portion ?? PORTION) + PORTION);
  }
}

/** Draws the list at least up to so many entries: somebody is on his way there. */
export function growTo(region: HTMLElement, count: number): void {
  const { list: key = "" } = region.dataset;
  const items = lists.get(key);
  if (!items || count <= (drawnCounts.get(key) ?? items.portion ?? PORTION)) return;
  drawnCounts.set(key, count);
  fill(region);
  fillBelow(region);
}

/** Draws everything, for whoever looks for a text on the page. */
export function growAll(root: Element): void {
  for (const region of root.querySelectorAll<HTMLElement>("[data-list]")) growTo(region, Number.MAX_SAFE_INTEGER);
}
