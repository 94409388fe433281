/** The lengths decide how many tips share a section of 2,000 characters: a body may miss its own by 2%. */
import { expect, test } from "vitest";
import { loadCraftTips } from "./tip-library.ts";

// file name without ".md", tag, characters of the body
const TIPS: readonly (readonly [id: string, tag: string, length: number])[] = [
  ["alive-text", "审校", 292],
  ["buildup", "铺垫", 183],
  ["character-driven", "通用", 311],
  ["combat-concrete", "打斗", 279],
  ["core-emotion", "情感", 262],
  ["dialogue", "审校", 235],
  ["emotion-line", "情感", 307],
  ["empathy", "通用", 375],
  ["ensemble", "描写", 144],
  ["fight-prep", "打斗", 178],
  ["foreshadow-payoff", "伏笔收", 454],
  ["foreshadow-plant", "伏笔埋", 299],
  ["hit-formula", "爆款", 386],
  ["human-voice", "审校", 371],
  ["max-level-lead", "爽点", 282],
  ["multiline", "多线", 373],
  ["narrative-craft", "通用", 395],
  ["opening", "开篇", 279],
  ["pacing", "铺垫", 179],
  ["plot-design", "高潮", 474],
  ["pov-switch", "视角", 244],
  ["pov-transition", "视角", 343],
  ["reader-thinking", "铺垫", 252],
  ["setpiece-lead", "高潮", 285],
  ["show-dont-tell", "审校", 238],
  ["style-economy", "审校", 271],
  ["ten-donts", "审校", 233],
  ["three-senses", "通用", 212],
  ["time-transitions", "过渡", 288],
  ["transition-chapters", "过渡", 239],
  ["transitions", "审校", 382],
  ["villain-craft", "反派", 259],
  ["villains", "反派", 313],
  ["worldbuilding-design", "世界观", 285],
  ["worldbuilding", "世界观", 214],
];

// The library sorts whole paths, ".md" included, so worldbuilding-design comes before
// worldbuilding: "-" sorts before ".". A new tip needs its row at the place that this order gives
// it.
test("the library holds these tips, in this order, each with its tag", () => {
  expect(loadCraftTips().map(({ id, tag }) => [id, tag])).toEqual(TIPS.map(([id, tag]) => [id, tag]));
});

test.each(TIPS)("%s keeps to its length", (id, _, length) => {
  // A tip that is missing counts as length 0 and fails below, since it is off by its full length.
  const written = loadCraftTips().find((tip) => tip.id === id)?.body.length ?? 0;
  // The margin grows with the tip: 474 characters allow 9 either way, so 465 to 483, while 144
  // allow 2, so 142 to 146. When a text is rewritten on purpose, its number in the table has to
  // follow.
  expect(Math.abs(written - length)).toBeLessThanOrEqual(length * 0.02);
});
