/**
 * API keys in the browser's database, encrypted with a key that the browser never hands out: a copy of the records
 * alone reveals nothing.
 */
import type { SecretStore } from "../platform-adapter.ts";
import { idbRequest, SECRETS_STORE, withStore } from "./web-database.ts";

/** Secrets are named "novel.…"; this record holds the key that encrypts them. */
const SECRET_STORE_KEY_NAME = "quillery.encryption-key";
const ALGORITHM = "AES-GCM";

interface SealedSecret {
  /** Fresh for every write. */
  iv: Uint8Array<ArrayBuffer>;
  data: Uint8Array<ArrayBuffer>;
}

export class WebSecretStore implements SecretStore {
  async get(name: string): Promise<string | undefined> {
    const record: unknown = await withStore(SECRETS_STORE, "readonly", (store) => idbRequest(store.get(name)));
    if (record === undefined) return undefined;
    if (typeof record === "string") {
      // Earlier versions kept secrets readable. The author gets his key even when it can't be sealed now.
      await this.set(name, record).catch((error) => console.warn(`[secrets] ${name} 暂时无法加密保存`, error));
      return record;
    }
    // A key that can't be loaded says nothing about the record; only a failed decryption does.
    const key = await loadOrCreateKey();
    try {
      const { iv, data } = record as SealedSecret;
      return new TextDecoder().decode(await crypto.subtle.decrypt({ name: ALGORITHM, iv }, key, data));
    } catch {
      console.warn(`[secrets] ${name} 无法解密，按未存储处理`);
      await deleteUnlessReplaced(name, record);
      return undefined;
    }
  }

  async set(name: string, value: string): Promise<void> {
    if (!globalThis.crypto?.subtle) throw new Error("密钥写入失败");
    const key = await loadOrCreateKey();
    const iv = crypto.getRandomValues(new Uint8Array(12));
    const data = new Uint8Array(
      await crypto.subtle.encrypt({ name: ALGORITHM, iv }, key, new TextEncoder().encode(value)),
    );
    const record: SealedSecret = { iv, data };
    await withStore(SECRETS_STORE, "readwrite", (store) => void store.put(record, name), "密钥写入失败");
  }

  async delete(name: string): Promise<void> {
    await withStore(SECRETS_STORE, "readwrite", (store) => void store.delete(name), "密钥删除失败");
  }
}

/**
 * Read anew each time: the author may clear the browser's data under the open page, and what was sealed with a remembered
 * key would be lost at the next start.
 */
async function loadOrCreateKey(): Promise<CryptoKey> {
  const readKey = (store: IDBObjectStore): Promise<CryptoKey | undefined> =>
    idbRequest(store.get(SECRET_STORE_KEY_NAME));
  const stored = await withStore(SECRETS_STORE, "readonly", readKey);
  if (stored) return stored;
  const created = await crypto.subtle.generateKey({ name: ALGORITHM, length: 256 }, false, ["encrypt", "decrypt"]);
  // Another tab may have been faster. Its key stays, or what it has sealed would be lost.
  return withStore(SECRETS_STORE, "readwrite", async (store) => {
    const other = await readKey(store);
    if (!other) store.put(created, SECRET_STORE_KEY_NAME);
    return other ?? created;
  });
}

/** Another tab may have stored a new secret in the meantime; every write has its own `iv`. */
async function deleteUnlessReplaced(name: string, damaged: unknown): Promise<void> {
  const ivOf = (record: unknown) => String((record as Partial<SealedSecret> | null | undefined)?.iv);
  await withStore(SECRETS_STORE, "readwrite", async (store) => {
    if (ivOf(await idbRequest(store.get(name))) === ivOf(damaged)) store.delete(name);
  });
}
