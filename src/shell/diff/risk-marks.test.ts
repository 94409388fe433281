/*
 * Runs the real diff and then `computeRiskMarks` over short texts, comparing the marks in a
 * compact written form. The table pairs a baseline and a rewrite with the marks expected; an empty
 * list there pins down what must stay unmarked. The last test separates the limit for a line from
 * the summary, which keeps the numbers beyond it.
 */
import { expect, test } from "vitest";
import { diffText } from "../../../core/text/diff/text-diff.ts";
import { computeRiskMarks } from "./risk-marks.ts";

/**
 * Unescaped, the two plus signs in "C++ 会" would make `RegExp` throw.
 */
const NAMES = ["陆远舟", "沈如霜", "林青", "C++ 会"];

/** Marks as "new 2: 新名 new-name". */
function marks(baseline: string, modified: string, options: { numbers?: boolean } = {}): string[] {
  const report = computeRiskMarks(diffText(baseline, modified).rows, baseline, modified, { names: NAMES, ...options });
  return report.marks.map(
    ({ side, line, terms }) =>
      `${side} ${line}: ${terms.map((term) => `${term.text} ${term.kind}${term.expected ? `→${term.expected}` : ""}`).join(", ")}`,
  );
}

test.each<[string, string, string, string[]]>([
  ["a known name that was nowhere before", "他推门进来。", "林青推门进来。", ["new 1: 林青 new-name"]],
  ["a name from elsewhere in the text is not new", "他推门进来。\n林青", "林青推门进来。\n林青", []],
  ["a name that is gone", "林青推门进来了。", "他推门进来了。", ["old 1: 林青 removed-name"]],
  ["a name that moved is not gone", "林青推门进来了。\n夜", "他推门进来了。\n夜\n林青", []],
  [
    "one character off: the old form is not gone",
    "陆远舟推门进来。",
    "陆远州推门进来。",
    ["new 1: 陆远州 name-variant→陆远舟"],
  ],
  ["numbers keep their decimals", "他走了3.5里路。", "他走了4.5里路。", ["new 1: 4.5 new-number"]],
  ["an unchanged number on a changed line", "他走了3里路。", "她走了3里路。", []],
  [
    "a first draft has no new names, only wrong ones",
    " \n",
    "林青和陆远州走了3里路。",
    ["new 1: 陆远州 name-variant→陆远舟"],
  ],
  ["a name may hold pattern characters", "他去了那边。", "他去了 C++ 会。", ["new 1: C++ 会 new-name"]],
])("%s", (_, baseline, modified, expected) => expect(marks(baseline, modified)).toEqual(expected));

test("a crowded line shows its first six terms, the summary all of them", () => {
  const modified = "他数了数：1、2、3、4、5、6、7、8。";
  // Without names there is no name pattern, so the terms here are numbers alone.
  const report = computeRiskMarks(diffText("他数了数。", modified).rows, "他数了数。", modified, { names: [] });
  expect(report.marks[0]?.terms.map((term) => term.text)).toEqual(["1", "2", "3", "4", "5", "6"]);
  expect(report.summary.newNumbers).toHaveLength(8);
  // With numbers switched off, and no known name in the line, nothing is left to mark.
  expect(marks("他数了数。", modified, { numbers: false })).toEqual([]);
});
