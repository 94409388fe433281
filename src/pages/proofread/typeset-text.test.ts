/*
 * Checks typesetText from three sides: a table of exact results, random texts, and the border
 * between layout and proofreading. Each table row turns on some switches over a base with all of
 * them off, then compares the text, the list of counted changes and the changed flag. The random
 * run asks for less, namely that the Chinese characters survive in their order.
 */
import { expect, test } from "vitest";
import { randomFrom } from "../../../testing/random.ts";
import { proofreadText } from "./proofread-text.ts";
import { DEFAULT_TYPESET_OPTIONS, type TypesetOptions, typesetText } from "./typeset-text.ts";

/**
 * Spread beneath the options of each row, so a row names just the switches it needs, and {} shows
 * what happens with none.
 */
const OFF: TypesetOptions = {
  stripTrailingSpaces: false,
  stripIndent: false,
  collapseBlankLines: false,
  normalizePunctuation: false,
  stripMarkdown: false,
};

// The columns are name, input, switches, expected text and expected changes. The last is a string,
// so it also fixes the order: by count, and by the name of the kind where counts are equal.
test.each<[string, string, Partial<TypesetOptions>, string, string]>([
  [
    "everything at once",
    "　　甲。  \r\n\r\n\r\n- 乙 丙。\r\n",
    DEFAULT_TYPESET_OPTIONS,
    "甲。\n\n乙丙。\n",
    "blankLines 1, eol 1, indent 1, markdown 1, punctuation 1, trailingSpace 1",
  ],
  ["line endings alone", "甲\r\n乙", {}, "甲\n乙", "eol 1"],
  ["blank lines around the text always go", "\n \n甲\n\n\n乙\n\n", {}, "甲\n\n\n乙\n", "blankLines 3"],
  ["three blank lines become one", "甲\n\n \n\n乙", { collapseBlankLines: true }, "甲\n\n乙", "blankLines 2"],
  [
    "indentation, but not a single blank",
    "　　甲\n 乙\n\t\t丙\n  　丁",
    { stripIndent: true },
    "甲\n 乙\n丙\n丁",
    "indent 3",
  ],
  [
    "Markdown",
    "- - -\n> - 条目\n***\n```js\n![插图](a.png)",
    { stripMarkdown: true },
    "条目\n***\n\n插图",
    "blankLines 1, markdown 1",
  ],
  ["no Markdown goes with the marks alone", "# 甲,乙", { normalizePunctuation: true }, "# 甲，乙", "punctuation 1"],
  ["masked words stay", "你他**的，给老子**！", DEFAULT_TYPESET_OPTIONS, "你他**的，给老子**！", ""],
  ["an empty chapter", "", DEFAULT_TYPESET_OPTIONS, "", ""],
])("typesetting: %s", (_, input, options, text, changes) => {
  const result = typesetText(input, { ...OFF, ...options });
  expect(result.text).toBe(text);
  expect(result.changes.map(({ kind, count }) => `${kind} ${count}`).join(", ")).toBe(changes);
  // Comparing with the raw input works because no row begins with a byte-order mark, which
  // typesetText leaves out of its own comparison.
  expect(result.changed).toBe(text !== input);
});

test("whatever a chapter holds, no word of it is lost", () => {
  const random = randomFrom(1);
  const pieces = [
    ...'他走了的，。！“”""，.?:…—- 　\n\n`[]()#>a3',
    "**",
    "__",
    "~~",
    "```",
    "...",
    "- ",
    "***",
    "](",
    "「」",
  ];
  // Drops all but the characters from U+4E00 to U+9FFF, since marks, blanks and Latin letters may
  // rightly change.
  const words = (text: string) => text.replace(/[^\u4e00-\u9fff]/g, "");
  for (let round = 0; round < 5000; round++) {
    const text = Array.from({ length: 10 }, () => pieces[random(pieces.length)]).join("");
    // The second argument of expect is the message on failure; as JSON, it makes line breaks and
    // quotes in the random text visible.
    expect(words(typesetText(text, DEFAULT_TYPESET_OPTIONS).text), JSON.stringify(text)).toBe(words(text));
  }
});

test("a byte-order mark is no change, and proofreading alone leaves the layout", () => {
  expect(typesetText("\uFEFF甲", OFF).changed).toBe(false);
  const text = "　　甲。  \n\n\n乙";
  expect(proofreadText(text).fixed).toBe(text);
});
