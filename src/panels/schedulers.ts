/** When deferred work runs. A schedule takes a callback and returns what cancels it. */
export type Schedule = (callback: () => void) => () => void;

export function timerScheduler(delayMs = 50): Schedule {
  return (callback) => {
    const timer = setTimeout(callback, delayMs);
    return () => clearTimeout(timer);
  };
}

/** With the next painted frame; where there are none, after 16 ms. */
export const frameScheduler: Schedule = (callback) => {
  if (typeof requestAnimationFrame !== "function") return timerScheduler(16)(callback);
  const frame = requestAnimationFrame(callback);
  return () => cancelAnimationFrame(frame);
};
