import { expect, test } from "vitest";
import { parseEntities } from "../../project/bible/entities.ts";
import { checkNameClashes, createSeededRandom, detectNameGenre, generateLocalNames } from "./name-generator.ts";
import { NAME_WORD_BANKS } from "./word-banks.ts";

test("a seed always gives the same numbers, and the same names", () => {
  const random = createSeededRandom(1);
  expect([random(), random()]).toEqual([0.6270739405881613, 0.002735721180215478]);
  const request = { genre: "dushi", categoryId: "place", count: 8, seed: 7 } as const;
  expect(generateLocalNames(request)).toEqual(generateLocalNames(request));
  expect(new Set(generateLocalNames(request)).size).toBe(8);
  expect(generateLocalNames({ ...request, seed: 8 })).not.toEqual(generateLocalNames(request));
});

test("every name comes once where all are asked for", () => {
  const names = generateLocalNames({ genre: "xihuan", categoryId: "person", count: 2000, seed: 1 });
  expect(new Set(names).size).toBe(40 * 48);
});

test("no word stands twice in its list, and each can be part of a name", () => {
  const lists = Object.values(NAME_WORD_BANKS).flatMap(({ categories }) =>
    categories.flatMap(({ first, second }) => [first, second]),
  );
  for (const words of lists) {
    expect(words.filter((word, i) => words.indexOf(word) < i || !/^[\u4e00-\u9fff]{1,5}$/.test(word))).toEqual([]);
  }
});

test.each([
  ["都市修仙", "xuanhuan"],
  ["现代言情", "dushi"],
  [" DnD 跑团", "xihuan"],
  ["", "xuanhuan"],
])("the words for the genre %j", (genre, bank) => expect(detectNameGenre(genre)).toBe(bank));

test("a name that the book has is found in its list and in its chapters", () => {
  const entities = parseEntities("## 寒铁令\n- 别名：铁令\n");
  const texts = ["铁令在袖中，铁令。", "", "那枚铁令"];
  expect(checkNameClashes(["铁令", "寒铁令", "袖中", "断剑"], entities, texts)).toEqual([
    { mentions: 3, entityTitle: "寒铁令" },
    { mentions: 0, entityTitle: "寒铁令" },
    { mentions: 1 },
    undefined,
  ]);
});
