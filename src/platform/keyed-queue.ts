/** Work on one file runs in the order it was asked for; work on different files runs side by side. */

const tails = new Map<string, Promise<unknown>>();

/** Starts the task once the previous one of the same key has settled, however that ended. */
export function enqueueByKey<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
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
