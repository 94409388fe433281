/**
 * Calls back when the author turns to something else. A phone may end the program any time after that, without another
 * word: whatever is only in memory has to be written now.
 */
import type { Disposable } from "./change-notification.ts";

export function onPageHidden(save: () => void): Disposable {
  const page = globalThis.document as Document | undefined;
  const look = () => {
    if (page?.visibilityState === "hidden") save();
  };
  page?.addEventListener("visibilitychange", look);
  return { dispose: () => page?.removeEventListener("visibilitychange", look) };
}
