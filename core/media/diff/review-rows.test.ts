/*
 * Checks how changed rows are numbered into blocks, using rows from the real diffText, and where
 * risk terms are placed in a line.
 */
import { expect, test } from "vitest";
import { diffText } from "../../text/diff/text-diff.ts";
import { changeBlocks, placeRisks } from "./review-rows.ts";

const blocksOf = (baseline: string, modified: string) => changeBlocks(diffText(baseline, modified).rows);

test("a long change is stepped through in parts, and an added empty line parts two changes", () => {
  // The first 40 rows form block 0, so row 40 opens block 1, which lasts to the end.
  const long = blocksOf("", Array.from({ length: 45 }, (_, i) => `第${i}行`).join("\n"));
  expect([long.indexOf(1), long.at(-1)]).toEqual([40, 1]);
  expect(blocksOf("甲", "甲\n乙\n\n丙\n丁")).toEqual([undefined, 0, undefined, 1, 1]);
});

test("the longest of the terms that begin at a place is marked, wherever it comes back", () => {
  const terms = ["林青", "林青山", "3"].map((text) => ({ text, kind: "new-name" as const }));
  const places = placeRisks("林青山找林青，3次", terms);
  expect(places.map(({ start, term }) => [start, term.text])).toEqual([
    [0, "林青山"],
    [4, "林青"],
    [7, "3"],
  ]);
});
