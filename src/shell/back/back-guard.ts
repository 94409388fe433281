/**
 * In a browser, the back button closes the topmost overlay and leaves the view as it is. The browser reports the
 * program's own changes of address in the same way as the author's steps; the program announces its own here first.
 */
import { closeTopOverlay, topOverlayPage } from "./close-overlay.ts";

/** The address that the program itself has just set, until the browser reports it. */
let ownAddress: string | undefined;

/** Changes the address as the program's own step, which closes no overlay. */
export function setOwnHash(hash: string): void {
  if (location.hash === hash) return;
  const target = new URL(hash, location.href).href;
  ownAddress = target;
  location.hash = hash;
}

/**
 * The program's own way back: to an address that lies right behind this one it returns, instead of adding it once more.
 * Otherwise the browser's back button would lead through every view that the author has already left.
 */
export function returnToHash(hash: string): void {
  if (location.hash === hash) return;
  const target = new URL(hash, location.href).href;
  if (stepBefore()?.url === target) {
    ownAddress = target;
    history.back();
  } else setOwnHash(hash);
}

/** Goes on into a book at the start. Wherever the address has led, the shelf lies behind that. */
export function startInside(hash: string): void {
  if (isFirstStep() && !stepBefore()) history.replaceState(history.state, "", "#/");
  setOwnHash(hash);
  // Loaded anew, this one is not the first.
  if (!isFirstStep()) history.replaceState({}, "");
}

/** The program's own step behind this one. Some browsers don't have this list; they get the longer way. */
function stepBefore(): NavigationHistoryEntry | undefined {
  const navigation: Navigation | undefined = window.navigation;
  const previous = navigation?.entries()[(navigation.currentEntry?.index ?? 0) - 1];
  return previous?.sameDocument ? previous : undefined;
}

/** The step with which the author came in: the one behind it leaves the program, and no guard can hold him back. */
const isFirstStep = () => history.state?.isFirst === true;

/** Returns what removes the guard. */
export function installBackGuard(): () => void {
  let address = location.href;
  if (history.state === null) history.replaceState({ isFirst: true }, "");
  // So while something is open on the first step, a second one to the same address lies before it.
  const observer = new MutationObserver(() => {
    if (!isFirstStep() || !topOverlayPage()) return;
    address = location.href;
    history.pushState({}, "", address);
  });
  observer.observe(document.body, { childList: true, subtree: true });
  const onHashChange = () => {
    address = location.href;
  };
  const onPopState = () => {
    const own = ownAddress === location.href;
    const sameAddress = location.href === address;
    ownAddress = undefined;
    if (!own && closeTopOverlay()) {
      if (!sameAddress) history.pushState(history.state, "", address);
      return;
    }
    address = location.href;
    // With nothing left to close, the author meant to leave.
    if (!own && sameAddress && isFirstStep()) history.back();
  };
  window.addEventListener("popstate", onPopState);
  window.addEventListener("hashchange", onHashChange);
  return () => {
    observer.disconnect();
    window.removeEventListener("popstate", onPopState);
    window.removeEventListener("hashchange", onHashChange);
  };
}
