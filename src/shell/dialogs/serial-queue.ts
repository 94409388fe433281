/** Runs tasks one after another and turns away what comes when too many wait already. */
export class SerialQueue {
  readonly #maxPending: number;
  readonly #onOverflow: (() => void) | undefined;
  #tail: Promise<unknown> = Promise.resolve();
  #pending = 0;

  /** The running task counts among the pending ones. */
  constructor(maxPending: number, onOverflow?: () => void) {
    this.#maxPending = maxPending;
    this.#onOverflow = onOverflow;
  }

  /** The task's own outcome, or nothing when it was turned away. */
  async run<Result>(task: () => Promise<Result>): Promise<Result | undefined> {
    if (this.#pending >= this.#maxPending) {
      this.#onOverflow?.();
      return undefined;
    }
    this.#pending++;
    const turn = this.#tail.then(task);
    this.#tail = turn.then(
      () => {},
      () => {},
    );
    try {
      return await turn;
    } finally {
      this.#pending--;
    }
  }
}
