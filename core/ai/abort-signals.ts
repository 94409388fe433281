/** A task can be cancelled from several places: its progress card, its caller, a whole batch. */

/** A signal that aborts with the first of the given ones. Dispose of it when the work is done: callers' signals live on. */
export function mergeSignals(...signals: readonly (AbortSignal | undefined)[]): {
  signal: AbortSignal;
  dispose(): void;
} {
  const controller = new AbortController();
  const abort = () => controller.abort();
  for (const signal of signals) {
    if (signal?.aborted) abort();
    signal?.addEventListener("abort", abort, { once: true });
  }
  return {
    signal: controller.signal,
    dispose() {
      for (const signal of signals) signal?.removeEventListener("abort", abort);
    },
  };
}
