import { expect, test } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { parseOutline } from "../outline/outline-document.ts";
import {
  readLastStateChange,
  renumberLastStateChange,
  stateTextBefore,
  writeLastStateChange,
} from "./last-state-change-file.ts";

const outline = parseOutline(
  "## 起\n\n### 开端 <!-- cid:aaaaaaaa -->\n\n### 追兵 <!-- cid:bbbbbbbb -->\n\n### 翻墙 <!-- cid:cccccccc -->\n",
);
const change = { id: "bbbbbbbb", index: 2, before: "城里", after: "城下" };

test.each([
  ["the next one begins where it ended", change, 3, "城下", "城下"],
  ["written anew, it begins where it did", change, 2, "城下", "城里"],
  ["a finale drafted early has not happened yet", { ...change, id: "cccccccc", index: 3 }, 2, "城下", "城里"],
  ["what a deleted one did never happened", { ...change, id: "dddddddd", index: 0 }, 3, "城下", "城里"],
  ["one that went into another did happen", { ...change, id: "dddddddd", index: 2 }, 3, "城下", "城下"],
  ["an edit by the author stays", change, 2, "渡口", "渡口"],
])("people after the chapter that changed them last: %s", (_, last, index, text, start) => {
  expect(stateTextBefore(last, { outline, recap: [] }, { index }, text)).toBe(start);
});

test("a chapter that fills a gap takes nothing back of what the newest one did", () => {
  const newest = { ...change, id: "cccccccc", index: 3 };
  const recap = [{ index: 2, title: "追兵", summary: "被追。", weight: 2 }];
  expect(stateTextBefore(newest, { outline, recap }, { index: 1 }, "城下")).toBe("城下");
});

test("the record follows its chapter, and a book without one gets none", async () => {
  const book = { fs: new MemoryFileStore(), root: "书" };
  const moves = new Map([[2, null]]);
  await renumberLastStateChange(book, moves);
  expect(book.fs.snapshot()).toEqual({});
  await writeLastStateChange(book, { ...change, notedThrough: 3 });
  await renumberLastStateChange(
    book,
    new Map([
      [2, 5],
      [3, 6],
    ]),
  );
  expect(await readLastStateChange(book)).toMatchObject({ index: 5, notedThrough: 6 });
  await renumberLastStateChange(book, new Map([[5, null]]));
  expect((await readLastStateChange(book))?.index).toBe(0);
});
