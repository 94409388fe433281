/**
 * Who gets the keys when a panel lies over the application. One that opens by itself, in the middle of a word, must not take
 * the rest of the word for commands; and once it has the keys, none of them may reach what it covers.
 */
import { MODAL_SELECTOR } from "../shell/dialogs/sheet-frame.ts";
import { focusPath } from "../shell/focus-path.ts";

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

/**
 * Acts as soon as a panel may have the keys: not under an open sheet, whose keys they are, and while a text field has the
 * focus, after a second without typing. Returns what calls it off.
 */
export function whenKeysAreFree(act: () => void): () => void {
  let stop = () => {};
  const look = () => {
    const field = focusPath().at(-1);
    if (isSheetOpen()) stop = afterSheets(look);
    else if (field?.matches(":read-write")) stop = afterPause(field, () => (isSheetOpen() ? look() : act()));
    else act();
  };
  look();
  return () => stop();
}

const isSheetOpen = () => document.querySelector(MODAL_SELECTOR) !== null;

function afterSheets(act: () => void): () => void {
  const observer = new MutationObserver(() => {
    if (isSheetOpen()) return;
    observer.disconnect();
    act();
  });
  observer.observe(document.body, { childList: true, subtree: true });
  return () => observer.disconnect();
}

function afterPause(field: HTMLElement, act: () => void): () => void {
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
