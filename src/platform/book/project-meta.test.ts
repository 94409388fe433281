/*
 * Pins down how novel.json is read and saved. Reading mends or leaves out unusable members and
 * keeps unknown ones, while a save brings the caller's changes into what the file holds at that
 * moment. Each holder has its own copy of the record, so two of them over one store show whether a
 * stale copy undoes newer data. The fault runs repeat a save with failing store calls and then
 * look at what is left in the store.
 */
import { expect, test, vi } from "vitest";
import { runWithFaults } from "../../../testing/fault-loop.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import {
  clearReviewFingerprints,
  defaultProjectMeta,
  type ProjectMeta,
  type ProjectMetaHolder,
  parseProjectMeta,
  saveProjectMeta,
  serializeProjectMeta,
} from "./project-meta.ts";

const PATH = "书/novel.json";
const ENTRY = {
  at: "2031-03-04T05:06:07Z",
  sources: ["drift"],
  from: 1,
  to: 2,
  applied: 1,
  items: [],
  snapshot: "s.md",
};

/**
 * Parses the file anew on each call, so two holders start out equal but go stale independently.
 */
function openBook(fs: MemoryFileStore, title = "书"): ProjectMetaHolder {
  return { fs, root: "书", meta: parseProjectMeta(fs.text(PATH) ?? "{}", title) };
}

function storedMeta(fs: MemoryFileStore): ProjectMeta {
  // Plain JSON without `parseProjectMeta`, so the checks see what was written and not what reading
  // would mend.
  return JSON.parse(fs.text(PATH) ?? "null");
}

test.each<[string, unknown, Partial<ProjectMeta>]>([
  ["nothing stored", {}, defaultProjectMeta("书")],
  ["not even a record", [1], defaultProjectMeta("书")],
  ["a title that is no text", { title: 5 }, { title: "书" }],
  ["a blank title stays", { title: " " }, { title: " " }],
  ["a title without end", { title: "长".repeat(1_000_000) }, { title: "长".repeat(200) }],
  ["a title that turns the text behind it", { title: "书\u202e名\u2067" }, { title: "书名" }],
  [
    "cursors",
    { canonSyncedThrough: -3.7, driftCheckedThrough: 5.9, canonPatchThrough: "5" },
    { canonSyncedThrough: 0, driftCheckedThrough: 5, canonPatchThrough: 0 },
  ],
  ["dismissed findings", { ignoredIssues: [" a ", "a", "", 1] }, { ignoredIssues: ["a"] }],
  ["chapters passed over", { canonPassedOver: ["a", "a", 1] }, { canonPassedOver: ["a"] }],
  ["a batch that is no record", { batch: null }, { batch: { status: "idle" } }],
  ["fingerprints", { reviewFingerprints: { a: 1, b: "2" } }, { reviewFingerprints: { a: 1 } }],
  [
    "shelf figures",
    { shelf: { words: 9.9, written: 1, updatedAt: "t" } },
    { shelf: { words: 9, written: 1, updatedAt: "t" } },
  ],
  ["a member of the future", { future: { a: 1 } }, { future: { a: 1 } } as Partial<ProjectMeta>],
])("reading novel.json: %s", (_, stored, expected) => {
  expect(parseProjectMeta(JSON.stringify(stored), "书")).toMatchObject(expected);
});

test.each([
  ["fingerprints without a number", { reviewFingerprints: { a: "1" } }],
  ["no chapter passed over", { canonPassedOver: [] }],
  ["fingerprints as a list", { reviewFingerprints: [1] }],
  ["shelf figures below zero", { shelf: { words: -1, written: 1, updatedAt: "t" } }],
  ["shelf figures that nobody can write", { shelf: { words: 1e308, written: 1, updatedAt: "t" } }],
  [
    "write-backs without a known source or a snapshot",
    {
      outlineSyncLog: [
        { ...ENTRY, sources: ["x"] },
        { ...ENTRY, snapshot: " " },
      ],
    },
  ],
  ["a pending write-back without findings", { outlineSyncPending: { at: "t", snapshot: "s", ids: [" "], log: ENTRY } }],
  [
    "a pending write-back with a broken entry",
    { outlineSyncPending: { at: "t", snapshot: "s", ids: ["a"], log: { ...ENTRY, at: 5 } } },
  ],
])("unusable members are left out: %s", (_, stored) => {
  // Compared with the whole default record, so a bad member may not leave an empty list or object
  // behind. A pending write-back goes as a whole when its ids are blank or its log entry is
  // broken.
  expect(parseProjectMeta(JSON.stringify(stored), "书")).toEqual(defaultProjectMeta("书"));
});

test("the write-back log keeps the newest 20 entries, each with ten short items", () => {
  // Fourteen items: the empty one is dropped, the one of 61 characters is cut to 60 and an
  // ellipsis, and nine of the twelve short ones fill up the ten.
  const items = ["", "字".repeat(61), ...Array.from({ length: 12 }, () => "短")];
  const log = Array.from({ length: 25 }, (_, from) => ({ ...ENTRY, from, applied: -1, items }));
  const read = parseProjectMeta(JSON.stringify({ outlineSyncLog: log })).outlineSyncLog ?? [];
  // `from` numbers the entries 0 to 24 and 5 to 24 are kept, so the newest stand at the end of the
  // log.
  expect(read.map(({ from }) => from)).toEqual(Array.from({ length: 20 }, (_, index) => index + 5));
  expect(read[0]).toMatchObject({ applied: 0, items: [`${"字".repeat(60)}…`, ...Array(9).fill("短")] });
});

