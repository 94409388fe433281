/*
 * Runs the file store against an IndexedDB in memory: first the contract it shares with other file
 * stores, then the cost of listings, the long listings that are kept, lost and failed connections,
 * a full disk and the durability of writes. Database, connection and kept listings outlive a
 * single test, so each one begins with `emptyStore`. Spies on IndexedDB count requests or make
 * them fail, and are taken back after each test.
 */
import "fake-indexeddb/auto";
import { afterEach, expect, test, vi } from "vitest";
import { testFileStoreContract } from "../../../testing/file-store-contract.ts";
import { openWebDatabase, WEB_DB_NAME } from "./web-database.ts";
import { WebFileStore } from "./web-file-store.ts";

async function emptyStore(): Promise<WebFileStore> {
  const store = new WebFileStore();
  // The empty path stands for the root: every file and folder record goes, and every kept listing
  // with them.
  await store.delete("");
  return store;
}

afterEach(() => void vi.restoreAllMocks());

testFileStoreContract(emptyStore);

test("a listing's cost follows its entries, not all that lies below them", async () => {
  const store = await emptyStore();
  for (const book of ["甲", "乙", "丙"]) {
    const versions = Array.from({ length: 1200 }, (_, index) => `${book}/.novel/chapter-history/${index}/1.md`);
    await Promise.all(versions.map((path) => store.writeFile(path, "文")));
  }
  await store.writeFile("甲/novel.json", "{}");
  const listings = vi.spyOn(IDBObjectStore.prototype, "getAllKeys");
  // Keys come in the order of their code units, 丙 乙 甲; the order expected here is the one
  // `compareChinese` gives.
  expect((await store.readDir("")).map(({ name }) => name)).toEqual(["丙", "甲", "乙"]);
  expect(await store.readDir("甲")).toEqual([
    { name: ".novel", isDirectory: true },
    { name: "novel.json", isDirectory: false },
  ]);
  // The root takes four requests for each kind of key: one portion in each book, then an empty
  // one. 甲 takes two for each kind, which makes 12 in all.
  expect(listings.mock.calls.length).toBeLessThan(15);
  expect(await store.readDir("甲/.novel/chapter-history")).toHaveLength(1200);
});

test("a long listing is read once, and follows every change", async () => {
  const store = await emptyStore();
  const chapters = Array.from({ length: 300 }, (_, at) => ({ path: `书/chapters/${1000 + at}-夜.md`, text: "文" }));
  await store.writeTextMany(chapters);
  const look = async () => (await store.readDir("书/chapters")).map(({ name }) => name);
  // This look reads the folder and keeps its 300 entries. The spy comes after it, so that it
  // counts later reads only.
  await look();
  const listings = vi.spyOn(IDBObjectStore.prototype, "getAllKeys");
  await store.writeFile("书/chapters/1007-夜.md", "新稿");
  expect(await look()).toHaveLength(300);
  expect((await store.readDir("书/chapters", ["100"])).map(({ name }) => name)).toHaveLength(10);
  expect(listings).not.toHaveBeenCalled();

  const late = look();
  await store.writeFile("书/chapters/2000-新.md", "文");
  await late;
  expect(await look()).toContain("2000-新.md");
  // The new name in the listed folder is "trash", not "a.md": `addToListings` has to climb from
  // the file to find it.
  await store.writeFile("书/chapters/trash/a.md", "文");
  expect(await look()).toContain("trash");
  await store.mkdir("书/chapters/空");
  expect(await look()).toContain("空");
  await store.move("书/chapters/2000-新.md", "书/新.md");
  expect(await look()).not.toContain("2000-新.md");
  await store.moveFiles([{ from: "书/chapters/1007-夜.md", to: "书/chapters/2001-夜.md" }]);
  expect(await look()).toEqual(expect.arrayContaining(["2001-夜.md", "1008-夜.md"]));
  expect(await look()).not.toContain("1007-夜.md");
  await store.delete("书/chapters/2001-夜.md");
  expect(await look()).not.toContain("2001-夜.md");
  await store.move("书", "本");
  await expect(look()).rejects.toThrow("目录不存在：书/chapters");
  // Keeps the listing under the folder's new name, so that deleting the root has one to drop.
  await store.readDir("本/chapters");
  await store.delete("");
  await expect(store.readDir("本/chapters")).rejects.toThrow("目录不存在：本/chapters");
});

test.each([
  ["closed without a word", (database: IDBDatabase) => database.close()],
  [
    "dropped in the background",
    (database: IDBDatabase) => {
      // Closing from the page's side fires no close event, so the handler is called by hand. Here
      // the connection is forgotten beforehand; in the case above, only the failing transaction
      // shows that it is closed.
      database.close();
      database.onclose?.(new Event("close"));
    },
  ],
])("a connection that is %s is opened again", async (_, lose) => {
  const store = await emptyStore();
  await store.writeFile("a.md", "文");
  lose(await openWebDatabase());
  await store.writeFile("b.md", "新");
  expect(await store.readTextMany(["a.md", "b.md"])).toEqual(["文", "新"]);
});

test("an open page doesn't stand in the way of another that needs the database for itself", async () => {
  const store = await emptyStore();
  await new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase(WEB_DB_NAME);
    request.onsuccess = resolve;
    // Deleting asks open connections to close first. One that stayed open would block the request,
    // and the test would fail here.
    request.onblocked = reject;
  });
  await store.writeFile("a.md", "文");
  expect(await store.readFile("a.md")).toBe("文");
});

test.each([
  [
    "fails",
    () => {
      const request = { error: new Error("磁盘忙") } as unknown as IDBOpenDBRequest;
      // The handler is set only after `open` has returned, so the failure has to wait for a
      // microtask.
      queueMicrotask(() => request.onerror?.(new Event("error")));
      return request;
    },
  ],
  [
    "is refused at once",
    () => {
      throw new Error("磁盘忙");
    },
  ],
])("a database whose opening %s is tried again by the next call", async (_, open) => {
  const store = await emptyStore();
  // Without this the open connection would serve the read, and the failing `open` would never be
  // called.
  (await openWebDatabase()).close();
  vi.spyOn(indexedDB, "open").mockImplementationOnce(open);
  await expect(store.readFile("a.md")).rejects.toThrow("磁盘忙");
  await store.writeFile("a.md", "文");
  expect(await store.readFile("a.md")).toBe("文");
});

test("a full disk says what to do, and the old text stays", async () => {
  const store = await emptyStore();
  await store.writeFile("书/a.md", "旧稿");
  const put = IDBObjectStore.prototype.put;
  vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(function (this: IDBObjectStore, value, key) {
    if (value === "新稿") throw new DOMException("", "QuotaExceededError");
    return put.call(this, value, key);
  });
  const message = "浏览器存储空间已满：请先导出备份并删除旧项目，再重试写入。";
  await expect(store.writeFile("书/a.md", "新稿")).rejects.toThrow(message);
  // The markers of the new folder are put before the text that fails, so its absence below shows
  // that the whole transaction was undone.
  await expect(store.writeFile("书/新/b.md", "新稿")).rejects.toThrow(message);
  expect(await store.readFile("书/a.md")).toBe("旧稿");
  expect(await store.exists("书/新")).toBe(false);
});

test("a write counts only once it has reached the disk", async () => {
  const store = await emptyStore();
  const begin = vi.spyOn(IDBDatabase.prototype, "transaction");
  await store.writeFile("a.md", "文");
  expect(begin).toHaveBeenCalledWith("entries", "readwrite", { durability: "strict" });
});
