/*
 * Runs the store against an IndexedDB kept in memory, which the first import installs as a global.
 * Secrets go in and out through `WebSecretStore`, while `readRecord` and `putRecord` reach the raw
 * records beneath it, so what lies in the database is checked apart from what the store answers.
 * The instances hold no state, so a new one can stand for a later start or another tab.
 */
import "fake-indexeddb/auto";
import { beforeEach, expect, test, vi } from "vitest";
import { idbRequest, openWebDatabase, SECRETS_STORE, withStore } from "./web-database.ts";
import { WebSecretStore } from "./web-secret-store.ts";

const NAME = "novel.apiKey.deepseek";

const readRecord = (name: string): Promise<unknown> =>
  withStore(SECRETS_STORE, "readonly", (store) => idbRequest(store.get(name)));
const putRecord = (name: string, record: unknown) =>
  withStore(SECRETS_STORE, "readwrite", (store) => void store.put(record, name));

beforeEach(async () => {
  // The last test ends with `crypto` still stubbed; without this, a test after such a one could
  // seal nothing.
  vi.unstubAllGlobals();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // This takes the encryption key too, since it lies in the same object store.
  await withStore(SECRETS_STORE, "readwrite", (store) => void store.clear());
});

test("a secret outlives the run, and no record holds it readable", async () => {
  await new WebSecretStore().set(NAME, "sk-密钥-123");
  const first = await readRecord(NAME);
  await new WebSecretStore().set(NAME, "sk-密钥-123");
  // The same text sealed twice differs, because each write draws a new `iv`.
  expect(await readRecord(NAME)).not.toEqual(first);
  const records = await withStore(SECRETS_STORE, "readonly", (store) => idbRequest<unknown[]>(store.getAll()));
  const bytes = records.map((record) => Object.values(record as object).map((part) => new TextDecoder().decode(part)));
  expect(JSON.stringify(bytes)).not.toContain("sk-");
  const later = new WebSecretStore();
  expect(await later.get(NAME)).toBe("sk-密钥-123");
  await later.delete(NAME);
  expect(await later.get(NAME)).toBeUndefined();
});

test("two tabs that start together can read each other's secrets", async () => {
  const [here, there] = [new WebSecretStore(), new WebSecretStore()];
  // Both may find no key and generate one. The second to reach the readwrite transaction must
  // adopt the first's, or one of these secrets could not be decrypted.
  await Promise.all([here.set("novel.a", "甲"), there.set("novel.b", "乙")]);
  expect(await here.get("novel.b")).toBe("乙");
  expect(await there.get("novel.a")).toBe("甲");
});

test("a key entered after the data was cleared under the open page is there at the next start", async () => {
  const open = new WebSecretStore();
  await open.set(NAME, "sk-1");
  await withStore(SECRETS_STORE, "readwrite", (store) => void store.clear());
  await open.set(NAME, "sk-2");
  // A fresh module remembers nothing, as after a reload; a key that lived only in memory would now
  // be gone.
  vi.resetModules();
  const next = await import("./web-secret-store.ts");
  expect(await new next.WebSecretStore().get(NAME)).toBe("sk-2");
});

test("a damaged secret counts as absent and goes", async () => {
  const store = new WebSecretStore();
  await store.set(NAME, "sk-1");
  const record = (await readRecord(NAME)) as { iv: Uint8Array; data: Uint8Array };
  // Flipping the lowest bit of each byte keeps the length but breaks the AES-GCM tag, so
  // decryption rejects. The `iv` stays, which lets `deleteUnlessReplaced` recognise the record.
  await putRecord(NAME, { ...record, data: record.data.map((byte) => byte ^ 1) });
  expect(await store.get(NAME)).toBeUndefined();
  expect(await readRecord(NAME)).toBeUndefined();
});

test("a hiccup of the database doesn't cost the author his key", async () => {
  await new WebSecretStore().set(NAME, "sk-1");
  const later = new WebSecretStore();
  const database = await openWebDatabase();
  const begin = database.transaction.bind(database);
  // The secret is read; the key that decrypts it is not.
  vi.spyOn(database, "transaction")
    .mockImplementationOnce(begin)
    .mockImplementationOnce(() => {
      throw new Error("磁盘忙");
    });
  await expect(later.get(NAME)).rejects.toThrow("磁盘忙");
  // The spy's two single answers are used up, so the real method serves this call. The record is
  // still there because the key is loaded outside the `try` that deletes.
  expect(await later.get(NAME)).toBe("sk-1");
});

test("a readable secret of an earlier version is returned and sealed", async () => {
  await putRecord(NAME, "sk-旧");
  // With no `subtle`, `set` throws before it writes; `get` only warns and hands out the readable
  // text.
  vi.stubGlobal("crypto", {});
  expect(await new WebSecretStore().get(NAME)).toBe("sk-旧");
  expect(await readRecord(NAME)).toBe("sk-旧");
  vi.unstubAllGlobals();
  expect(await new WebSecretStore().get(NAME)).toBe("sk-旧");
  expect(await readRecord(NAME)).toMatchObject({ iv: expect.any(Uint8Array) });
});

test("without encryption a secret is refused, not kept readable", async () => {
  vi.stubGlobal("crypto", {});
  await expect(new WebSecretStore().set(NAME, "sk-1")).rejects.toThrow("密钥写入失败");
  expect(await readRecord(NAME)).toBeUndefined();
});
