/*
 * Checks the rules for a material's file name, including both sides of the length limit: 77
 * characters plus ".md" make 80 and pass, 78 make 81 and fail.
 */
import { expect, test } from "vitest";
import { isValidMaterialName } from "./studio-protocol.ts";

test.each([
  ["设定.md", true],
  [`${"字".repeat(77)}.md`, true],
  [`${"字".repeat(78)}.md`, false],
  [".md", false],
  ["..md", false],
  ["甲/乙.md", false],
  ["..\\乙.md", false],
  ["甲.txt", false],
  ["甲.md ", false],
  [7, false],
])("the material name %s may be used: %s", (name, valid) => {
  expect(isValidMaterialName(name)).toBe(valid);
});
