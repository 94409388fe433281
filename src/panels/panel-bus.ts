/**
 * The switchboard between the host's controllers and the panels' pages. Both sides exchange plain data only: a message
 * is copied when it is posted, so that neither side holds the other's objects or sees them change later.
 */
import type { PageChannel } from "../../core/media/shared/page-channel.ts";
import type { Notices } from "../platform/platform-adapter.ts";
import type { PanelId } from "./panel-ids.ts";
import { type Schedule, timerScheduler } from "./schedulers.ts";

/** Receives what the panel's page posts: anything, to be checked field by field. */
export type PanelMessageHandler = (message: unknown) => unknown;

export type PanelNotices = Pick<Notices, "info" | "warn" | "error">;

export interface PanelChannel {
  readonly id: PanelId;
  /** The page's end. */
  readonly api: PageChannel;
  post(message: object): void;
  /** Closes the panel, unless another channel holds it by now. */
  close(): void;
}

export interface PanelBusHooks {
  /** Hands a message, which is the receiver's to keep, to the panel's page. */
  deliver(id: PanelId, message: unknown): void;
  onOpenView?(id: PanelId, channel: PanelChannel): void;
  destroyView?(id: PanelId): void;
  isVisible?(id: PanelId): boolean;
  persistState?(id: PanelId, value: unknown): void;
  restoreState?(id: PanelId): unknown;
  notify?: PanelNotices;
  deltaSchedule?: Schedule;
}

/** What a controller needs of the bus. */
export type PanelOpener = Pick<PanelBus, "openPanel" | "post" | "notify" | "visible" | "deltaScheduler">;

export class PanelBus {
  readonly notify: PanelNotices | undefined;
  /** Paces the streamed text that goes to panels. */
  readonly deltaScheduler: Schedule;
  readonly #hooks: PanelBusHooks;
  readonly #panels = new Map<PanelId, { channel: PanelChannel; onMessage: PanelMessageHandler }>();
  readonly #states = new Map<PanelId, unknown>();

  constructor(hooks: PanelBusHooks) {
    this.#hooks = hooks;
    this.notify = hooks.notify;
    this.deltaScheduler = hooks.deltaSchedule ?? timerScheduler();
  }

  isOpen(id: PanelId): boolean {
    return this.#panels.has(id);
  }

  /** Whether the panel has a page to draw on; controllers skip large snapshots otherwise. */
  visible(id: PanelId): boolean {
    return this.#hooks.isVisible?.(id) ?? true;
  }

  /** Opens a channel, or takes over the one that is open under this id. Nothing waits for the page to load. */
  openPanel(id: PanelId, onMessage: PanelMessageHandler): PanelChannel {
    const channel: PanelChannel = {
      id,
      api: {
        postMessage: (message) => this.#receive(id, message),
        getState: () => this.#hooks.restoreState?.(id) ?? this.#states.get(id),
        setState: (value) => this.#saveState(id, value),
      },
      post: (message) => this.post(id, message),
      close: () => {
        if (this.#panels.get(id)?.channel === channel) this.closePanel(id);
      },
    };
    this.#panels.set(id, { channel, onMessage });
    this.#hooks.onOpenView?.(id, channel);
    return channel;
  }

  closePanel(id: PanelId): void {
    if (this.#panels.delete(id)) this.#hooks.destroyView?.(id);
  }

  post(id: PanelId, message: object): void {
    try {
      this.#hooks.deliver(id, copyOf(message));
    } catch (error) {
      console.error(`[panels] message to ${id} lost`, error);
    }
  }

  /** A controller's failure stays on this side: no exception crosses into a page. */
  #receive(id: PanelId, message: unknown): void {
    const report = (error: unknown) => console.error(`[panels] message from ${id} failed`, error);
    try {
      const handled = this.#panels.get(id)?.onMessage(copyOf(message));
      Promise.resolve(handled).catch(report);
    } catch (error) {
      report(error);
    }
  }

  #saveState(id: PanelId, value: unknown): void {
    if (this.#hooks.persistState) this.#hooks.persistState(id, value);
    else this.#states.set(id, copyOf(value));
  }
}

/**
 * What comes of a value by way of JSON. That way itself would take a tenth of a second for the text of a long book; here
 * texts are shared, because nobody can change them.
 */
function copyOf(value: unknown): unknown {
  switch (typeof value) {
    case "string":
    case "boolean":
      return value;
    case "number":
      return Number.isFinite(value) ? value : null;
    case "object":
      break;
    default:
      return undefined;
  }
  if (value === null) return null;
  if (Array.isArray(value)) return value.map((item) => copyOf(item) ?? null);
  if (!isPlain(value)) return JSON.parse(JSON.stringify(value));
  const copy: Record<string, unknown> = {};
  for (const [name, member] of Object.entries(value)) {
    const copied = copyOf(member);
    // Assigned, this one name would give the copy a prototype of the sender's.
    if (copied !== undefined && name !== "__proto__") copy[name] = copied;
  }
  return copy;
}

/** The page's objects have a prototype of their own window. */
function isPlain(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}