test("a rename mends and keeps what the file holds", async () => {
  // The text begins with a byte order mark, which `JSON.parse` alone would reject.
  const fs = new MemoryFileStore({
    [PATH]: '\ufeff{"driftCheckedThrough":5.9,"canonSyncedThrough":-3.7,"ignoredIssues":[" a ","a","",1],"future":1}',
  });
  const book = openBook(fs);
  await saveProjectMeta(book, { ...book.meta, title: "新名" });
  const expected = {
    ...defaultProjectMeta("新名"),
    driftCheckedThrough: 5,
    ignoredIssues: ["a"],
    future: 1,
  };
  // Compared letter by letter, so the order of members, the indent and the final line break count
  // too.
  expect(fs.text(PATH)).toBe(`${JSON.stringify(expected, null, 2)}\n`);
  expect(book.meta).toEqual(expected);
});

test("two writers of one book undo nothing of each other", async () => {
  const fs = new MemoryFileStore({
    [PATH]: serializeProjectMeta({ ...defaultProjectMeta("旧名"), reviewFingerprints: { a: 1 } }),
  });
  const [batch, shelf] = [openBook(fs), openBook(fs)];
  await saveProjectMeta(shelf, { ...shelf.meta, title: "新名" });
  await clearReviewFingerprints(shelf);
  // `batch` was opened before the rename and still holds 旧名 and the fingerprints. Only the cursor
  // differs from its own `meta`, so only the cursor may change in the file.
  await saveProjectMeta(batch, { ...batch.meta, canonSyncedThrough: 12 });
  expect(storedMeta(fs)).toEqual({ ...defaultProjectMeta("新名"), canonSyncedThrough: 12 });
  expect(batch.meta.title).toBe("新名");

  // Both saves start from this one record, and neither knows what the other adds. Writing either
  // of them whole would lose the other's member.
  const before = batch.meta;
  await Promise.all([
    saveProjectMeta(batch, { ...before, ignoredIssues: ["a"] }),
    saveProjectMeta(batch, { ...before, shelf: { words: 1, written: 1, updatedAt: "t" } }),
  ]);
  expect(storedMeta(fs)).toMatchObject({ title: "新名", ignoredIssues: ["a"], shelf: { words: 1 } });
});

test("a deleted book doesn't come back with the next save", async () => {
  const fs = new MemoryFileStore({ [PATH]: "{}" });
  const book = openBook(fs);
  await fs.delete("书");
  // With the file gone the save resolves without writing, so a holder left over from before can't
  // recreate the folder.
  await saveProjectMeta(book, { ...book.meta, driftCheckedThrough: 3 });
  expect(fs.snapshot()).toEqual({});
});

test("findings dismissed in quick succession are all dismissed", async () => {
  const fs = new MemoryFileStore({ [PATH]: '{"ignoredIssues":["a","b"]}' });
  const book = openBook(fs);
  // Each list counts as a change against this record's a and b: the first adds c, the second
  // removes a, the third adds d. Applied in turn they give a b c, then b c, then b c d. Writing
  // the last list as it stands would bring a back and lose c.
  const { meta } = book;
  await Promise.all(
    [["a", "b", "c"], ["b"], ["a", "b", "d"]].map((ids) => saveProjectMeta(book, { ...meta, ignoredIssues: ids })),
  );
  expect(storedMeta(fs).ignoredIssues).toEqual(["b", "c", "d"]);
});

test("a record broken by hand is put aside before the first save", async () => {
  // The name of the put-aside copy carries the local time down to the millisecond, so the clock
  // has to stand still. Months count from zero, which is why 2 becomes 03. Only `Date` is faked,
  // and real timers go on running.
  vi.useFakeTimers({ now: new Date(2031, 2, 4, 5, 6, 7, 89), toFake: ["Date"] });
  const broken = '{"title":"书",,"canonSyncedThrough":400}';
  await runWithFaults(
    { [PATH]: broken },
    async (fs) => {
      const book: ProjectMetaHolder = { fs, root: "书", meta: defaultProjectMeta("书"), metaCorrupt: true };
      await saveProjectMeta(book, { ...book.meta, canonSyncedThrough: 1 });
      expect(book.metaCorrupt).toBe(false);
    },
    ({ store, result }) => {
      // Whichever step fails, the broken text must survive under some name; the new name is
      // promised only after a save that succeeded.
      expect(Object.values(store.snapshot())).toContain(broken);
      if (result.ok) expect(store.text("书/.novel/novel-damaged-20310304-050607-089.json")).toBe(broken);
    },
  );
  vi.useRealTimers();
});

test("a record that can't be read just now is not replaced, and a failed save changes nothing", async () => {
  const stored = serializeProjectMeta({ ...defaultProjectMeta("书"), canonSyncedThrough: 400 });
  await runWithFaults(
    { [PATH]: stored },
    async (fs) => {
      // The holder knows only the defaults, and the cursor of 400 is in the file alone. The save
      // has to take it from there.
      const book: ProjectMetaHolder = { fs, root: "书", meta: defaultProjectMeta("书") };
      const before = book.meta;
      await saveProjectMeta(book, { ...book.meta, title: "新名" }).catch((error) => {
        // Checked by identity: a failed save must leave the holder the very same object. The error
        // is thrown again so that `result` still counts the run as failed.
        expect(book.meta).toBe(before);
        throw error;
      });
    },
    ({ store, result, fault }) => {
      // Each injected fault has to surface. If a failed read passed for an empty record, the save
      // would succeed and replace 400 with the default.
      expect(result.ok).toBe(fault === undefined);
      if (fault) expect(store.text(PATH)).toBe(stored);
      else expect(storedMeta(store)).toMatchObject({ title: "新名", canonSyncedThrough: 400 });
    },
  );
});
