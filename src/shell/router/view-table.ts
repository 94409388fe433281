/**
 * The views of the window. A view without a loader does not exist: its address counts as the bookshelf, and nothing
 * offers a way to it.
 */

export type ViewName =
  "home" | "studio" | "settings" | "export" | "proofread" | "search" | "history" | "assistant" | "topic";

/** Slots of the page layout, in document order. */
export type SlotName = `${ViewName}Slot`;
