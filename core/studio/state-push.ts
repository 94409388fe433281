/**
 * Sends the state to the page. Reading a long book takes a second, in which the author may open another one: a state goes
 * only to a page of its own book, and never after one that was begun later. What the page has already isn't sent again.
 */
import type { StudioState } from "./state-protocol.ts";
import type { StudioMessage } from "./studio-protocol.ts";

interface StatePushHost {
  /** The book that the page is about, and that is open. Undefined while no book is. */
  book(): { root: string | undefined } | undefined;
  build(): Promise<StudioState>;
  post(message: StudioMessage): void;
}

export class StatePush {
  readonly #host: StatePushHost;
  /** What the page has. */
  #sent: Partial<StudioState> = {};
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
    this.#sent = {};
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
    // Most members are as they were. Comparing them costs a small part of what it costs to turn them into text.
    const before = all ? {} : this.#sent;
    const data = changesIn(state, before);
    // The documents are the longest part of many books, and a batch changes one or two of them with each chapter.
    if (data.docs && before.docs) data.docs = changesIn(state.docs, before.docs) as StudioState["docs"];
    this.#sent = state;
    if (Object.keys(data).length > 0) this.#host.post({ type: "state", data });
  }
}

function changesIn<Plain extends object>(now: Plain, before: Partial<Plain>): Partial<Plain> {
  const changed = Object.entries(now).filter(([name, value]) => !isSame(value, before[name as keyof Plain]));
  return Object.fromEntries(changed) as Partial<Plain>;
}

/** Of two plain values. */
function isSame(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== "object" || typeof b !== "object" || !a || !b) return false;
  if (Array.isArray(a)) {
    return Array.isArray(b) && a.length === b.length && a.every((item, at) => isSame(item, b[at]));
  }
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>];
  const names = Object.keys(left);
  return names.length === Object.keys(right).length && names.every((name) => isSame(left[name], right[name]));
}

function logFailure(error: unknown): void {
  console.warn("[studio] state not built", error);
}
