import { expect, test } from "vitest";
import { DEFAULT_SETTINGS } from "../../core/ai/settings/settings-model.ts";
import { memoryPageStorage } from "../../testing/test-context.ts";
import { CONFIG_STORAGE_KEY, KV_STORAGE_PREFIX, LocalConfigStore, LocalKeyValueStore } from "./page-storage-stores.ts";
import type { PageStorage } from "./platform-adapter.ts";

const FULL: PageStorage = {
  ...memoryPageStorage(),
  setItem: () => {
    throw new DOMException("exceeded the quota", "QuotaExceededError");
  },
};

test.each(["{缺", "null", "5", '"x"', "[1]", ""])(
  "damaged settings %j read as the defaults and can be replaced",
  async (text) => {
    const config = new LocalConfigStore(memoryPageStorage({ [CONFIG_STORAGE_KEY]: text }));
    expect(config.get()).toEqual(DEFAULT_SETTINGS);
    expect(config.isModified("candidateCount")).toBe(false);
    await config.update({ candidateCount: 4 });
    expect(config.get().candidateCount).toBe(4);
  },
);

test("changing or resetting one setting keeps the others", async () => {
  const storage = memoryPageStorage();
  const config = new LocalConfigStore(storage);
  await config.update({ candidateCount: 4, candidateTemperatureSpread: 0.3 });
  await config.update({ candidateCount: 5 });
  await config.reset("candidateTemperatureSpread");
  await config.reset("temperatureCreative");
  expect(storage.getItem(CONFIG_STORAGE_KEY)).toBe('{"candidateCount":5}');
  await config.update({ candidateCount: undefined });
  expect(config.isModified("candidateCount")).toBe(false);
});

test("settings that find no room say what to do", async () => {
  await expect(new LocalConfigStore(FULL).update({ candidateCount: 4 })).rejects.toThrow("浏览器存储空间已满");
});

test("a small value comes back, a damaged one reads as absent, a value without room is only reported", async () => {
  const kv = new LocalKeyValueStore(memoryPageStorage({ [`${KV_STORAGE_PREFIX}坏`]: "{缺" }));
  await kv.set("好", { 一: [1, null] });
  expect([kv.get("好"), kv.get("坏"), kv.get("无")]).toEqual([{ 一: [1, null] }, undefined, undefined]);
  await kv.delete("好");
  expect(kv.get("好")).toBeUndefined();
  let reports = 0;
  await new LocalKeyValueStore(FULL, () => void reports++).set("a", 1);
  expect(reports).toBe(1);
});
