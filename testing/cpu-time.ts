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
