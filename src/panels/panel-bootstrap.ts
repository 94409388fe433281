/**
 * Runs in every panel's page before the panel's own script: connects the page to its channel, and lets only the host
 * speak to it.
 */
import type { PageChannel } from "../../core/media/shared/page-channel.ts";

type AttachSwipe = (panel: HTMLElement, gesture: { handle: HTMLElement; onDismiss: () => void }) => void;

declare global {
  interface Window {
    /** On the host's page: the page end of each panel's channel, by the token of its frame. */
    __novelPanels?: Map<string, { api: PageChannel }>;
    /** On the host's page: the swipe that dismisses a bottom sheet. */
    __novelSwipeSheet?: AttachSwipe;
    __panelToken?: string;
    /** Hands one message of the host to the page. */
    __deliver?(message: unknown): void;
    /** Lends the host's swipe to a sheet of the page; without a host the sheet's own close button remains. */
    __novelAttachSwipe?(panel: HTMLElement, handle: HTMLElement, onDismiss: () => void): void;
  }
}

// Host messages arrive through `__deliver` and name no origin. Whoever else holds the window may post to it, but a page
// of another origin must not pass for the host. The sender's window tells nothing: it is null once that window is gone.
window.addEventListener("message", (event) => {
  if (event.origin && event.origin !== self.origin) event.stopImmediatePropagation();
});

/** Something of the host's page, or nothing when that page is out of reach. */
function fromHost<T>(read: (host: Window) => T): T | undefined {
  try {
    return read(window.parent);
  } catch {
    return undefined;
  }
}

const holder = fromHost((host) => host.__novelPanels?.get(window.__panelToken ?? ""));

if (holder) {
  window.acquireVsCodeApi = () => holder.api;
  window.__deliver = (message) => {
    window.dispatchEvent(new MessageEvent("message", { data: message }));
  };
  window.__novelAttachSwipe = (panel, handle, onDismiss) => {
    if (!panel || !handle || typeof onDismiss !== "function") return;
    fromHost((host) => host.__novelSwipeSheet?.(panel, { handle, onDismiss }));
  };
} else {
  const notice = document.createElement("p");
  notice.textContent = "面板装配失败，请刷新页面重试。";
  notice.style.cssText = "padding: 24px; color: #e0735c";
  document.body.replaceChildren(notice);
}
