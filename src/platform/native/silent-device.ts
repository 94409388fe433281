/**
 * A phone's storage may never answer a call. What was asked is then neither done nor refused, and everything that comes
 * later for the same file waits behind it: the author has to hear of it, or he goes on saving into nothing.
 */
import type { Device } from "./device.ts";

type Storage = Pick<Device, "files" | "directories" | "texts">;

type DeviceCall = (request: unknown) => Promise<unknown>;

const PATIENCE_MS = 20_000;
/** An app that was asleep finds its timers due when it wakes, and the answers a moment later. */
const WAKING_MS = 3000;

/** The same storage. `tell` is called for each call that stays without an answer. */
export function noticeSilence({ files, directories, texts }: Storage, tell: () => void): Storage {
  const timed = <Group extends object>(group: Group): Group =>
    new Proxy(group, {
      get: (target, name) => async (request: unknown) => {
        let timer = setTimeout(() => {
          timer = setTimeout(tell, WAKING_MS);
        }, PATIENCE_MS);
        try {
          return await (Reflect.get(target, name) as DeviceCall).call(target, request);
        } finally {
          clearTimeout(timer);
        }
      },
    });
  return { files: timed(files), directories: timed(directories), texts: timed(texts) };
}
