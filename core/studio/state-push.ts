/**
 * Sends the state to the page. Reading a long book takes a second, in which the author may open another one: a state goes
 * only to a page of its own book, and never after one that was begun later. What the page has already isn't sent again.
 */
import type { StudioState } from "./state-protocol.ts";

export interface StatePushHost {
  /** The book that the page is about, and that is open. Undefined while no book is. */
  book(): { root: string | undefined } | undefined;
  build(): Promise<StudioState>;
  postJson(json: string): void;
}

export class StatePush {
  readonly #host: StatePushHost;
  /** What the page has: the JSON text of each member. */
  readonly #sent = new Map<string, string>();
  #running: Promise<void> | undefined;
  /** One more push that was asked for while one was running: it will see the latest changes. */
  #next: Promise<void> | undefined;
  #begun = 0;
  #posted = 0;

  constructor(host: StatePushHost) {
    this.#host = host;
  }

  /** For a page that has just been built: begins at once and sends everything. Fails when the state can't be computed. */
  sendAll(): Promise<void> {
    this.#sent.clear();
    return this.#start(true);
  }

  /** Resolves when the page has a state that was begun after this call. A failure leaves the page as it is. */
  sendChanges(): Promise<void> {
    if (!this.#running) return this.#start(false).catch(logFailure);
    this.#next ??= this.#running
      .catch(() => {})
      .then(() => {
        this.#next = undefined;
        return this.sendChanges();
      });
    return this.#next;
  }

  #start(all: boolean): Promise<void> {
    const run = this.#push(all).finally(() => {
      if (this.#running === run) this.#running = undefined;
    });
    this.#running = run;
    return run;
  }

  async #push(all: boolean): Promise<void> {
    const turn = ++this.#begun;
    const book = this.#host.book();
    if (!book) return;
    const state = await this.#host.build();
    const now = this.#host.book();
    if (!now || now.root !== book.root || turn < this.#posted) return;
    this.#posted = turn;
    const members: string[] = [];
    for (const [name, value] of Object.entries(state)) {
      const json = JSON.stringify(value) as string | undefined;
      if (json === undefined || (!all && this.#sent.get(name) === json)) continue;
      this.#sent.set(name, json);
      members.push(`${JSON.stringify(name)}:${json}`);
    }
    if (members.length > 0) this.#host.postJson(`{"type":"state","data":{${members.join(",")}}}`);
  }
}

function logFailure(error: unknown): void {
  console.warn("[studio] state not built", error);
}
