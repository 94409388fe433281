/** Carries notices to whoever shows them; without a listener they go to the console. */
import type { NoticeLevel } from "./interaction.ts";
import type { NoticeListener, Notices } from "./platform-adapter.ts";

export class NoticeEmitter implements Notices {
  readonly #listener: NoticeListener | undefined;

  constructor(listener?: NoticeListener) {
    this.#listener = listener;
  }

  emit(level: NoticeLevel, text: string): void {
    if (this.#listener) this.#listener(level, text);
    else console[level](`[墨灯] ${text}`);
  }

  info(text: string): void {
    this.emit("info", text);
  }

  warn(text: string): void {
    this.emit("warn", text);
  }

  error(text: string): void {
    this.emit("error", text);
  }
}
