/*
 * Checks how old chapter texts are kept as files below `书/.novel/chapter-history`, in one folder
 * per chapter key. A version's file name carries its time, hash, reason and word count, so listing
 * and thinning out can be tested with names alone, and several cases write such files directly to
 * set up a past without going through a save. Where the outcome depends on time, `now` is passed
 * in. The later cases replace or break the store's writes to see what survives a faulty device.
 */
import { expect, test } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import {
  type ChapterSnapshot,
  isSnapshotKey,
  listChapterSnapshots,
  listSnapshotKeys,
  listSnapshotTree,
  parseSnapshotEntries,
  readChapterSnapshot,
  requireChapterSnapshot,
  saveChapterSnapshot,
  saveChapterSnapshotsSafe,
  selectRetainedSnapshots,
  snapshotKey,
} from "./chapter-history.ts";

/**
 * Sixteen lower-case hex digits, the form that a version's name needs. It doesn't belong to the
 * texts stored under it.
 */
const HASH = "0123456789abcdef";

test("keys are ids or numbers, and nothing that could be a path", () => {
  // An id of eight lower-case letters and digits is the key itself; an empty or older kind of id
  // falls back to the chapter's number, here `i7`.
  expect(["ab12cd34", "", "old_1"].map((id) => snapshotKey(id, 7))).toEqual(["ab12cd34", "i7", "i7"]);
  const refused = ["i0", "i07", "AB12cd34", "ab12cd345", "../ab12cd", "a/b2cd34", ""];
  expect(["ab12cd34", "i7", "i1024", ...refused].filter(isSnapshotKey)).toEqual(["ab12cd34", "i7", "i1024"]);
});

test("versions are read from their names, newest first", () => {
  // Two share a time to show the order between equals. Of the rest, the unknown reason `foo` is
  // read as `save`, while a time of 12 digits, an upper-case hash, a missing `.md` and a foreign
  // name are passed over.
  const names = [
    `1700000000001-${HASH}-manual-12.md`,
    `1700000000002-${HASH}-foo-3.md`,
    `1700000000001-${HASH}-save-12.md`,
    `170000000000-${HASH}-save-1.md`,
    `1700000000003-${HASH.toUpperCase()}-save-1.md`,
    `1700000000003-${HASH}-save-1`,
    "notes.md",
  ];
  expect(parseSnapshotEntries("i1", names).map(({ at, reason, words }) => [at % 10, reason, words])).toEqual([
    [2, "save", 3],
    [1, "save", 12],
    [1, "manual", 12],
  ]);
});

/** One version at noon of each given day of March 2031, in minutes after noon where several share a day. */
function versionsAt(...times: [day: number, minute: number][]): ChapterSnapshot[] {
  return times.map(([day, minute]) => {
    // Local time, because the expectations read the day back with `getDate`; the result is the
    // same in any time zone.
    const at = new Date(2031, 2, day, 12, minute).getTime();
    return { id: `${at}`, at, hash: HASH, reason: "save", words: 1, dirKey: "i1" };
  });
}

/**
 * Newest first, counting down from minute 59: `days(12, 3)` begins with day 12 at minutes 59, 58
 * and 57, then goes on to day 11.
 */
const days = (count: number, perDay = 1) =>
  Array.from({ length: count * perDay }, (_, n): [number, number] => [
    count - Math.floor(n / perDay),
    59 - (n % perDay),
  ]);

// The ten newest stay whatever their day, then one for each of up to seven further days. With 3 on
// each of 12 days, the ten reach down to the first of day 9; that day is thereby covered, and days
// 8 to 2 add one each, which makes 17.
test.each<[string, ChapterSnapshot[], number[]]>([
  ["12 of one day: the 10 newest", versionsAt(...days(1, 12)), Array(10).fill(1)],
  ["30 days: the 10 newest and 7 more days", versionsAt(...days(30)), days(17).map(([day]) => day + 13)],
  ["3 on each of 12 days", versionsAt(...days(12, 3)), [12, 12, 12, 11, 11, 11, 10, 10, 10, 9, 8, 7, 6, 5, 4, 3, 2]],
])("retention, %s", (_, versions, kept) => {
  const retained = selectRetainedSnapshots(versions);
  expect(retained.map(({ at }) => new Date(at).getDate())).toEqual(kept);
  // Beyond the ten newest, a day is represented by its last version, the one at minute 59. The
  // first row has nothing beyond them, hence the empty set.
  const minutes = retained.slice(10).map(({ at }) => new Date(at).getMinutes());
  expect(new Set(minutes)).toEqual(new Set(minutes.length ? [59] : []));
});

