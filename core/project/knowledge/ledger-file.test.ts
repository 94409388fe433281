import { expect, test } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { knowledgeLedgerPath, readKnowledgeLedger, writeKnowledgeChapter } from "./ledger-file.ts";

const path = knowledgeLedgerPath("书");

async function registered(fs: MemoryFileStore): Promise<string[]> {
  return Object.keys((await readKnowledgeLedger(fs, "书"))?.chapters ?? {});
}

test("writes that come at once all arrive, and a later note replaces the earlier", async () => {
  const fs = new MemoryFileStore();
  const notes = ["- 已知：林青｜密信", "无", "- 未知：林青｜玉佩"];
  await Promise.all(notes.map((note, i) => writeKnowledgeChapter(fs, "书", i === 1 ? 6 : 5, note)));
  expect(fs.text(path)).toBe(
    '{"v":1,"chapters":{"5":{"known":[],"unknown":[{"person":"林青","fact":"玉佩","keywords":["玉佩"]}]},"6":{"known":[],"unknown":[]}}}',
  );
});

test("a ledger that can't be read just now is not written over, and the next write works", async () => {
  const fs = new MemoryFileStore();
  await writeKnowledgeChapter(fs, "书", 1, "无");
  fs.beforeCall = ({ operation }) => {
    if (operation === "readFile") throw new Error("数据库连接已断开");
  };
  await expect(writeKnowledgeChapter(fs, "书", 2, "无")).rejects.toThrow("数据库连接已断开");
  fs.beforeCall = undefined;
  expect(await registered(fs)).toEqual(["1"]);
  await writeKnowledgeChapter(fs, "书", 2, "无");
  expect(await registered(fs)).toEqual(["1", "2"]);
});

test("a damaged ledger is kept beside the new one", async () => {
  const fs = new MemoryFileStore({ [path]: '{"v":1,"chapters":{"0":' });
  expect(await readKnowledgeLedger(fs, "书")).toBeNull();
  await writeKnowledgeChapter(fs, "书", 3, "无");
  expect(await registered(fs)).toEqual(["3"]);
  expect(Object.values(fs.snapshot())).toContain('{"v":1,"chapters":{"0":');
});

test("a chapter number that would make the ledger unreadable is refused", async () => {
  const fs = new MemoryFileStore();
  for (const chapter of [0, 1.5, Number.NaN])
    await expect(writeKnowledgeChapter(fs, "书", chapter, "无")).rejects.toThrow();
  expect(fs.snapshot()).toEqual({});
});
