/**
 * In a browser, the back button closes the topmost overlay and leaves the view as it is. The browser reports the
 * program's own changes of address in the same way as the author's steps; the program announces its own here first.
 */
import { closeTopOverlay } from "./close-overlay.ts";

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
  const target = new URL(hash, location.href).href;
  // Some browsers don't have this list; they get the longer way.
  const navigation: Navigation | undefined = window.navigation;
  const previous = navigation?.entries()[(navigation.currentEntry?.index ?? 0) - 1];
  if (previous?.sameDocument && previous.url === target) {
    ownAddress = target;
    history.back();
  } else setOwnHash(hash);
}

/** Returns what removes the guard. */
export function installBackGuard(): () => void {
  let address = location.href;
  const onHashChange = () => {
    address = location.href;
  };
  const onPopState = () => {
    const own = ownAddress === location.href;
    ownAddress = undefined;
    if (own || !closeTopOverlay() || location.href === address) {
      address = location.href;
      return;
    }
    history.pushState(history.state, "", address);
  };
  window.addEventListener("popstate", onPopState);
  window.addEventListener("hashchange", onHashChange);
  return () => {
    window.removeEventListener("popstate", onPopState);
    window.removeEventListener("hashchange", onHashChange);
  };
}
