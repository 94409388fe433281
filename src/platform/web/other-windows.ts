/** The program may be open in several windows. Each tells the others which files it has changed. */

const CHANNEL = "quillery.files";

let channel: BroadcastChannel | undefined;

/** One for this window: a channel doesn't hear itself. */
function openChannel(): BroadcastChannel | undefined {
  if (globalThis.window && "BroadcastChannel" in globalThis) channel ??= new BroadcastChannel(CHANNEL);
  return channel;
}

/** A path with "/" at its end stands for everything below it. */
export function tellOtherWindows(paths: readonly string[]): void {
  openChannel()?.postMessage(paths);
}

/** False only where windows can't tell each other anything. */
export function hearsOtherWindows(): boolean {
  return !globalThis.window || openChannel() !== undefined;
}

export function onChangeInOtherWindows(listener: (paths: readonly string[]) => void): void {
  openChannel()?.addEventListener("message", ({ data }: MessageEvent<readonly string[]>) => listener(data));
}
