/*
 * Checks the book's record of databases through its public functions, on an in-memory book:
 * merging under simultaneous writes, a failing read, and the time for which a failed address
 * rests.
 */
import { expect, test } from "vitest";
import { createTestContext } from "../../../testing/test-context.ts";
import {
  failedRecently,
  readFandomSourceRecord,
  recordedSubject,
  recordSourceFailure,
  writeFandomSourceRecord,
} from "./source-record.ts";

const FILE = "book/.novel/fandom-source.json";

const openBook = (record = "") => createTestContext({ files: record ? { [FILE]: record } : {}, projectRoot: "book" });

test("two writers at once both find their entry in the record, beside what stood there", async () => {
  const { context, store } = await openBook('{"version":1,"subjects":{"龙族":68722,"坏":0},"failed":{"a":1}}');
  // Each writer must merge into the text it finds at its turn; merging into a copy read earlier
  // would lose the others' entries.
  await Promise.all([
    writeFandomSourceRecord(context, { subjects: { "《长夜》": 7 } }),
    recordSourceFailure(context, "b"),
    writeFandomSourceRecord(context, { bangumi: "https://api.bgm.tv" }),
  ]);
  const record = await readFandomSourceRecord(context);
  expect(record).toMatchObject({ bangumi: "https://api.bgm.tv", subjects: { 龙族: 68722, 长夜: 7 } });
  expect(record.failed).toEqual({ a: 1, b: expect.any(Number) });
  // Names are reduced to the bare title on writing and on asking, so 《》 and a note below make no
  // difference.
  expect(recordedSubject(record, "长夜\n（第一部）")).toBe(7);
  // An inherited member of the object must not pass for a recorded work.
  expect(recordedSubject(record, "toString")).toBeUndefined();
  // Without `mergeFailed` the failures are replaced, so a and b go.
  await writeFandomSourceRecord(context, { failed: { c: 2 } });
  expect(JSON.parse(store.text(FILE) ?? "").failed).toEqual({ c: 2 });
});

test("a record that can't be read is not written over, and the caller hears of it", async () => {
  const { context, store } = await openBook('{"version":1,"subjects":{"龙族":68722}}');
  // Only reading fails; writing would still succeed and could wipe the record.
  store.beforeCall = ({ operation }) => {
    if (operation === "readFile") throw new Error("设备忙");
  };
  expect(await writeFandomSourceRecord(context, { subjects: { 长夜: 7 } })).toBe(false);
  expect(store.text(FILE)).toContain("68722");
  expect(await readFandomSourceRecord(context)).toEqual({ version: 1 });
});

// The rest lasts 600,000 ms, exclusive: from 400,000 to 1,000,000 is exactly that, so the address
// may be asked again.
test.each([
  ["just now", 999_999, true],
  ["ten minutes ago", 400_000, false],
  ["by a clock that ran ahead", 2_000_000, false],
])("an address that failed %s", (_, time, rests) => {
  expect(failedRecently({ a: time }, "a", 1_000_000)).toBe(rests);
});
