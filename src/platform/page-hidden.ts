/**
 * Calls back when the author turns to something else, and when he is back. A phone may end the program any time after he
 * has left, without another word: whatever is only in memory has to be written then.
 */
import type { Disposable } from "./change-notification.ts";

export const onPageHidden = (save: () => void): Disposable => onVisibility("hidden", save);
export const onPageShown = (refresh: () => void): Disposable => onVisibility("visible", refresh);

export const isPageHidden = (): boolean => globalThis.document?.visibilityState === "hidden";

function onVisibility(state: DocumentVisibilityState, call: () => void): Disposable {
  const page = globalThis.document as Document | undefined;
  const look = () => {
    if (page?.visibilityState === state) call();
  };
  page?.addEventListener("visibilitychange", look);
  return { dispose: () => page?.removeEventListener("visibilitychange", look) };
}
