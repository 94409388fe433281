/*
 * Inserts two chapters, one after the other, in front of the first chapter of a long book, and
 * logs for each how many milliseconds it took and how often each store operation was called; it
 * asserts nothing.
 */
import { test } from "vitest";
import { longBookFiles } from "../../../testing/long-book.ts";
import { applyStructureOp } from "./structure-commands.ts";
import { openTestBook, ROOT } from "./test-book.ts";
test("dbg", async () => {
  const files = [...longBookFiles()].map(({ path, text }) => [`${ROOT}/${path}`, text]);
  const book = await openTestBook(Object.fromEntries(files), ({choices})=>choices?.[0], ({choices})=>choices?.[0]);
  for (const title of ["楔子","又"]) {
  // The list of calls keeps growing, so only those after this position belong to this insertion.
  const n = book.store.calls.length;
  const t = performance.now();
  await applyStructureOp(book.context, book.project, { kind: "insert", volumeIndex: 0, beforeId: book.project.outline.volumes[0]!.chapters[0]!.id!, title });
  const by: Record<string, number> = {};
  for (const c of book.store.calls.slice(n)) by[c.operation] = (by[c.operation] ?? 0) + 1;
  console.log(performance.now() - t, by);
  }
}, 60000);
