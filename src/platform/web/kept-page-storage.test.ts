import "fake-indexeddb/auto";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "../../../testing/eventually.ts";
import { memoryPageStorage } from "../../../testing/test-context.ts";
import type { PageStorage } from "../platform-adapter.ts";
import { openPageStorage } from "./kept-page-storage.ts";
import { ENTRIES_STORE, idbRequest, withStore } from "./web-database.ts";
import { WebFileStore } from "./web-file-store.ts";

beforeEach(() => withStore(ENTRIES_STORE, "readwrite", (store) => void store.clear()));

/** Until the copy has all changes that the storage had. */
async function copied(storage: PageStorage): Promise<void> {
  const last = () =>
    withStore(ENTRIES_STORE, "readonly", (store) => idbRequest<{ at: number }>(store.get("p:novel.changedAt")));
  await eventually(async () => expect(String((await last())?.at)).toBe(storage.getItem("novel.changedAt")));
}

const textsIn = (storage: PageStorage, ...keys: string[]) => keys.map((key) => storage.getItem(key));

test("what a killed browser has lost of its page storage returns at the next start, and nothing else does", async () => {
  const disk = { 草稿: "第二秒", 设置: "旧", 别的: "别的" };
  const first = memoryPageStorage(disk);
  const kept = await openPageStorage(first);
  kept.setItem("设置", "新");
  await copied(first);
  const saved = { ...disk, 设置: "新", "novel.changedAt": first.getItem("novel.changedAt") ?? "" };
  kept.setItem("视图", "章节");
  kept.removeItem("草稿");
  await copied(first);

  // Changed by a page that keeps no copy.
  const second = memoryPageStorage({ ...saved, 设置: "更新" });
  expect(textsIn(await openPageStorage(second), "草稿", "视图", "设置", "别的")).toEqual([
    null,
    "章节",
    "更新",
    "别的",
  ]);
  second.setItem("视图", "大纲");
  expect(textsIn(await openPageStorage(second), "视图")).toEqual(["大纲"]);
  expect(await new WebFileStore().readDir("")).toEqual([]);
});

test("of two windows' changes the later one is kept, even if the earlier one arrives behind it", async () => {
  const shared = memoryPageStorage();
  const [here, there] = [await openPageStorage(shared), await openPageStorage(shared)];
  // The clock stands still, or was put back.
  vi.spyOn(Date, "now").mockReturnValue(1);
  onTestFinished(() => void vi.restoreAllMocks());
  // This window's copy is due first, and has the later draft.
  here.setItem("视图", "大纲");
  there.setItem("草稿", "一");
  here.setItem("草稿", "二");
  there.setItem("设置", "新");
  await copied(shared);
  expect(textsIn(await openPageStorage(memoryPageStorage()), "视图", "草稿", "设置")).toEqual(["大纲", "二", "新"]);
});

test("without a database the page storage does by itself, and a full one says so", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(IDBDatabase.prototype, "transaction").mockImplementation(() => {
    throw new Error("the disk is gone");
  });
  onTestFinished(() => void vi.restoreAllMocks());
  const storage = memoryPageStorage({ 视图: "大纲" });
  const kept = await openPageStorage(storage);
  kept.setItem("草稿", "一");
  expect(textsIn(kept, "视图", "草稿")).toEqual(["大纲", "一"]);
  await eventually(() => expect(warn.mock.lastCall?.[0]).toBe("[platform] page storage not copied"));
  vi.spyOn(storage, "setItem").mockImplementation(() => {
    throw new Error("QuotaExceededError");
  });
  expect(() => kept.setItem("草稿", "二")).toThrow("QuotaExceededError");
});
