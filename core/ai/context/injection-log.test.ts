/*
 * Exercises the injection log from both ends: writing records into an in-memory store, and
 * comparing logged cards with the people each chapter mentions. The writing tests check the stored
 * text or the parsed log, including refused and failed writes. The coverage tests mostly go
 * through one helper with a small fixed log, overriding just the inputs they are about.
 */
import { expect, test } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import {
  bareName,
  type CanonCoverageInput,
  canonInjectionCoverage,
  readCanonInjectionLog,
  recordCanonInjection,
} from "./injection-log.ts";

const PATH = "书/.novel/canon-injection.json";
const record = { always: ["沈清"], hit: ["陆沉"], dropped: [] };

test("the log keeps the chapters with the highest numbers, one record each", async () => {
  const chapters = Object.fromEntries(Array.from({ length: 500 }, (_, i) => [i + 1, { at: "", ...record }]));
  const store = new MemoryFileStore({ [PATH]: JSON.stringify({ v: 1, chapters }) });
  // Chapter 500 is replaced, so the count stays at 500; chapter 501 then pushes out chapter 1.
  expect(await recordCanonInjection(store, "书", { index: 500 }, { ...record, hit: [] })).toBe(true);
  expect(await recordCanonInjection(store, "书", { index: 501 }, record)).toBe(true);
  const log = await readCanonInjectionLog(store, "书");
  expect(Object.keys(log.chapters)).toHaveLength(500);
  expect([log.chapters[1], log.chapters[500]?.hit, log.chapters[501]?.hit]).toEqual([undefined, [], ["陆沉"]]);
});

test("a broken log gives way to a new one, and what is no chapter is not logged", async () => {
  const store = new MemoryFileStore({ [PATH]: "{oops" });
  // An index that is no positive integer is refused before the file is touched, so the broken text
  // survives until a valid record replaces it.
  for (const chapter of [0, 2.5])
    expect(await recordCanonInjection(store, "书", { index: chapter }, record)).toBe(false);
  expect(await recordCanonInjection(store, "书", { index: 3 }, undefined)).toBe(false);
  expect(store.text(PATH)).toBe("{oops");
  await recordCanonInjection(store, "书", { index: 3 }, record, new Date(0));
  expect(store.text(PATH)).toBe(
    '{"v":1,"chapters":{"3":{"at":"1970-01-01T00:00:00.000Z","always":["沈清"],"hit":["陆沉"],"dropped":[]}}}',
  );
});

test("a record stays with its chapter when that gets another number", async () => {
  const store = new MemoryFileStore();
  await recordCanonInjection(store, "书", { index: 2, id: "aaaaaaaa" }, record);
  await recordCanonInjection(store, "书", { index: 3, id: "bbbbbbbb" }, { ...record, hit: [] });
  const file = await readCanonInjectionLog(store, "书");
  const chapters = [
    { index: 2, id: "cccccccc" },
    { index: 3, id: "aaaaaaaa" },
  ];
  // By id, the first record now belongs to chapter 3 and covers this person there; the second
  // record's id has left the outline, so it is not checked. Going by number would report him
  // missing in chapter 3.
  const appearances = [{ name: "陆沉", perChapter: { 2: 5, 3: 5 } }];
  expect(coverage({ file, chapters, appearances })).toMatchObject({ checked: 1, total: 0 });
  // Written anew under its new number, it has one record.
  await recordCanonInjection(store, "书", { index: 4, id: "aaaaaaaa" }, record);
  // The entry under 2 has the same id and is dropped, while the other chapter's entry under 3
  // stays.
  expect(Object.keys((await readCanonInjectionLog(store, "书")).chapters)).toEqual(["3", "4"]);
});

test("a record that can't be written disturbs nobody, and costs no other", async () => {
  const store = new MemoryFileStore({ [PATH]: "{}" });
  store.beforeCall = ({ operation }) => {
    if (operation === "readFile") throw new Error("磁盘忙");
  };
  // A failed read must not pass for an empty log, or writing back would wipe the other chapters.
  expect(await recordCanonInjection(store, "书", { index: 1 }, record)).toBe(false);
  expect(store.text(PATH)).toBe("{}");
});

/**
 * These records have no ids, so their keys serve as chapter numbers. Chapter 2 holds a card under
 * an alias, and one dropped card in two spellings.
 */
function coverage(input: Partial<CanonCoverageInput>) {
  const logged = (always: string[], dropped: string[] = []) => ({ at: "", always, hit: [], dropped });
  const chapters = { 1: logged(["沈清"], ["白芷"]), 2: logged(["老陆"], ["白 芷（船医）", "白芷"]), 3: logged([]) };
  const entities = [{ title: "陆沉", aliases: ["老陆", "船长"] }];
  const file = { v: 1, chapters } as const;
  return canonInjectionCoverage({ enabled: true, file, appearances: [], entities, alwaysInclude: [], ...input });
}

test("someone is missed where a chapter mentions him and no card of his was there under any name", () => {
  // Zero mentions, chapter 9, which has no record, and a blank name must not count as misses.
  const appearances: CanonCoverageInput["appearances"] = [
    { name: "沈清（守灯人）", perChapter: { 1: 3, 2: 1, 3: 0, 9: 5 } },
    { name: "陆沉", perChapter: { 1: 1, 2: 4, 3: 2 } },
    { name: "白芷", perChapter: { 2: 0 } },
    { name: " ", perChapter: { 1: 1 } },
  ];
  // The alias covers chapter 2 for the second person, leaving 1 and 3; with two misses he comes
  // before the one with a single miss.
  expect(coverage({ appearances })).toMatchObject({
    checked: 3,
    total: 2,
    items: [
      { name: "陆沉", chapters: [1, 3], lastChapter: 3 },
      { name: "沈清（守灯人）", chapters: [2], lastChapter: 2 },
    ],
  });
  // The bracketed part is ignored when matching the list, and its blank entry is not counted.
  expect(coverage({ appearances, alwaysInclude: ["沈清", ""] })).toMatchObject({ total: 1, alwaysIncludeCount: 1 });
  // The limit shortens the list, not the total.
  expect(coverage({ appearances, limit: 1 })).toMatchObject({ total: 2, items: [{ name: "陆沉" }] });
});

test("cards that the cap pushed out are told once for each chapter", () => {
  // Both spellings in chapter 2 reduce to one key, so that chapter is listed once, under the name
  // first seen.
  expect(coverage({}).overflow).toEqual([{ name: "白芷", chapters: [1, 2] }]);
  expect(["沈 清（守灯人）", "(a)沈清", "（全）"].map(bareName)).toEqual(["沈清", "沈清", ""]);
});
