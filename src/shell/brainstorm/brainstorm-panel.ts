/** The host's side of the brainstorm panel: holds the ideas of the current batch and hands on what the author does. */
import type {
  BrainstormHandlers,
  BrainstormItem,
  BrainstormMessage,
  BrainstormOptions,
  BrainstormPanel,
  BrainstormPanelOpener,
  BrainstormRequest,
  BrainstormStatus,
  ItemMark,
} from "../../../core/planning/brainstorm/brainstorm-protocol.ts";
import { DeltaBuffer } from "../../panels/delta-buffer.ts";
import type { PanelChannel, PanelOpener } from "../../panels/panel-bus.ts";

class BrainstormPanelController implements BrainstormPanel {
  readonly #bus: PanelOpener;
  readonly #options: BrainstormOptions;
  readonly #handlers: BrainstormHandlers;
  readonly #onClosed: () => void;
  readonly #channel: PanelChannel;
  readonly #deltas: DeltaBuffer;
  #status: BrainstormStatus = "idle";
  #streamText = "";
  #items: readonly BrainstormItem[] = [];
  #truncated = false;
  #message: string | undefined;
  #closed = false;

  constructor(bus: PanelOpener, options: BrainstormOptions, handlers: BrainstormHandlers, onClosed: () => void) {
    this.#bus = bus;
    this.#options = options;
    this.#handlers = handlers;
    this.#onClosed = onClosed;
    this.#channel = bus.openPanel("brainstorm", (message) => this.handle(message));
    this.#deltas = new DeltaBuffer((_, text) => this.#post({ type: "delta", text }), bus.deltaScheduler);
  }

  setStreaming(): void {
    this.#streamText = "";
    this.#items = [];
    this.#truncated = false;
    this.#change("streaming");
  }

  appendDelta(text: string): void {
    if (this.#status !== "streaming") return;
    this.#streamText += text;
    this.#deltas.add("stream", text);
  }

  setItems(items: readonly BrainstormItem[], truncated: boolean): void {
    this.#items = items;
    this.#truncated = truncated;
    this.#change("done");
    this.#postItems();
  }

  fail(message: string): void {
    this.#change("error", message);
  }

  markExported(index: number, kind: ItemMark): void {
    if (this.itemAt(index)) this.#post({ type: "mark", index, kind });
  }

  releaseButtons(): void {
    this.#postStatus();
  }

  itemAt(index: unknown): BrainstormItem | undefined {
    return typeof index === "number" ? this.#items[index] : undefined;
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#deltas.cancel();
    this.#handlers.onClose?.();
    this.#channel.close();
    this.#onClosed();
  }

  dispose(): void {
    this.close();
  }

  /** One message of the page; whatever doesn't fit the moment is ignored. */
  handle(message: unknown): unknown {
    const { type, index } = (message ?? {}) as { type?: BrainstormRequest["type"]; index?: unknown };
    const place = this.itemAt(index) ? (index as number) : undefined;
    const { allowVolumeAdopt, allowInject = true } = this.#options;
    switch (type) {
      case "ready":
        return this.#pushSnapshot();
      case "adoptVolume":
        return place !== undefined && allowVolumeAdopt ? this.#handlers.onAdoptVolume(place) : undefined;
      case "inject":
        return place !== undefined && allowInject ? this.#handlers.onInject(place) : undefined;
      case "copy":
        return place !== undefined ? this.#handlers.onCopy(place) : undefined;
      case "reroll":
        return this.#status === "streaming" ? undefined : this.#handlers.onReroll();
      case "close":
        return this.close();
      default:
        return undefined;
    }
  }

  #change(status: BrainstormStatus, message?: string): void {
    // Streamed text must not arrive after the status that ends its stream.
    this.#deltas.flush();
    this.#status = status;
    this.#message = message;
    this.#postStatus();
  }

  #postStatus(): void {
    const isDone = this.#status === "done";
    this.#post({
      type: "status",
      status: this.#status,
      ...(isDone && { truncated: this.#truncated }),
      ...(this.#message !== undefined && { message: this.#message }),
    });
  }

  #postItems(): void {
    this.#post({ type: "items", items: [...this.#items] });
  }

  /** Everything so far, for a page that has just started. */
  #pushSnapshot(): void {
    if (!this.#bus.visible("brainstorm")) return;
    this.#deltas.flush();
    const { allowInject = true, ...options } = this.#options;
    this.#post({ type: "init", ...options, allowInject });
    this.#post({
      type: "status",
      status: this.#status,
      truncated: this.#truncated,
      ...(this.#message !== undefined && { message: this.#message }),
      ...(this.#status === "streaming" && { snapshot: this.#streamText }),
    });
    if (this.#status === "done" || this.#items.length > 0) this.#postItems();
  }

  #post(message: BrainstormMessage): void {
    if (!this.#closed) this.#channel.post(message);
  }
}

export function createBrainstormPanelFactory(bus: PanelOpener): BrainstormPanelOpener {
  let current: BrainstormPanelController | undefined;
  return (options, handlers) => {
    current?.close();
    const panel: BrainstormPanelController = new BrainstormPanelController(bus, options, handlers, () => {
      if (current === panel) current = undefined;
    });
    current = panel;
    return panel;
  };
}
