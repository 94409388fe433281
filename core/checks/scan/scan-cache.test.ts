import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { enqueueByKey } from "../../../src/platform/keyed-queue.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { parseEntities } from "../../project/bible/entities.ts";
import { lintOptionsFromConfig } from "../prose/lint-options.ts";
import { parseTermList } from "../words/term-list.ts";
import { SCAN_CACHE_RULES_VERSION, type ScanCache, type ScanInputs } from "./scan-cache.ts";
import { saveScanCache, scanCacheFor } from "./scan-cache-file.ts";
import { parseScanCacheSnapshot } from "./scan-snapshot.ts";

const FILE = "book/.novel/scan-cache.json";
const STAMP = { rules: SCAN_CACHE_RULES_VERSION, app: "1" };
const TEXT = "林晓晴杀气腾腾地走了，嘴角一扬。\n\n不是勇气，而是愚蠢。他的的书，提示词";

beforeEach(() => void vi.useFakeTimers({ toFake: ["performance"] }));
afterEach(() => void vi.useRealTimers());

async function openBook(chapters: number) {
  const { context, store } = await createTestContext({ files: { "book/novel.json": "{}" }, projectRoot: "book" });
  const texts = Array.from({ length: chapters }, (_, i) => ({ index: i + 1, content: `${TEXT}${i}` }));
  const inputs: ScanInputs = {
    lint: lintOptionsFromConfig(context),
    profanity: parseTermList("## 必改\n杀"),
    cliche: parseTermList("## 提示\n嘴角"),
    entities: parseEntities("## 林晚晴"),
    phraseWhitelist: [],
  };
  return { context, store, texts, inputs };
}

type Book = Awaited<ReturnType<typeof openBook>>;

function scanAll(cache: ScanCache, { texts, inputs }: Pick<Book, "texts" | "inputs">, ignored: string[] = []) {
  return Promise.all([
    cache.lint(texts, inputs.lint, ignored),
    cache.profanity(texts, inputs.profanity, ignored),
    cache.cliche(texts, inputs.cliche, ignored),
    cache.degeneration(texts, ignored),
    cache.phrase(texts, inputs.phraseWhitelist, ignored),
    cache.consistency(texts, inputs.entities, ignored),
    cache.appearances(texts, inputs.entities),
  ]);
}

/** As the studio does it at its first refresh. */
async function open({ context, inputs }: Book) {
  const { cache, pendingRestore } = scanCacheFor(context, "book");
  const snapshot = await pendingRestore;
  if (snapshot) cache.restore(snapshot, inputs, STAMP);
  return cache;
}

/** The program ends, or another book is opened. */
const close = ({ context }: Book) => scanCacheFor(context, "other");

test("only what changed is scanned again, also by the next start of the program", async () => {
  const book = await openBook(100);
  close(book);
  const cache = await open(book);
  const first = await scanAll(cache, book);
  expect(first.map((found) => found.length > 0)).toEqual([true, true, true, true, true, true, false]);
  expect(cache.revision).toBe(600);
  const chapter = book.texts[49] as Book["texts"][number];
  chapter.content += "。";
  vi.advanceTimersByTime(3000);
  const second = await scanAll(cache, book);
  expect(cache.revision).toBe(606);
  expect(await saveScanCache(book.store, "book", cache, STAMP)).toBe(true);

  close(book);
  const reopened = await open(book);
  expect(await scanAll(reopened, book)).toEqual(second);
  expect(reopened.revision).toBe(0);
  book.inputs.lint.longParagraphChars = 10;
  await scanAll(reopened, book);
  expect(reopened.revision).toBe(100);
  // The count of the former opening must not keep this one from being stored.
  expect(await saveScanCache(book.store, "book", reopened, STAMP)).toBe(true);
});

test("a scan that began under old limits leaves nothing behind under the new ones", async () => {
  const book = await openBook(3);
  const { cache } = scanCacheFor(book.context, "book");
  const old = cache.lint(book.texts, { ...book.inputs.lint, repetition: false }, []);
  const now = await cache.lint(book.texts, book.inputs.lint, []);
  await old;
  expect(await cache.lint(book.texts, book.inputs.lint, [])).toEqual(now);
  expect(now.filter(({ rule }) => rule === "repetition").length).toBe(3);
});

