/**
 * Keeps a region of a panel's page up to date without building it anew. What didn't change stays the same element, with
 * its caret, its selection, its undo history and its place in the scroll.
 */
import { type Markup, sameMarkup, setMarkup } from "../../text/markup.ts";
import { afterComposition } from "./composition.ts";
import { findSameControl } from "./same-control.ts";

interface DrawnBlock {
  markup: Markup;
  nodes: ChildNode[];
}

const drawn = new WeakMap<Element, readonly DrawnBlock[]>();
/** Folds as they were drawn: one in another state was opened or closed by the author. */
const drawnOpen = new WeakMap<HTMLDetailsElement, boolean>();
/** Pressed by key and at rest since, which takes the focus from a button. */
let pressed: { button: HTMLElement; region: Element } | undefined;

/**
 * Shows the blocks in the region, in this order. Only those whose markup differs from what stands there are put in, each
 * after `prepare` has seen it in an element that holds nothing else. Fields are drawn without their text and get it
 * afterwards: a block that held it would change with every letter.
 */
export function redraw(region: Element, blocks: readonly Markup[], prepare?: (block: Element) => void): void {
  afterComposition(region, () => putIn(region, blocks, prepare));
}

function putIn(region: Element, blocks: readonly Markup[], prepare: ((block: Element) => void) | undefined): void {
  let old = drawn.get(region) ?? [];
  // Somebody else has emptied the region, or put a notice into it.
  if (old.some(({ nodes }) => nodes.some((node) => node.parentNode !== region))) old = [];
  if (old.length === 0) region.replaceChildren();

  const kept = keepSame(old, blocks);
  const next = blocks.map((markup, at) => kept[at] ?? drawBlock(region, markup, prepare));
  drawn.set(region, next);
  const staying = new Set(next);
  const gone = old.filter((block) => !staying.has(block)).flatMap(({ nodes }) => nodes);
  const fresh = next.filter((_, at) => !kept[at]).flatMap(({ nodes }) => nodes);

  const focused = document.activeElement;
  const lost = focused instanceof HTMLElement && gone.some((node) => node.contains(focused)) ? focused : undefined;
  const selection = lost && selectionIn(lost);
  for (const node of gone) node.remove();
  let following: ChildNode | null = null;
  for (const node of next.flatMap(({ nodes }) => nodes).reverse()) {
    if (node.parentNode !== region) region.insertBefore(node, following);
    following = node;
  }
  keepFolds(gone, fresh);
  if (lost) focusAgain(lost, selection, region);
  else goOnFromPressed();
}

/** Once the button can be pressed again, and the question that it led to is answered. Unless he is elsewhere by now. */
function goOnFromPressed(): void {
  if (!pressed || !document.hasFocus()) return;
  const { button, region } = pressed;
  pressed = undefined;
  if (document.activeElement === document.body) focusAgain(button, undefined, region);
}

function drawBlock(
  { namespaceURI, localName }: Element,
  markup: Markup,
  prepare: ((block: Element) => void) | undefined,
): DrawnBlock {
  // Of the region's kind: a row of a table is none in any other element.
  const holder = document.createElementNS(namespaceURI, localName);
  setMarkup(holder, markup);
  prepare?.(holder);
  for (const fold of holder.querySelectorAll("details")) drawnOpen.set(fold, fold.open);
  return { markup, nodes: [...holder.childNodes] };
}

/** The blocks that stay, at the places of the new list. They keep their order, because an element that moves forgets. */
function keepSame(old: readonly DrawnBlock[], next: readonly Markup[]): (DrawnBlock | undefined)[] {
  const kept: (DrawnBlock | undefined)[] = next.map(() => undefined);
  const isSame = (oldAt: number, at: number) => {
    const [block, markup] = [old[oldAt], next[at]];
    return block !== undefined && markup !== undefined && sameMarkup(block.markup, markup);
  };
  let start = 0;
  for (; isSame(start, start); start++) kept[start] = old[start];
  let oldEnd = old.length;
  let end = next.length;
  for (; oldEnd > start && end > start && isSame(oldEnd - 1, end - 1); oldEnd--, end--) kept[end - 1] = old[oldEnd - 1];
  let from = start;
  for (let at = start; at < end; at++) {
    let found = from;
    while (found < oldEnd && !isSame(found, at)) found++;
    if (found === oldEnd) continue;
    kept[at] = old[found];
    from = found + 1;
  }
  return kept;
}

function foldsIn(nodes: readonly ChildNode[]): HTMLDetailsElement[] {
  return nodes.flatMap((node) =>
    node instanceof HTMLDetailsElement
      ? [node, ...node.querySelectorAll("details")]
      : node instanceof Element
        ? [...node.querySelectorAll("details")]
        : [],
  );
}

/** What the author has opened stays open when the text in it changes. */
function keepFolds(gone: readonly ChildNode[], fresh: readonly ChildNode[]): void {
  const labelOf = (fold: HTMLDetailsElement) => fold.querySelector("summary")?.textContent;
  const turned = foldsIn(gone).filter((fold) => fold.open !== drawnOpen.get(fold));
  if (turned.length === 0) return;
  const folds = foldsIn(fresh);
  for (const fold of turned) {
    const same = folds.find((other) => other.className === fold.className && labelOf(other) === labelOf(fold));
    if (same) same.open = fold.open;
  }
}

interface FieldState {
  value: string;
  start: number | null;
  end: number | null;
}

function selectionIn(element: HTMLElement): FieldState | undefined {
  if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) return undefined;
  const { value, selectionStart: start, selectionEnd: end } = element;
  return { value, start, end };
}

function focusAgain(lost: HTMLElement, typed: FieldState | undefined, region: Element): void {
  const again = findSameControl(lost, region);
  if (!again) return;
  if (typed && (again instanceof HTMLInputElement || again instanceof HTMLTextAreaElement)) {
    again.value = typed.value;
    // Fields for numbers and the like have no selection.
    if (typed.start !== null) again.setSelectionRange(typed.start, typed.end);
  }
  if (again.matches(":disabled")) {
    pressed = { button: again, region };
    window.addEventListener("focus", goOnFromPressed, { once: true });
  }
  again.focus({ preventScroll: true });
}
