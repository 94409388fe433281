/** The panels, and how each of them is shown. */

export type PanelId = "studio" | "settings" | "diff" | "candidates" | "brainstorm" | "rankscan" | "paradigm";

/** Shown as the application's main view as soon as their channel opens. */
export const MAIN_VIEW_PANELS: ReadonlySet<PanelId> = new Set<PanelId>(["rankscan"]);

/** Laid over the application as soon as their channel opens. */
export const OVERLAY_PANELS: ReadonlySet<PanelId> = new Set<PanelId>(["diff", "candidates", "brainstorm", "paradigm"]);

/** Suspended and hidden, not removed, when the author leaves them. */
export const KEEP_ALIVE_PANELS: ReadonlySet<PanelId> = new Set<PanelId>(["studio"]);

/** Messages held for a page that is still loading; beyond this the oldest are dropped. */
export const PANEL_QUEUE_MAX = 200;

/** Ties a frame to its channel: 16 hexadecimal digits, fresh for every frame. */
export function newPanelToken(): string {
  return randomHex(8);
}

export function randomHex(bytes: number): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(bytes)), (byte) => byte.toString(16).padStart(2, "0")).join(
    "",
  );
}
