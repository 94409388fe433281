/** The panel in which ideas arrive: what a command asks of it, and what its page and the host say. */

export interface BrainstormItem {
  text: string;
  pros?: string;
  cons?: string;
  /** A warning shown under the item. */
  note?: string;
}

export interface BrainstormOptions {
  /** Title of the panel. */
  label: string;
  /** The ideas are for one volume, whose note can take them up. */
  allowVolumeAdopt: boolean;
  withProsCons: boolean;
  /** False where the items are no ideas for a chapter. */
  allowInject?: boolean;
}

/** What the author does with an item, by its place in the current list. */
export interface BrainstormHandlers {
  onAdoptVolume(index: number): unknown;
  onInject(index: number): unknown;
  onCopy(index: number): unknown;
  onReroll(): unknown;
  onClose?(): void;
}

export type ItemMark = "adopted" | "injected";

/** The panel as a command drives it. Once closed it does nothing more, whatever is asked of it. */
export interface BrainstormPanel {
  /** A new batch begins: the items of the last one are gone. */
  setStreaming(): void;
  appendDelta(text: string): void;
  setItems(items: readonly BrainstormItem[], truncated: boolean): void;
  /** The items that are there stay. */
  fail(message: string): void;
  markExported(index: number, kind: ItemMark): void;
  /** What the author pressed came to nothing: he can press it again. */
  releaseButtons(): void;
  itemAt(index: number): BrainstormItem | undefined;
  close(): void;
}

/** One panel is open at a time: a new one closes the one before. */
export type BrainstormPanelOpener = (options: BrainstormOptions, handlers: BrainstormHandlers) => BrainstormPanel;

export type BrainstormStatus = "idle" | "streaming" | "done" | "error";

/** From the host to the page. */
export type BrainstormMessage =
  | ({ type: "init" } & Required<BrainstormOptions>)
  | {
      type: "status";
      status: BrainstormStatus;
      truncated?: boolean;
      message?: string;
      /** The text so far, for a page that starts while a batch streams. */
      snapshot?: string;
    }
  | { type: "delta"; text: string }
  | { type: "items"; items: BrainstormItem[] }
  | { type: "mark"; index: number; kind: ItemMark };

/** From the page to the host. */
export type BrainstormRequest =
  | { type: "ready" }
  | { type: "adoptVolume"; index: number }
  | { type: "inject"; index: number }
  | { type: "copy"; index: number }
  | { type: "reroll" }
  | { type: "close" };
