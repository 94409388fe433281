/** Finds a text among the page's own and marks it for a moment, without touching an element of it. */

const SHOWN_MS = 2000;
const MARK = "hit";

interface Search {
  /** Passes over that many places of the text. */
  skip?: number;
  /** What of the text is meant; all of it unless given. */
  part?: string;
}

/** The text may run over names and bold words within the element. */
export function findText(root: Element, wanted: string, { skip = 0, part = wanted }: Search = {}): Range | undefined {
  if (!wanted) return undefined;
  const pieces: { node: Text; start: number }[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  let text = "";
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    pieces.push({ node: node as Text, start: text.length });
    text += node.nodeValue ?? "";
  }
  let at = text.indexOf(wanted);
  for (let left = skip; left > 0 && at >= 0; left--) at = text.indexOf(wanted, at + wanted.length);
  if (at < 0) return undefined;
  const range = document.createRange();
  at += Math.max(0, wanted.indexOf(part));
  const last = at + part.length - 1;
  const pieceAt = (offset: number) => pieces.findLast(({ start }) => start <= offset);
  const [first, end] = [pieceAt(at), pieceAt(last)];
  if (!first || !end) return undefined;
  range.setStart(first.node, at - first.start);
  range.setEnd(end.node, last - end.start + 1);
  return range;
}

let timer: number | undefined;

/** Brings the text to the middle of the window. Where only a part of it shows, what it stands in flashes instead. */
export function markRange(range: Range, container: Element): void {
  const element = range.startContainer.parentElement ?? container;
  openFoldsAround(element);
  element.scrollIntoView({ block: "center" });
  // A paragraph may be longer than the window: chapters come without blank lines, too.
  const { top, bottom } = range.getBoundingClientRect();
  element.closest(".content")?.scrollBy(0, (top + bottom - window.innerHeight) / 2);
  const isCutOff = range.getBoundingClientRect().bottom > element.getBoundingClientRect().bottom + 1;
  if (isCutOff || !("highlights" in CSS)) {
    flashFor(container);
    return;
  }
  CSS.highlights.set(MARK, new Highlight(range));
  window.clearTimeout(timer);
  timer = window.setTimeout(() => CSS.highlights.delete(MARK), SHOWN_MS);
}

export function flash(element: Element): void {
  openFoldsAround(element);
  element.scrollIntoView({ block: "center" });
  flashFor(element);
}

function flashFor(element: Element): void {
  element.classList.add("hit-flash");
  window.setTimeout(() => element.classList.remove("hit-flash"), SHOWN_MS);
}

function openFoldsAround(element: Element): void {
  for (let fold = element.closest("details"); fold; fold = fold.parentElement?.closest("details") ?? null)
    fold.open = true;
}
