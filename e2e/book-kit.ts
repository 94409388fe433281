/** Puts a book on the device of a browser test, and opens one of its pages as the author does. */
import type { Page } from "playwright-core";
import { press } from "./shelf-kit.ts";

/** Paths begin at the store's root, as `bookFiles` gives them. */
export async function putBook(page: Page, files: Record<string, string>): Promise<void> {
  await page.getByText("三步开始：").waitFor();
  await page.evaluate(
    (entries) =>
      new Promise<void>((resolve, reject) => {
        const opening = indexedDB.open("quillery");
        opening.onerror = reject;
        opening.onsuccess = () => {
          const transaction = opening.result.transaction("entries", "readwrite");
          const store = transaction.objectStore("entries");
          for (const [path, text] of entries) {
            store.put(text, `f:${path}`);
            for (let slash = path.indexOf("/"); slash > 0; slash = path.indexOf("/", slash + 1)) {
              store.put("", `d:${path.slice(0, slash)}`);
            }
          }
          transaction.onerror = reject;
          transaction.oncomplete = () => {
            opening.result.close();
            resolve();
          };
        };
      }),
    Object.entries(files),
  );
  await page.reload();
  await page.getByText("我的项目").waitFor();
}

/** `entry` is that of the book's menu on the shelf. */
export async function openBookPage(page: Page, files: Record<string, string>, entry: string): Promise<void> {
  await putBook(page, files);
  await press(page, "更多操作");
  await page.getByRole("button", { name: entry, exact: true }).click();
}

/** From its so many-th write on the device is stuck, and the page waits for it. */
export const stickAfter = (page: Page, writes: number) =>
  page.evaluate((count) => {
    const { transaction } = IDBDatabase.prototype;
    let left = count;
    IDBDatabase.prototype.transaction = function (stores, mode, options) {
      const begin = () => transaction.call(this, stores, mode, options);
      if (mode === "readwrite" && left-- === 0) {
        // One that always asks for more never ends, and all others come after it.
        const [name = ""] = typeof stores === "string" ? [stores] : stores;
        const store = begin().objectStore(name);
        const askAgain = () => {
          store.count().onsuccess = askAgain;
        };
        askAgain();
      }
      return begin();
    };
  }, writes);
