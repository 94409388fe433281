/*
 * Checks how the shelf turns stored folders into book entries, and what the key-value store
 * remembers about them. The folder tests fill a memory store and use its `beforeCall` hook to make
 * chosen reads fail, so that a missing record, a broken one and an unreadable one can be told
 * apart. The other tests take the key-value store of a fresh context, so nothing carries over
 * between them.
 */
import { expect, test } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import {
  clearLastProjectRoot,
  isSampleProject,
  listBookFolders,
  listSampleProjects,
  markSampleProject,
  readBookEntry,
  readLastProjectRoot,
  writeLastProjectRoot,
} from "./known-books.ts";

test("the books are the folders with a record, under their title or else their folder's name; twins are known", async () => {
  const shelf = { words: 3000, written: 1, updatedAt: "2031-03-04T00:00:00Z" };
  const fs = new MemoryFileStore({
    ".assets/templates/a.md": "",
    "global-materials/a.md": "",
    "a/novel.json": JSON.stringify({ title: " 长河 ", shelf }),
    "b/novel.json": '{"title":" "}',
    "c/novel.json": "{",
    "d/novel.json": '{"title":"读不出来"}',
    "长河（备份）/novel.json": '{"title":"长河"}',
    "novel.json": "{}",
  });
  // Bulk reads fail for every path while titles are still expected below, so these have to come
  // through another operation. The two program folders fail with EIO rather than as missing, which
  // would list them as books if they weren't left out by name.
  fs.beforeCall = ({ operation, path }) => {
    // Whether these folders hold a book can't be told either.
    const unreadable = ["d/novel.json", ".assets/novel.json", "global-materials/novel.json"];
    if (operation === "readTextMany" || unreadable.includes(path)) throw new Error("EIO");
  };
  // The title " 长河 " is trimmed before titles are compared, which makes `a` a twin of the backup
  // folder. `b` has a blank title, `c` broken JSON and `d` an unreadable record: each falls back
  // to its folder's name.
  expect(await listBookFolders(fs)).toEqual([
    { root: "长河（备份）", title: "长河", hasTwin: true },
    { root: "a", title: "长河", shelf, hasTwin: true },
    { root: "b", title: "b" },
    { root: "c", title: "c" },
    { root: "d", title: "d" },
  ]);
  expect(await readBookEntry(fs, "没有")).toEqual({ root: "没有", title: "没有" });
});

test("a store that can't be listed is not an empty shelf", async () => {
  const fs = new MemoryFileStore({ "雨夜/novel.json": '{"title":"雨夜"}' });
  // Every operation fails here, the listing included, and that error has to reach the caller
  // instead of turning into an empty list.
  fs.beforeCall = () => {
    throw new Error("EIO");
  };
  await expect(listBookFolders(fs)).rejects.toThrow("EIO");
});

test("the last book is remembered until it is forgotten", async () => {
  const { kv } = (await createTestContext()).context.adapter;
  expect(readLastProjectRoot(kv)).toBeUndefined();
  await writeLastProjectRoot(kv, "书");
  expect(readLastProjectRoot(kv)).toBe("书");
  await clearLastProjectRoot(kv);
  expect(readLastProjectRoot(kv)).toBeUndefined();
});

test("a sample book is one that was marked, even under an odd name", async () => {
  const { kv } = (await createTestContext()).context.adapter;
  // Only the value `true` counts as a mark, so 乙 with the string "true" is no sample, and marking
  // another book writes the list back without it.
  await kv.set("novel.sampleProjects", { 甲: true, 乙: "true" });
  await markSampleProject(kv, "__proto__");
  expect(listSampleProjects(kv)).toEqual(["甲", "__proto__"]);
  // `toString` is a name that plain objects inherit: it must not pass for a marked book, while
  // `__proto__`, once marked, must survive being stored as a key.
  expect(["甲", "乙", "__proto__", "toString"].filter((root) => isSampleProject(kv, root))).toEqual([
    "甲",
    "__proto__",
  ]);
});
