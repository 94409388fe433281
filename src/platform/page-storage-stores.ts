/** Settings and small values, kept in the page's own text storage. Both builds use them. */
import { normalizeSettings, type Settings } from "../../core/ai/settings/settings-model.ts";
import { parseJsonRecord } from "../../core/text/json-record.ts";
import type { Disposable } from "./change-notification.ts";
import type { ConfigStore, KeyValueStore, PageStorage } from "./platform-adapter.ts";
import { mapQuotaError } from "./quota-error.ts";

export const CONFIG_STORAGE_KEY = "novel.config.v1";
export const KV_STORAGE_PREFIX = "novel.kv:";

function parseOrNothing(text: string | null): unknown {
  try {
    return text === null ? undefined : JSON.parse(text);
  } catch {
    return undefined;
  }
}

type Overrides = Record<string, unknown>;

export class LocalConfigStore implements ConfigStore {
  readonly #storage: PageStorage;

  constructor(storage: PageStorage) {
    this.#storage = storage;
  }

  get(): Settings {
    return normalizeSettings(this.#readOverrides());
  }

  async update(patch: Partial<Settings>): Promise<void> {
    this.#writeOverrides({ ...this.#readOverrides(), ...patch });
  }

  async reset(key: keyof Settings): Promise<void> {
    const { [key]: _removed, ...rest } = this.#readOverrides();
    this.#writeOverrides(rest);
  }

  isModified(key: keyof Settings): boolean {
    return Object.hasOwn(this.#readOverrides(), key);
  }

  /** Only what the author chose; damaged text counts as nothing chosen. */
  #readOverrides(): Overrides {
    return parseJsonRecord(this.#storage.getItem(CONFIG_STORAGE_KEY) ?? "") ?? {};
  }

  #writeOverrides(overrides: Overrides): void {
    try {
      this.#storage.setItem(CONFIG_STORAGE_KEY, JSON.stringify(overrides));
    } catch (error) {
      throw mapQuotaError(error);
    }
  }
}

export class LocalKeyValueStore implements KeyValueStore {
  readonly #storage: PageStorage;
  readonly #onFull: () => void;

  /** `onFull` hears of each value that found no room. */
  constructor(storage: PageStorage, onFull: () => void = () => {}) {
    this.#storage = storage;
    this.#onFull = onFull;
  }

  get<Value = unknown>(key: string): Value | undefined {
    return parseOrNothing(this.#storage.getItem(KV_STORAGE_PREFIX + key)) as Value | undefined;
  }

  async set(key: string, value: unknown): Promise<void> {
    // What JSON can't say is no value.
    const text = JSON.stringify(value) as string | undefined;
    if (text === undefined) return this.delete(key);
    try {
      this.#storage.setItem(KV_STORAGE_PREFIX + key, text);
    } catch {
      this.#onFull();
    }
  }

  async delete(key: string): Promise<void> {
    this.#storage.removeItem(KV_STORAGE_PREFIX + key);
  }
}

/** Another window has kept or deleted a small value: the browser tells of it, by its key. */
export function onValueElsewhere(listener: (key: string) => void): Disposable {
  const page = globalThis.window;
  const hear = ({ key }: StorageEvent) => {
    if (key?.startsWith(KV_STORAGE_PREFIX)) listener(key.slice(KV_STORAGE_PREFIX.length));
  };
  page?.addEventListener("storage", hear);
  return { dispose: () => page?.removeEventListener("storage", hear) };
}

/** For both adapters: one warning in a run is enough. */
export function warnOnce(warn: () => void): () => void {
  let warned = false;
  return () => {
    if (warned) return;
    warned = true;
    warn();
  };
}
