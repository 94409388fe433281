/**
 * Work on one file runs in the order it was asked for; work on different files runs side by side. That holds for all
 * windows in which the author has the program open.
 */

const tails = new Map<string, Promise<unknown>>();

/** Starts the task once the previous one of the same key has settled, however that ended. It must not wait for the author. */
export function enqueueByKey<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
  return enqueueInWindow(key, () => beforeOtherWindows(key, task));
}

/** The same among the tasks of this window alone. One may ask the author something: no other window stands still for it. */
export function enqueueInWindow<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
  const previous = tails.get(key) ?? Promise.resolve();
  const result = previous.then(task, task);
  const tail: Promise<unknown> = result
    .catch(() => {})
    .then(() => {
      if (tails.get(key) === tail) tails.delete(key);
    });
  tails.set(key, tail);
  return result;
}

/** Where windows can't lock each other out, there is only one. A window that has died holds nothing. */
function beforeOtherWindows<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
  const locks: LockManager | undefined = globalThis.window?.navigator.locks;
  return locks ? (locks.request(`file: ${key}`, task) as Promise<Result>) : task();
}
