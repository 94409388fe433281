/** How much of a book stands in memory while it is being moved. */
import type { Device } from "./book.ts";
import type { Finding } from "./row.ts";

/** Each look waits for a full garbage collection. */
const CALLS_PER_LOOK = 10;
const MOST_COPIES = 2;

declare global {
  interface Performance {
    /** Chromium only, on pages that share their process with no other site. */
    measureUserAgentSpecificMemory(): Promise<{ bytes: number }>;
  }
}

/** `size` is that of the book in bytes. */
export async function peakMemory(device: Device, size: number, run: () => Promise<unknown>): Promise<Finding> {
  const inUse = async () => (await performance.measureUserAgentSpecificMemory()).bytes;
  const before = await inUse();
  let peak = before;
  let calls = 0;
  device.watch(async () => {
    if (++calls % CALLS_PER_LOOK === 0) peak = Math.max(peak, await inUse());
  });
  await run();
  device.watch(undefined);
  const copies = (peak - before) / size;
  return { text: `${copies.toFixed(1)} × the book in memory`, holds: copies <= MOST_COPIES };
}