test("a chapter with a version on each of the last 30 days has 17 after one more save", async () => {
  const fs = new MemoryFileStore();
  // Written straight into the store, so nothing is thinned out before the save under test. That
  // save adds day 31: the ten newest are then days 31 to 22, and days 21 to 15 bring the total to
  // 17.
  for (const { at } of versionsAt(...days(30)).reverse()) {
    await fs.writeFile(`书/.novel/chapter-history/i1/${at}-${HASH}-save-1.md`, "旧");
  }
  const now = new Date(2031, 2, 31, 12).getTime();
  const saved = await saveChapterSnapshot(fs, "书", { key: "i1", raw: "新", reason: "ai", now });
  const left = await listChapterSnapshots(fs, "书", "i1");
  expect(left[0]).toEqual(saved);
  expect(left).toHaveLength(17);
});

test("versions dated ahead, by a wrong clock or a stranger's zip, push out none that is saved now", async () => {
  const fs = new MemoryFileStore();
  for (const { at } of versionsAt(...days(30))) {
    await fs.writeFile(`书/.novel/chapter-history/i1/${at}-${HASH}-save-1.md`, "旧");
  }
  // Two months before the stored versions. By the plain rule, days 30 to 14 would fill the 17
  // places and leave none for January.
  const now = new Date(2031, 0, 1, 12).getTime();
  for (const raw of ["第一稿", "第二稿", "第三稿"]) await saveChapterSnapshot(fs, "书", { key: "i1", raw, now });
  const left = await listChapterSnapshots(fs, "书", "i1");
  expect(left.filter(({ at }) => at <= now)).toHaveLength(3);
});

test("a text is kept again when it comes back, but not twice in a row, nor when it is blank", async () => {
  const fs = new MemoryFileStore();
  // The second 甲 repeats its predecessor and is skipped, the one after 乙 is kept again, and a text
  // with nothing but its id line counts as blank. The time is the same for each save, yet both
  // versions of 甲 must remain.
  const raws = ["甲", "甲", "乙", "甲", "<!-- cid:ab12cd34 -->\n \n"];
  for (const raw of raws) await saveChapterSnapshot(fs, "书", { key: "i1", raw, now: 1_700_000_000_000 });
  const versions = await listChapterSnapshots(fs, "书", "i1");
  const texts = await Promise.all(versions.map(({ id }) => readChapterSnapshot(fs, "书", "i1", id)));
  expect(texts).toEqual(["甲", "乙", "甲"]);
  // A key that is neither an id nor a number is turned away without a version.
  expect(await saveChapterSnapshot(fs, "书", { key: "Old_id-1", raw: "甲" })).toBeUndefined();
});

test("who saves after every sentence still has the scene that he wrote over half an hour ago", async () => {
  const fs = new MemoryFileStore();
  const start = Date.UTC(2031, 2, 1, 12);
  const texts = ["旧的一场戏。", "新的一场戏。"];
  // Text 0 is the old scene, text 1 the new one, and texts 2 to 31 each add a sentence to the one
  // before. Text 32 drops those sentences again.
  for (let n = 1; n <= 30; n++) texts.push(`${texts.at(-1)}第${n}句。`);
  texts.push("新的一场戏。");
  for (const [at, raw] of texts.slice(0, -1).entries()) {
    // Text n is saved at minute n, together with the text that replaces it.
    await saveChapterSnapshot(fs, "书", { key: "i1", raw, next: texts[at + 1], now: start + at * 60_000 });
  }
  const versions = await listChapterSnapshots(fs, "书", "i1");
  const kept = await Promise.all(versions.map(({ id }) => readChapterSnapshot(fs, "书", "i1", id)));
  // Texts 0 and 31 stay because their successors don't contain them. Those that were merely
  // continued stay only at ten-minute steps: 10, 20 and 30.
  expect(kept.map((text) => texts.indexOf(text))).toEqual([31, 30, 20, 10, 0]);
});

