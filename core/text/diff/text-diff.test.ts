/*
 * Checks the whole way from two texts to displayed rows: line splitting, matching, pairing of
 * changed lines and marking within them. Short cases are compared as compact strings built by
 * `patch`; the later tests look at rows and stats directly, since `patch` drops line numbers and
 * counts. The last two use long texts, where the exact table gives way to trimming and cheaper
 * matching.
 */
import { expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import type { DiffRow, DiffSegment } from "./diff-types.ts";
import { diffText } from "./text-diff.ts";

/** Rows as a patch reads: " 甲", "-乙", "+丙", and a changed line as "~他走进了书[-间-][+房+]。". */
function patch(baseline: string, modified: string): string[] {
  return diffText(baseline, modified).rows.map(show);
}

/**
 * There is no default: the cases cover the four kinds of `DiffRow`, so a fifth kind needs its own
 * case here.
 */
function show(row: DiffRow): string {
  switch (row.kind) {
    case "context":
      return ` ${row.text}`;
    case "add":
      return `+${row.text}`;
    case "delete":
      return `-${row.text}`;
    // Both sides are printed in full, old before the arrow and new after it, so an expectation
    // also shows which text each side keeps.
    case "change":
      return `~${segments(row.before)} → ${segments(row.after)}`;
  }
}

/**
 * Neighbouring segments of one kind arrive merged, so one pair of brackets spans a whole run of
 * changed tokens.
 */
function segments(list: readonly DiffSegment[]): string {
  return list.map((segment) => (segment.kind === "equal" ? segment.text : `[${segment.text}]`)).join("");
}

// For the swapped lines both ways keep one line. The walk back through the table prefers a
// deletion on a tie, so it drops the old B first and keeps A; reversed, that reads insert B, keep
// A, delete B.
test.each([
  ["two empty texts", "", "", []],
  ["a last line break is no line", "甲\n", "甲", [" 甲"]],
  ["line endings are no change", "甲\r\n乙\r\n", "甲\n乙", [" 甲", " 乙"]],
  ["an empty line between two lines is one", "甲\n\n乙", "甲\n乙", [" 甲", "-", " 乙"]],
  ["one word of a line", "他走进了房间。", "他走进了书房。", ["~他走进了房[间]。 → 他走进了[书]房。"]],
  ["a number is one word", "第12章 2023年", "第12章 2024年", ["~第12章 [2023]年 → 第12章 [2024]年"]],
  ["white space alone marks nothing", "夜 深了", "夜深了", ["~夜 深了 → 夜深了"]],
  ["a shared full stop makes no pair", "好。", "行。", ["-好。", "+行。"]],
  ["a blank line is never half of a pair", "甲甲甲\n\n", "甲甲乙", ["~甲甲[甲] → 甲甲[乙]", "-"]],
  ["swapped lines", "A\nB", "B\nA", ["+B", " A", "-B"]],
  ["a character outside the basic plane stays whole", "他叫𠮷野。", "他叫𠮶野。", ["~他叫[𠮷]野。 → 他叫[𠮶]野。"]],
  [
    "each line finds its own new version",
    "林青推开了门，外面下着雨。\n她没有说话。",
    "林青推开了门，外面下着雪。\n风很大。\n她没有再说话。",
    ["~林青推开了门，外面下着[雨]。 → 林青推开了门，外面下着[雪]。", "+风很大。", "~她没有说话。 → 她没有[再]说话。"],
  ],
])("%s", (_, baseline, modified, expected) => expect(patch(baseline, modified)).toEqual(expected));

test("lines are numbered on their own side, and words are counted without white space", () => {
  const { rows, stats } = diffText("第一行\n旧的一句话。\n末行", "第一行\n新的一句话。\n 多 一 行 \n末行");
  expect(rows.map((row) => [row.oldLine, row.newLine])).toEqual([
    [1, 1],
    [2, 2],
    [null, 3],
    [3, 4],
  ]);
  // The added words are 新 in the changed line and the three characters of 多一行, whose blanks don't
  // count; the deleted one is 旧. The 5 characters that the changed line keeps count on neither
  // side.
  expect(stats).toEqual({ addedWords: 4, deletedWords: 1, addedLines: 1, deletedLines: 0, changedLines: 1 });
});

test("a rewrite with too many possible pairs is shown as old text, then new text", () => {
  // Each line differs from its counterpart in one character, yet no two are equal, so all 40 fall
  // into one hunk with 20 × 20 = 400 possible pairs.
  const version = (word: string) => Array.from({ length: 20 }, (_, i) => `他说他${word}第${i}次。`).join("\n");
  const kinds = diffText(version("来"), version("去")).rows.map((row) => row.kind);
  expect(kinds).toEqual([...Array(20).fill("delete"), ...Array(20).fill("add")]);
});

test("the joined segments of a changed line give both lines exactly", () => {
  // Blanks before the first token belong to it and blanks at the end to the last, so equal
  // segments can differ in text between the sides. Each side must therefore be cut from its own
  // line.
  const old = "　　他 said: “走吧” —— 2.5 里路　。 ";
  const next = "　他 said : “走 罢” —— 3.5 里路。";
  const [row] = diffText(old, next).rows;
  // The throw narrows the row to a change, which alone has `before` and `after`.
  if (row?.kind !== "change") throw new Error("not paired");
  expect(row.before.map((part) => part.text).join("")).toBe(old);
  expect(row.after.map((part) => part.text).join("")).toBe(next);
});

test("a chapter that leaves a long outline takes no line of the others along", () => {
  const chapter = (number: number) => [`### 第${number}章`, "细度：细纲", "", `第${number}场戏。`, ""];
  const chapters = Array.from({ length: 500 }, (_, at) => chapter(at + 1));
  // The texts have 2499 and 2494 lines, so the table would need 2500 × 2495 = 6,237,500 cells,
  // above the limit of 4,000,000. Trimming takes 500 equal lines from the start and 1994 from the
  // end, which leaves the 5 lines of chapter 101 against nothing.
  const { rows, stats } = diffText(chapters.flat().join("\n"), chapters.toSpliced(100, 1).flat().join("\n"));
  expect(stats).toMatchObject({ addedLines: 0, deletedLines: 5, changedLines: 0 });
  expect(rows.filter(({ kind }) => kind === "delete").map(({ oldLine }) => oldLine)).toEqual([501, 502, 503, 504, 505]);
});

test("long documents are compared in time", async () => {
  // The running number makes every line unique within an outline, and another tone makes every
  // line differ between two outlines.
  const outline = (lines: number, tone: string) =>
    Array.from(
      { length: lines },
      (_, i) => `第${i}场：主角${tone}，${"天地玄黄宇宙洪荒"[i % 8]}字号的代价是${i * 7}两银子。`,
    );
  const book = outline(20_000, "发现了密信");
  // Equal lines at both ends are trimmed first, so only 3 old lines against 2 new ones are left to
  // compare.
  const chapterChanged = book.toSpliced(9001, 3, "主角改走水路。", "船家认得他。");
  const compare = (baseline: string[], modified: string[]) => diffText(baseline.join("\n"), modified.join("\n"));
  expect(compare(book, chapterChanged).stats).toMatchObject({ addedLines: 2, deletedLines: 3 });
  expect(await cpuTime(() => compare(book, chapterChanged))).toBeLessThan(500);
  // Nothing can be trimmed or matched here, so all 20,000 old lines and all 20,000 new ones end up
  // in a single hunk.
  expect(await cpuTime(() => compare(book, outline(20_000, "毁掉了渡船")))).toBeLessThan(3000);
  // As many lines as the exact comparison takes, none of them kept.
  const [old, next] = [outline(1990, "发现了密信"), outline(1990, "毁掉了渡船")];
  // 1991 × 1991 is 3,964,081 cells, just within the limit of 4,000,000, so the full table is
  // filled.
  expect(await cpuTime(() => compare(old, next))).toBeLessThan(3000);
});
