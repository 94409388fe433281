/** Tells views and caches that something in a book changed, so that nobody has to poll. */

export interface Disposable {
  dispose(): void;
}

export class EventEmitter<Value = void> {
  readonly #listeners = new Set<(value: Value) => void>();

  event(listener: (value: Value) => void): Disposable {
    this.#listeners.add(listener);
    return { dispose: () => void this.#listeners.delete(listener) };
  }

  /** Listeners that come or go during the call count from the next one on. */
  fire(value: Value): void {
    for (const listener of [...this.#listeners]) listener(value);
  }
}

const projectChanges = new EventEmitter();

/** Every writer of project data calls this after its writes. */
export function notifyProjectChanged(): void {
  projectChanges.fire();
}

export function onProjectChanged(listener: () => void): Disposable {
  return projectChanges.event(listener);
}

/** Turns a burst of calls into one, `milliseconds` after the last. */
export function debounce(callback: () => void, milliseconds: number): () => void {
  let pending: ReturnType<typeof setTimeout> | undefined;
  return () => {
    clearTimeout(pending);
    pending = setTimeout(callback, milliseconds);
  };
}
