/** A zip in memory, and what is in it. */
import { readZip, unpackEntries } from "../src/platform/zip/zip-reader.ts";
import type { ZipSource } from "../src/platform/zip/zip-source.ts";
import type { Bytes } from "../src/platform/zip/zip-writer.ts";

export function zipBytes(bytes: Bytes): ZipSource {
  return { size: bytes.length, read: async (start, end) => bytes.subarray(start, end) };
}

/** Every entry with its data, in the order of the directory. */
export async function unpackZip(bytes: Bytes): Promise<{ name: string; data: Bytes }[]> {
  const source = zipBytes(bytes);
  const entries = await readZip(source);
  const data = await unpackEntries(source, entries);
  return entries.map(({ name }, at) => ({ name, data: data[at] as Bytes }));
}
