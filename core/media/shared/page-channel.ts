/** The panel page's end of its channel to the host. */
export interface PageChannel {
  /** The host may answer before this returns: change the page's own state and controls first, then post. */
  postMessage(message: unknown): void;
  /** What the page last saved, also across reloads, or undefined. */
  getState(): unknown;
  setState(value: unknown): void;
}

declare global {
  interface Window {
    /** Installed by the bootstrap that runs before every panel script. */
    acquireVsCodeApi?(): PageChannel;
  }
}

/** Without a channel the bootstrap has already told the author so; the page's own script must not run on. */
export function openPageChannel(): PageChannel {
  const channel = window.acquireVsCodeApi?.();
  if (!channel) throw new Error("This page has no channel to the host.");
  return channel;
}

/** Calls the listener with each message of the host: a plain object with a text `type`. */
export function onHostMessage<M extends { type: string }>(listener: (message: M) => void): void {
  window.addEventListener("message", (event) => {
    const message: unknown = event.data;
    if (typeof message === "object" && message !== null && typeof (message as M).type === "string") {
      listener(message as M);
    }
  });
}
