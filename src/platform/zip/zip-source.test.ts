/*
 * Compares ranges read through `zipFile` with the same ranges of the original bytes, on a file of
 * 17 MiB, just longer than one 16 MiB window.
 */
import { expect, test } from "vitest";
import { zipFile } from "./zip-source.ts";

test("a file gives the bytes that are asked for, in any order and at once", async () => {
  const bytes = Uint8Array.from({ length: 17 * 2 ** 20 }, (_, at) => at ^ (at >> 8));
  const source = zipFile(new Blob([bytes]));
  const read = async (start: number, end: number) =>
    expect(Buffer.from(await source.read(start, end)).equals(bytes.subarray(start, end)), `${start}–${end}`).toBe(true);
  const border = 16 * 2 ** 20;
  await read(0, 100);
  await read(100, border);
  await read(border - 5, border + 5);
  await read(bytes.length, bytes.length);
  // Overlapping reads replace the shared window while others wait, so each must cut from its own.
  await Promise.all([read(7, 9), read(border, bytes.length), read(0, bytes.length), read(5, 6)]);
  await read(3, 40);
});
