/** Times a piece of work in the page. */
import type { Measure, Work } from "./row.ts";

/** Quick work runs until this much time has gone, or until it has run often enough. */
const ENOUGH_MS = 500;
const MIN_RUNS = 5;
const ENOUGH_RUNS = 200;
/** Slow work begins no further run after this, however few there were. */
const MAX_MS = 3000;

export async function measure(work: Work): Promise<Measure> {
  const [ms = 0] = await usualTimes(async () => {
    await work.reset?.();
    const whole = await timed(work.run);
    return work.counted?.() ?? whole;
  });
  const findings = (await work.findings?.()) ?? [];
  const rivals: Measure["rivals"] = [];
  for (const rival of work.rivals ?? []) {
    const [ours = 0, theirs = 0] = await usualTimes(
      () => timed(rival.ours),
      () => timed(rival.theirs),
    );
    rivals.push({ name: rival.name, what: rival.what, ours, theirs });
  }
  return { ms, findings, rivals };
}

/** The tasks run in turns, so that whatever else the machine does hits them alike. */
async function usualTimes(...tasks: (() => Promise<number>)[]): Promise<number[]> {
  const times = tasks.map((): number[] => []);
  const start = performance.now();
  for (let runs = 1; ; runs++) {
    for (const [at, task] of tasks.entries()) times[at]?.push(await task());
    const spent = performance.now() - start;
    if (spent > MAX_MS || runs >= ENOUGH_RUNS || (spent > ENOUGH_MS && runs >= MIN_RUNS))
      return times.map(firstQuartile);
  }
}

async function timed(run: () => unknown): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

/** Other programs of the machine only ever make a run slower, so the quicker ones say more. */
function firstQuartile(times: readonly number[]): number {
  return times.toSorted((a, b) => a - b)[Math.floor(times.length / 4)] ?? 0;
}

/** A longer slice is a dropped frame or two. */
export const SLICE_MS = 32;

/** The longest time that nothing else got its turn. */
export async function longestSlice(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  const look = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  };
  const clock = setInterval(look);
  await work();
  look();
  clearInterval(clock);
  return longest;
}
