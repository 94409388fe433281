/**
 * What a piece of work takes of the processor, in milliseconds. A test that holds work to a limit asks this and not the
 * clock, which tells how busy the machine is.
 */
export async function cpuTime(work: () => unknown): Promise<number> {
  const start = process.cpuUsage();
  await work();
  const { user, system } = process.cpuUsage(start);
  return (user + system) / 1000;
}

/** The same of the cheapest of several runs: during any one the engine may be compiling, or clearing away older things. */
export async function leastCpuTime(work: (run: number) => unknown): Promise<number> {
  const times: number[] = [];
  for (let run = 1; run <= 5; run++) times.push(await cpuTime(() => work(run)));
  return Math.min(...times);
}
