/*
 * Builds a zip as a list of byte parts, with the writer's closing parts last, and can join such a
 * list into one array.
 */
import { type Bytes, createZipWriter, type ZipEntry } from "../../platform/zip/zip-writer.ts";

/** One zip of these entries, in this order. */
export function zipEntries(entries: Iterable<ZipEntry>): Bytes[] {
  const writer = createZipWriter();
  const parts: Bytes[] = [];
  for (const entry of entries) parts.push(...writer.add(entry));
  parts.push(...writer.finish());
  return parts;
}

export function concatBytes(parts: readonly Bytes[]): Bytes {
  // The full length is summed first because a typed array can't grow.
  const whole = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}
