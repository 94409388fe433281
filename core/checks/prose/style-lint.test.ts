/*
 * Runs the style lint on small built texts and compares the full list of findings with what is
 * expected. In the table each row switches on the options it needs over a set in which everything
 * is off, so a finding from another rule can't slip in. The place of a finding is turned back into
 * one offset into the text and put before its message. The last test uses the default limits
 * instead, for ids and for prose that should pass without a finding.
 */
import { expect, test } from "vitest";
import { DEFAULT_SETTINGS } from "../../ai/settings/settings-model.ts";
import { lintOptionsFromConfig } from "./lint-options.ts";
import { runStyleLint } from "./style-lint.ts";

const DEFAULTS = lintOptionsFromConfig({ adapter: { config: { get: () => ({ ...DEFAULT_SETTINGS }) } } });
/** Every rule off. */
const NONE = Object.fromEntries(Object.keys(DEFAULTS).map((key) => [key, 0])) as unknown as typeof DEFAULTS;

/**
 * The full stop counts as a word, so words(81) is one sentence that the messages call 81 字.
 */
const words = (count: number) => `${"灯".repeat(count - 1)}。`;
const repeat = (count: number, text: string) => text.repeat(count);

// Many rows come in pairs around a limit, which itself is still allowed. 26 adverbs of four
// characters and 896 words make 1000, hence 26.0 against 25; 25 adverbs pass. Speech includes its
// marks: 68 words and two marks are 70 of 100, and one word more gives 71%. In the row with the
// forgotten mark, the first line counts to its end (4), then come 32 and 33: 69 of 89 characters,
// about 77.5%, which the limits 77 and 78 enclose.
test.each<[string, string, Partial<typeof DEFAULTS>, string[]]>([
  [
    "crossed marks: the stray one, then the one left open",
    "“甲‘乙”丙’",
    { pairing: true },
    ["4 孤立的「”」，没有匹配的开符号", "0 「“」未闭合，缺少对应的「”」"],
  ],
  ["speech that goes on in the next paragraph", "“雨停了。\r\n　　“我走了。”", { pairing: true }, []],
  [
    "the same mark in the middle of a line",
    "“雨停了。\n他说“我走了。”",
    { pairing: true },
    ["0 「“」未闭合，缺少对应的「”」"],
  ],
  [
    "doubled characters and marks",
    "他的的书。。。他笑了……...等等………",
    { repetition: true },
    [
      "1 相邻重复字「的的」，疑似笔误",
      "4 重复标点「。。」",
      "12 连续英文句点应改为省略号「……」",
      "17 省略号应为「……」（两个 …）",
    ],
  ],
  [
    "correct Chinese that doubles a character",
    "的的确确，实实在在，不了了之。你现在在哪里？他对对方点了点头，为了了解，一把把长剑。",
    { repetition: true },
    [],
  ],
  [
    "26 adverbs in a thousand words",
    repeat(26, "慢慢地走") + words(896),
    { adverbPerKilo: 25 },
    ["0 本章「……地」副词结构约 26.0 处/千字（阈值 25），可适当删减"],
  ],
  ["25 of them, and places", repeat(25, "慢慢地走") + repeat(10, "这片大地上") + words(850), { adverbPerKilo: 25 }, []],
  [
    "exclamation marks of both widths",
    `走！走!${words(96)}`,
    { exclaimPerKilo: 8 },
    ["0 本章感叹号约 20.0 处/千字（阈值 8），注意节制"],
  ],
  ["one ellipsis of two signs", `走……${words(97)}`, { ellipsisPerKilo: 10 }, []],
  [
    "a long sentence behind a short one",
    `走。${words(81)}`,
    { longSentenceChars: 80 },
    ["2 该句 81 字，超过 80 字；若不是刻意的长描写，可精简或断句"],
  ],
  [
    "four long sentences after a short one",
    `走。${repeat(4, words(45))}`,
    { longRunChars: 45, longRunCount: 4 },
    ["2 连续 4 句均达到 45 字，节奏偏闷，可穿插短句"],
  ],
  ["three long sentences", repeat(3, words(45)), { longRunChars: 45, longRunCount: 4 }, []],
  [
    "six sentences of much the same length",
    words(30) + words(41) + repeat(4, words(33)),
    { monotoneRunCount: 6, monotoneSpreadChars: 12 },
    ["0 连续 6 句句长都在 30~41 字之间，缺少长短交替，可穿插短句"],
  ],
  ["six short ones", repeat(6, words(23)), { monotoneRunCount: 6, monotoneSpreadChars: 12 }, []],
  [
    "a long paragraph",
    `走。\n${repeat(11, words(30))}\n走。`,
    { longParagraphChars: 300 },
    ["3 该段 330 字，超过 300 字，可考虑拆段"],
  ],
  [
    "a long paragraph hides the sameness of its sentences",
    repeat(11, words(30)),
    { monotoneRunCount: 6, monotoneSpreadChars: 12, longParagraphChars: 300 },
    ["0 该段 330 字，超过 300 字，可考虑拆段"],
  ],
  ["speech within the limits", `“${words(68)}”${words(30)}`, { dialogueMaxPercent: 70, dialogueMinPercent: 15 }, []],
  [
    "too much speech",
    `“${words(69)}”${words(29)}`,
    { dialogueMaxPercent: 70 },
    ["0 本章对白占比约 71%（超过上限 70%），注意叙述与对白的平衡"],
  ],
  [
    "too little",
    words(100),
    { dialogueMinPercent: 15 },
    ["0 本章对白占比约 0%（低于下限 15%），重要信息尽量让角色说出来，别让叙述把台词的活干了"],
  ],
  [
    "speech that goes on in a new paragraph",
    `“那年冬天，我等了三天。\n　　“后来船来了。”\n他点头。“${words(20)}”`,
    { dialogueMinPercent: 85 },
    [],
  ],
  [
    "a forgotten mark hides no speech behind it",
    `“走吧。\n${words(20)}\n“${words(30)}”\n“他说‘${words(20)}’，还说“好”。”`,
    { dialogueMinPercent: 77, dialogueMaxPercent: 78 },
    [],
  ],
  ["speech between marks that nobody counts", `"走吧。"她说。\n${words(90)}`, { dialogueMinPercent: 15 }, []],
  [
    "such speech beside a name between others",
    `"走吧。"她说。"走。"\n${words(90)}“神医”`,
    { dialogueMinPercent: 15 },
    [],
  ],
  ["speech between two closing marks", `”走吧。”她说。\n${words(90)}`, { dialogueMinPercent: 15 }, []],
  [
    "a chapter half as long again as planned",
    words(4500),
    { wordCountOverPercent: 50, targetWordsPerChapter: 3000 },
    [],
  ],
  [
    "one word more",
    words(4501),
    { wordCountOverPercent: 50, targetWordsPerChapter: 3000 },
    ["0 本章约 4501 字，超出目标 3000 字的 50%（阈值 50%），可考虑拆章"],
  ],
])("%s", (_, content, options, expected) => {
  // The options of the row come last and so win over the zeros.
  const issues = runStyleLint({ index: 1, content }, { ...NONE, ...options });
  // The offset at which each line begins: the length of the lines before it with their line feeds,
  // plus one for the line feed just before it, which the first line lacks. A carriage return stays
  // part of its line, so offsets hold for both kinds of line ending.
  const starts = content.split("\n").map((_line, i, lines) => lines.slice(0, i).join("\n").length + (i ? 1 : 0));
  // The order of findings is compared as well; it follows the order of the rules and, within
  // pairing, puts the stray closing mark before the one left open.
  expect(
    issues.map(({ message, occurrences: [at] }) => `${(starts[at?.line ?? 0] ?? 0) + (at?.character ?? 0)} ${message}`),
  ).toEqual(expected);
});

test("ids say rule, chapter and place; the defaults find nothing in plain prose", () => {
  // Chapter 12, second line, second character: line and character count from 0, the chapter number
  // is taken as it is.
  expect(runStyleLint({ index: 12, content: "走。\n他的的书。" }, DEFAULTS)[0]?.id).toBe("lint:repetition:12:1:1");
  expect(runStyleLint({ index: 1, content: "他说：“走。”她点头。" }, DEFAULTS)).toEqual([]);
  // Blank text is turned away before any rule runs; otherwise rules about the whole chapter, such
  // as the least share of speech, would judge an empty page.
  expect(runStyleLint({ index: 1, content: " \n　" }, DEFAULTS)).toEqual([]);
});
