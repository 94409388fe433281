/*
 * These tests run `OpenBook` against a context from `createTestContext` and stubbed browser locks.
 * A "start" is a new `OpenBook` whose `reopenLast` reads the same key-value store, so what one
 * start leaves there decides what the next one does. Two things are kept there: the root of the
 * last visit, and a note naming the book that is being opened. The later tests age that note with
 * fake time and pair it with a lock that is held or missing.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestContext, memoryPageStorage } from "../../../testing/test-context.ts";
import { readLastProjectRoot, writeLastProjectRoot } from "../bookshelf/known-books.ts";
import { OpenBook } from "./open-book.ts";

test.each([
  ["still there", "雨夜/novel.json", false, "雨夜"],
  ["gone", "长夜/novel.json", false, undefined],
  ["not to be found out now", "雨夜/novel.json", true, undefined],
])("the last visit's book is %s", async (_, file, fails, opened) => {
  const { context: ctx, store } = await createTestContext({ files: { [file]: "{}" } });
  await writeLastProjectRoot(ctx.adapter.kv, "雨夜");
  if (fails) {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    store.beforeCall = () => {
      throw new Error("EIO");
    };
  }
  const book = new OpenBook({ ctx, views: { dropMain() {} }, storage: memoryPageStorage() });
  expect([await book.reopenLast(), ctx.projectRoot]).toEqual([opened, opened]);
  // `reopenLast` leaves the remembered root alone in all three rows, even when the book's file is
  // gone.
  expect(readLastProjectRoot(ctx.adapter.kv)).toBe("雨夜");
});

test("other windows hear of the last visit's book before it is read", async () => {
  const held: string[] = [];
  // The lock for the opening note is asked for through `globalThis.navigator`, which this stub
  // doesn't touch. So `held` gets just the name with the book in it.
  vi.stubGlobal("window", { navigator: { locks: { request: async (name: string) => void held.push(name) } } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { context: ctx, store } = await createTestContext({ files: { "远山/novel.json": "{}" } });
  await writeLastProjectRoot(ctx.adapter.kv, "远山");
  await new OpenBook({ ctx, views: { dropMain() {} }, storage: memoryPageStorage() }).reopenLast();
  expect(held).toEqual([expect.stringContaining("远山")]);
  expect(store.calls.map(({ operation }) => operation)).toEqual(["exists"]);
});

test("deleting a book whose exports were looked at leaves the one that the next visit begins with", async () => {
  const { context: ctx } = await createTestContext({ files: { "雨夜/novel.json": "{}", "长夜/novel.json": "{}" } });
  const book = new OpenBook({ ctx, views: { dropMain() {} }, storage: memoryPageStorage() });
  await writeLastProjectRoot(ctx.adapter.kv, "雨夜");
  // Unlike `open`, `switchTo` doesn't write the last root, so 雨夜 stays the remembered one.
  book.switchTo("长夜");
  await book.projectRemoved("长夜");
  expect([ctx.projectRoot, readLastProjectRoot(ctx.adapter.kv)]).toEqual([undefined, "雨夜"]);
  await book.projectRemoved("雨夜");
  expect(readLastProjectRoot(ctx.adapter.kv)).toBeUndefined();
});

test("a book that froze the program doesn't freeze every start", async () => {
  vi.useFakeTimers();
  // A window that has died holds no lock.
  vi.stubGlobal("navigator", {});
  try {
    const { context: ctx, notices } = await createTestContext({ files: { "雨夜/novel.json": "{}" } });
    const start = () => new OpenBook({ ctx, views: { dropMain() {} }, storage: memoryPageStorage() }).reopenLast();
    await writeLastProjectRoot(ctx.adapter.kv, "雨夜");
    // The first start leaves its note, as the fake clock never reaches the timer that removes it.
    // The second finds the note and no lock, deletes it and stops at the shelf. The third finds
    // none and opens.
    expect([await start(), await start(), await start()]).toEqual(["雨夜", undefined, "雨夜"]);
    const text = "上次刚打开《雨夜》，墨灯就中断了。这次先停在书架，点书名就能接着写。";
    expect(notices).toEqual([{ level: "warn", text }]);
    vi.advanceTimersByTime(10_000);
    expect(await start()).toBe("雨夜");
  } finally {
    vi.unstubAllGlobals();
    vi.useRealTimers();
  }
});

test("a second window that starts meanwhile takes the first for no frozen one, unless it is stuck", async () => {
  vi.useFakeTimers();
  const held: { name: string }[] = [];
  // The callback is never run and the name never taken out again, so the lock counts as held until
  // the test ends.
  const request = async (name: string) => void held.push({ name });
  vi.stubGlobal("navigator", { locks: { request, query: async () => ({ held }) } });
  try {
    const { context: ctx } = await createTestContext({ files: { "雨夜/novel.json": "{}" } });
    const start = () => new OpenBook({ ctx, views: { dropMain() {} }, storage: memoryPageStorage() }).reopenLast();
    await writeLastProjectRoot(ctx.adapter.kv, "雨夜");
    expect([await start(), await start()]).toEqual(["雨夜", "雨夜"]);
    // A busy one is a little late.
    vi.setSystemTime(Date.now() + 11_000);
    expect(await start()).toBe("雨夜");
    // The last start wrote a fresh note, now 60 000 ms old. Past 13 000 the lock isn't even asked
    // about.
    vi.setSystemTime(Date.now() + 60_000);
    expect(await start()).toBeUndefined();
  } finally {
    vi.unstubAllGlobals();
    vi.useRealTimers();
  }
});
