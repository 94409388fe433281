/*
 * Checks which texts would break out of a script or style element, with regard to letter case,
 * order and the kind of element.
 */
import { expect, test } from "vitest";
import { breaksOutOf } from "./inline-text.ts";

test.each([
  ["script", `a = "</SCRIPT>"`, true],
  ["script", `a = "<!-- <b>"; b = "<ScRiPt>"`, true],
  ["script", `b = "<script>"; a = "<!--"`, false],
  ["script", `a = "<!--"; b = "script"`, false],
  ["style", `/* <!-- <script */`, false],
] as const)("in a %s element, %s breaks out: %s", (element, text, breaks) => {
  expect(breaksOutOf(element, text) !== undefined).toBe(breaks);
});