test("two refreshes within two seconds write once, and a deleted book stays deleted", async () => {
  const book = await openBook(1);
  close(book);
  const cache = await open(book);
  const save = () => saveScanCache(book.store, "book", cache, STAMP);
  const change = async () => {
    for (const text of book.texts) text.content += "雨";
    await scanAll(cache, book);
  };
  expect(await save()).toBe(false);
  await change();
  expect(await Promise.all([save(), save()])).toEqual([true, false]);
  await change();
  expect(await save()).toBe(false);
  vi.advanceTimersByTime(2000);
  let deletion: Promise<void> | undefined;
  book.store.beforeCall = () => {
    deletion ??= enqueueByKey("book/novel.json", () => book.store.delete("book"));
  };
  await save();
  await deletion;
  expect(book.store.snapshot()).toEqual({});
  await change();
  vi.advanceTimersByTime(2000);
  expect(await save()).toBe(false);
  expect(book.store.snapshot()).toEqual({});
});

test("a file that would grow too large loses what is quickly found again, never the names", async () => {
  const book = await openBook(5);
  close(book);
  const cache = await open(book);
  await scanAll(cache, book);
  const stored = async (maxBytes: number) => {
    vi.advanceTimersByTime(2000);
    await cache.degeneration([{ index: 1, content: `${TEXT}${maxBytes}` }, ...book.texts.slice(1)], []);
    await saveScanCache(book.store, "book", cache, STAMP, { maxBytes });
    const text = book.store.text(FILE) ?? "";
    return { length: text.length, fields: Object.keys(JSON.parse(text).chapters[2]) };
  };
  const all = await stored(1_000_000);
  expect(all.fields).toEqual(["h", "l", "p", "c", "s", "g", "x"]);
  expect((await stored(all.length - 10)).fields).toEqual(["h", "p", "c", "s", "g", "x"]);
  expect((await stored(10)).fields).toEqual(["h", "s"]);
});

test("results of other rules are not used", async () => {
  const book = await openBook(2);
  close(book);
  const cache = await open(book);
  await scanAll(cache, book);
  await saveScanCache(book.store, "book", cache, { ...STAMP, rules: 2 });
  close(book);
  const reopened = await open(book);
  await scanAll(reopened, book);
  expect(reopened.revision).toBe(12);
});

const PLACE = { chapter: 1, line: 0, character: 0, length: 1 };
const ISSUE = { id: "a", rule: "b", message: "c", severity: "info", occurrences: [PLACE] };
const snapshotText = (chapters: object, rest: object = {}) =>
  JSON.stringify({
    v: 1,
    rules: 3,
    app: "1",
    keys: { lint: "", profanity: "", cliche: "", consistency: "", phrase: "" },
    chapters,
    ...rest,
  });

test.each<[string, boolean, object, object?]>([
  ["a sound one", true, { 1: { h: -5, l: [ISSUE], p: [{ word: "杀", level: "error", occurrence: PLACE }] } }],
  ["an issue without members", false, { 1: { h: 0, l: [{}] } }],
  ["an issue without a place", false, { 1: { h: 0, l: [{ ...ISSUE, occurrences: [] }] } }],
  ["a place that is none", false, { 1: { h: 0, p: [{ word: "杀", level: "error", occurrence: { chapter: "1" } }] } }],
  ["names without their two lists", false, { 1: { h: 0, s: { drift: [] } } }],
  ["a fingerprint beyond 32 bits", false, { 1: { h: 2_147_483_648 } }],
  ["a chapter number with a zero in front", false, { "07": { h: 0 } }],
  ["another format", false, {}, { v: 2 }],
])("a stored snapshot: %s", (_, isSound, chapters, rest) => {
  expect(parseScanCacheSnapshot(snapshotText(chapters, rest)) !== undefined).toBe(isSound);
});

test("the fingerprint of a book follows each chapter's number and text", async () => {
  const { cache } = scanCacheFor((await openBook(0)).context, "book");
  expect(cache.signature([])).toBe(5381);
  const texts = [
    { index: 1, content: "甲" },
    { index: 2, content: "乙" },
  ];
  const before = cache.signature(texts);
  expect(
    cache.signature([
      { index: 1, content: "甲" },
      { index: 3, content: "乙" },
    ]),
  ).not.toBe(before);
  expect(cache.signature(texts)).toBe(before);
});
