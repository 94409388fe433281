/** Where a zip is read from. */
import type { Bytes } from "./zip-writer.ts";

export interface ZipSource {
  size: number;
  read(start: number, end: number): Promise<Bytes>;
}

/** Part by part, a browser takes several times as long to hand out a file as it does in large pieces. */
const WINDOW_BYTES = 16 * 2 ** 20;

/** A file, which may be larger than the memory. Meant to be read from front to back. */
export function zipFile(file: Blob): ZipSource {
  let opened = { start: 0, bytes: new Uint8Array() };
  return {
    size: file.size,
    async read(start, end) {
      let window = opened;
      if (start < window.start || end > window.start + window.bytes.length) {
        const part = file.slice(start, Math.max(end, start + WINDOW_BYTES));
        window = { start, bytes: new Uint8Array(await part.arrayBuffer()) };
        opened = window;
      }
      return window.bytes.subarray(start - window.start, end - window.start);
    },
  };
}
