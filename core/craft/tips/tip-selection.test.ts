import { expect, test } from "vitest";
import { selectChapterCraftTips, selectSceneCraftTips, tipMatchesGenre } from "./tip-selection.ts";
import type { CraftTip } from "./tip-source.ts";

const GENERAL = ["character-driven", "empathy", "narrative-craft", "three-senses"];
const ids = ({ picked }: { picked: readonly CraftTip[] }) => picked.map(({ id }) => id);

test.each([
  [
    "a shorter tip takes the room that a longer one has not",
    12,
    "伏笔回收",
    "揭晓真相的高潮转折，伏笔回收",
    ["foreshadow-payoff", "plot-design", "character-driven", "empathy", "three-senses"],
  ],
  [
    "the first chapter calls its own tips",
    1,
    "雨夜",
    "他回到老宅",
    ["hit-formula", "opening", "character-driven", "empathy", "narrative-craft"],
  ],
  ["a plan without trigger words gets the general tips", 2, "雨夜", "他回到老宅", GENERAL],
  ["one word is a coincidence", 2, "雨夜", "埋下一坛酒", GENERAL],
  [
    "equal weights keep the library's order",
    9,
    "决战",
    "高潮迭起的大战，遭到围攻，局势反转",
    ["plot-design", "setpiece-lead", "character-driven", "empathy", "narrative-craft"],
  ],
])("%s", (_, index, title, summary, expected) => {
  expect(ids(selectChapterCraftTips({ index, title, summary }))).toEqual(expected);
});

test("fight tips go to books that fight", () => {
  const chapter = { index: 20, title: "对决", summary: "两人在山门交手，随后陷入围攻" };
  expect(ids(selectChapterCraftTips(chapter, { genre: "玄幻" })).slice(0, 2)).toEqual([
    "combat-concrete",
    "fight-prep",
  ]);
  expect(ids(selectChapterCraftTips(chapter, { genre: "都市言情" }))).toEqual(GENERAL);
});

test.each([
  ["都市言情", ["言情", "年代"], true],
  ["都市言情", ["玄幻仙侠"], false],
  ["民国年代·都市", ["言情", "年代"], true],
  ["年代文", ["玄幻仙侠"], true],
  ["都市", [], true],
])("a 「%s」 book and a tip for %j: %s", (genre, genres, expected) => {
  expect(tipMatchesGenre({ genres }, genre)).toBe(expected);
});

test("a section shows each tip with its tag and title, and never grows past its budget", () => {
  const tip = (id: string, length: number): CraftTip => {
    return { id, title: id, tag: "素材", triggers: ["甲", "乙"], genres: [], body: "文".repeat(length) };
  };
  const extraTips = [tip("a", 800), tip("b", 800), tip("c", 800), tip("d", 20)];
  const { section, picked } = selectChapterCraftTips(
    { index: 3, title: "甲乙", summary: "" },
    { extraTips, disabledIds: GENERAL },
  );
  expect(picked).toEqual([extraTips[0], extraTips[1], extraTips[3]]);
  expect(section.length).toBeLessThanOrEqual(2000);
  expect(section.split("\n").slice(0, 2)).toEqual([
    "## 本章可参照的写作技巧（融入叙事，不要把条目名写进正文）",
    `- 【素材】a：${"文".repeat(800)}`,
  ]);
});

test("each kind of task has its list, less what the author switched off", () => {
  const outline = ["plot-design", "core-emotion", "foreshadow-plant", "three-senses", "multiline"];
  expect(ids(selectSceneCraftTips("outline"))).toEqual(outline);
  expect(ids(selectSceneCraftTips("outline", { disabledIds: ["plot-design"] }))).toEqual(outline.slice(1));
  expect(ids(selectSceneCraftTips("review"))).toEqual([
    "alive-text",
    "human-voice",
    "style-economy",
    "show-dont-tell",
    "dialogue",
  ]);
});