test("half a version that a stumbling device wrote doesn't pass for the whole text", async () => {
  const store = new MemoryFileStore();
  const write = store.writeFile.bind(store);
  store.writeFile = async (path, text) => {
    // Only the first write stumbles: the real method is back before the half text 旧稿 is written,
    // so a second attempt can succeed.
    store.writeFile = write;
    await write(path, text.slice(0, 2));
    throw new Error("I/O error");
  };
  await requireChapterSnapshot(store, "书", { key: "ab12cd34", raw: "旧稿全文" });
  expect(Object.values(store.snapshot())).toEqual(["旧稿全文"]);
});

test("on storage that complains of every text and writes it nevertheless, versions stay", async () => {
  const store = new MemoryFileStore();
  const write = store.writeFile.bind(store);
  store.writeFile = async (path, text) => {
    await write(path, text);
    // Thrown on each attempt, after the text has been written. Success can therefore be told only
    // by what the store holds, not by the missing error.
    throw new Error("rename refused");
  };
  await requireChapterSnapshot(store, "书", { key: "ab12cd34", raw: "旧稿全文" });
  expect(Object.values(store.snapshot())).toEqual(["旧稿全文"]);
});

test("versions of many chapters are the same as if each had been saved alone, even when the device fails the first write", async () => {
  const now = new Date(2031, 2, 31, 12).getTime();
  // Chapter 8 is blank and gets no version; chapter 3 already has 30 from the files below. The
  // other 48 end with one each and chapter 3 with 17, the sum expected further down.
  const requests = Array.from({ length: 50 }, (_, at) => {
    const raw = at === 7 ? " " : `第${at}章的旧稿`;
    return { key: `i${at + 1}`, raw, reason: "structure", now } as const;
  });
  const files = Object.fromEntries(
    versionsAt(...days(30)).map(({ at }) => [`书/.novel/chapter-history/i3/${at}-${HASH}-save-1.md`, "旧"]),
  );
  const alone = new MemoryFileStore(files);
  for (const request of requests) await saveChapterSnapshot(alone, "书", request);
  const expected = alone.snapshot();
  expect(Object.keys(expected)).toHaveLength(48 + 17);

  const together = new MemoryFileStore(files);
  await saveChapterSnapshotsSafe(together, "书", requests);
  expect(together.snapshot()).toEqual(expected);
  // Fewer than five calls for 50 chapters means that reading and writing go in bulk. Deletions are
  // left out of the count, as thinning out chapter 3 removes 14 versions.
  expect(together.calls.filter(({ operation }) => operation !== "delete").length).toBeLessThan(5);

  const failing = new MemoryFileStore(files);
  failing.beforeCall = ({ operation }) => {
    // Only the bulk write fails, and it does so each time, so the versions have to be written
    // another way with the same result.
    if (operation === "writeTextMany") throw new Error("磁盘忙");
  };
  await saveChapterSnapshotsSafe(failing, "书", requests);
  expect(failing.snapshot()).toEqual(expected);
});

test.each([
  ["../../..", `1700000000000-${HASH}-save-1.md`],
  ["ab12cd34", "../../../novel.json"],
])("no path outside the history is read: %s / %s", async (key, name) => {
  const fs = new MemoryFileStore({ "书/novel.json": "{}" });
  await expect(readChapterSnapshot(fs, "书", key, name)).rejects.toThrow("版本记录不存在或已损坏。");
  // The key and the name are refused before the store is touched at all.
  expect(fs.calls).toEqual([]);
});

test.each([{ basic: true }, { basic: false }])("chapters with a history are listed, store %o", async (options) => {
  const file = `1700000000000-${HASH}-save-1.md`;
  const folder = "书/.novel/chapter-history";
  // The folder `x` is no valid key and must not be listed.
  const fs = new MemoryFileStore(
    { [`${folder}/i7/${file}`]: "", [`${folder}/ab12cd34/${file}`]: "", [`${folder}/x/${file}`]: "" },
    options,
  );
  expect(await listSnapshotKeys(fs, "书")).toEqual(["ab12cd34", "i7"]);
  const tree = await listSnapshotTree(fs, "书");
  // A basic store has no tree to offer and answers undefined, so callers need the key list, which
  // works with both kinds.
  expect(tree && Object.fromEntries(tree)).toEqual(options.basic ? undefined : { ab12cd34: [file], i7: [file] });
});
