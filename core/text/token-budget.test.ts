import { expect, test } from "vitest";
import { estimateTokens, headByTokens, tailByTokens } from "./token-budget.ts";

test.each([
  ["", 0],
  ["abcd", 1],
  ["abcde", 2],
  ["中文", 2],
  ["中文ab", 3],
  ["，", 1],
  ["𠮷", 1],
])("%s costs %i tokens", (text, tokens) => expect(estimateTokens(text)).toBe(tokens));

test("a cut keeps 95 % of its share, and nothing when there is no budget", () => {
  const text = "字".repeat(5000) + "尾".repeat(5000);
  expect(tailByTokens(text, 1200)).toBe("尾".repeat(1140));
  expect(tailByTokens(text, 1140)).toBe("尾".repeat(1083));
  expect(headByTokens(text, 1000)).toBe("字".repeat(950));
  expect(headByTokens(text, 10_000)).toBe(text);
  for (const budget of [0, -1]) expect(headByTokens(text, budget) + tailByTokens(text, budget)).toBe("");
});

test("a cut goes back to a line break that is near, and to no other", () => {
  const at = (place: number) => `${"字".repeat(place)}\n${"字".repeat(9999 - place)}`;
  expect(headByTokens(at(900), 1000)).toBe("字".repeat(900));
  expect(headByTokens(at(800), 1000)).toHaveLength(950);
  expect(tailByTokens(at(9100), 1000)).toBe("字".repeat(899));
  expect(tailByTokens(at(9200), 1000)).toHaveLength(950);
});

test("no cut sends half a character", () => {
  for (const text of ["𠮷".repeat(400), `a${"😀".repeat(400)}`]) {
    for (let budget = 1; budget < 60; budget++) {
      // Throws on half a character.
      encodeURIComponent(`${headByTokens(text, budget)} ${tailByTokens(text, budget)}`);
    }
  }
});
