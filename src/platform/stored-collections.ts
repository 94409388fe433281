/** Small stored values that hold many entries. One that is damaged, or of another kind, reads as empty. */
import { isRecord } from "../../core/text/json-record.ts";
import type { KeyValueStore } from "./platform-adapter.ts";

export function readStoredMap(kv: KeyValueStore, key: string): Map<string, unknown> {
  const stored = kv.get(key);
  return new Map(isRecord(stored) ? Object.entries(stored) : []);
}

export function readStoredList(kv: KeyValueStore, key: string): unknown[] {
  const stored = kv.get(key);
  return Array.isArray(stored) ? stored : [];
}

/** Each item once; an empty list is not kept. */
export async function writeStoredList(kv: KeyValueStore, key: string, items: readonly string[]): Promise<void> {
  if (items.length === 0) await kv.delete(key);
  else await kv.set(key, [...new Set(items)]);
}
