/** Streamed text arrives in crumbs. The buffer joins them, so that each key is emitted at most once per tick. */
import type { Schedule } from "./schedulers.ts";

export class DeltaBuffer<K extends string | number = string> {
  readonly #emit: (key: K, text: string) => void;
  readonly #schedule: Schedule;
  #buffers = new Map<K, string>();
  /** Number of the pending tick, 0 for none. A callback under another number came too late and does nothing. */
  #tick = 0;
  #lastTick = 0;
  #cancelTick: (() => void) | undefined;

  constructor(emit: (key: K, text: string) => void, schedule: Schedule) {
    this.#emit = emit;
    this.#schedule = schedule;
  }

  add(key: K, text: string): void {
    if (!text) return;
    this.#buffers.set(key, (this.#buffers.get(key) ?? "") + text);
    if (this.#tick) return;
    const tick = ++this.#lastTick;
    this.#tick = tick;
    const cancel = this.#schedule(() => {
      if (this.#tick !== tick) return;
      this.#tick = 0;
      this.#cancelTick = undefined;
      this.#emitAll();
    });
    // A schedule that ran its callback at once leaves nothing to cancel.
    if (this.#tick === tick) this.#cancelTick = cancel;
  }

  /** Emits what is pending now: before any message that must arrive after the text. */
  flush(): void {
    this.#stopTick();
    this.#emitAll();
  }

  /** Drops what is pending. */
  cancel(): void {
    this.#stopTick();
    this.#buffers.clear();
  }

  #stopTick(): void {
    if (!this.#tick) return;
    this.#tick = 0;
    this.#cancelTick?.();
    this.#cancelTick = undefined;
  }

  #emitAll(): void {
    const texts = this.#buffers;
    this.#buffers = new Map();
    for (const [key, text] of texts) this.#emit(key, text);
  }
}
