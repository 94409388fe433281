/*
 * Checks where unchanged runs fold, by drawing the items as one short string, and that a diff's
 * rows give back the new text.
 */
import { expect, test } from "vitest";
import type { DiffRow } from "../../text/diff/diff-types.ts";
import { diffText } from "../../text/diff/text-diff.ts";
import { foldRows, newText } from "./diff-rows.ts";

const added: DiffRow = { kind: "add", oldLine: null, newLine: 1, text: "+" };
const unchanged = (count: number): DiffRow[] =>
  Array.from({ length: count }, (_, i) => ({ kind: "context", oldLine: i + 1, newLine: i + 1, text: String(i + 1) }));

/** "1" to "9" for unchanged rows, "+" for a change, "(3)" for a closed and "(^)" for an open bar. */
const outline = (rows: DiffRow[], ...opened: number[]) =>
  foldRows(rows, new Set(opened))
    .map((item) => {
      if (item.kind === "fold") return item.open ? "(^)" : `(${item.hidden})`;
      return item.row.kind === "context" ? item.row.text : "+";
    })
    .join("");

// Seven rows keep two at each end, so 7 - 2 * 2 = 3 are hidden. The opened numbers count foldable
// runs, not rows: in the fourth case the run of two takes no number, and 0 opens the seven behind
// it.
test.each([
  ["six rows stay whole", unchanged(6), [], "123456"],
  ["seven fold to two at each end", unchanged(7), [], "12(3)67"],
  ["an open run shows everything", unchanged(7), [0], "(^)1234567"],
  ["a short run doesn't count as a fold", [...unchanged(2), added, ...unchanged(7)], [0], "12+(^)1234567"],
  ["each run opens by itself", [...unchanged(7), added, added, ...unchanged(8)], [1], "12(3)67++(^)12345678"],
])("%s", (_, rows, opened, shown) => expect(outline(rows, ...opened)).toBe(shown));

// Deleted rows are skipped and changed ones give their new side, so "没了" must not come back.
test("the rows hold the new text", () => {
  const text = "一\n二二二二变\n新的一行\n四";
  expect(newText(diffText("一\n二二二二\n没了\n四", text).rows)).toBe(text);
});
