/**
 * Who gets the keys when a panel lies over the application. One that opens by itself, in the middle of a word, must not take
 * the rest of the word for commands; and once it has the keys, none of them may reach what it covers.
 */

const PAUSE_MS = 1000;

let composingIn: Node | undefined;

/** Hears of characters that are being composed in the page: taken from its field, they would stand half-typed in the text. */
export function followComposition(page: Document): void {
  const follow = ({ type, target }: Event) => {
    composingIn = type === "compositionstart" ? (target as Node) : undefined;
  };
  page.addEventListener("compositionstart", follow, true);
  page.addEventListener("compositionend", follow, true);
}

/** Where the focus is: frames first, then what has it in the innermost one. */
export function focusPath(): HTMLElement[] {
  const path: HTMLElement[] = [];
  let page: Document | null | undefined = document;
  while (page?.activeElement) {
    const focused = page.activeElement as HTMLElement;
    path.push(focused);
    page = focused.localName === "iframe" ? (focused as HTMLIFrameElement).contentDocument : undefined;
  }
  return path;
}

/** Acts now or, while a text field has the focus, after a second without typing. Returns what calls it off. */
export function afterTyping(act: () => void): () => void {
  const field = focusPath().at(-1);
  if (!field?.matches(":read-write")) {
    act();
    return () => {};
  }
  const listening = new AbortController();
  let timer: number | undefined;
  const stop = () => {
    window.clearTimeout(timer);
    listening.abort();
  };
  const wait = () => {
    window.clearTimeout(timer);
    timer = window.setTimeout(() => {
      // A field that has gone, alone or with its frame, can't tell of the end.
      if (composingIn?.isConnected && composingIn.ownerDocument?.defaultView) return wait();
      stop();
      act();
    }, PAUSE_MS);
  };
  for (const type of ["keydown", "input"]) {
    field.ownerDocument.addEventListener(type, wait, { capture: true, signal: listening.signal });
  }
  wait();
  return stop;
}

/** Whatever stands beside the panels' host is out of reach, or within it again. */
export function coverPage(host: Element, isCovered: boolean): void {
  for (const element of host.parentElement?.children ?? []) {
    if (element !== host) element.toggleAttribute("inert", isCovered);
  }
}
