/*
 * Checks how genre and directives together decide the rules for prose, chapters and outlines. The
 * table only counts lines, so a rule added to or dropped from a block changes its numbers; the
 * tests after it look at order and wording. Directives come from text through parseDirectives, so
 * the results depend on that parser too.
 */
import { expect, test } from "vitest";
import { parseDirectives } from "../premise-directives.ts";
import { composeChapterRules, composeOutlineRules, composeWritingRules } from "./compose-rules.ts";
import {
  emotionProfileSection,
  matchEmotionProfile,
  matchMechanismProfile,
  mechanismProfileSection,
} from "./genre-registers.ts";
import { PACING_OPENING_RULES, PACING_WRITING_RULES } from "./platform-rules.ts";
import { darkToneRules, noCpRuleLines, povDisciplineRule } from "./tone-and-viewpoint.ts";

// For 玄幻 the platform adds two lines to the prose (20 to 22) and one to the chapter (12 to 13).
// Directives beat the genre text: 黑暗玄幻 无CP with 有CP and 偏亮 falls back to the plain 玄幻 counts of
// 20, 12 and 19.
test.each([
  ["玄幻", "", [20, 12, 19]],
  ["玄幻", "平台：番茄", [22, 13, 19]],
  ["玄幻", "平台：番茄\n关系线：无CP\n明暗：偏暗", [27, 13, 23]],
  ["黑暗玄幻 无CP", "", [24, 12, 23]],
  ["黑暗玄幻 无CP", "关系线：有CP\n明暗：偏亮", [20, 12, 19]],
  ["灵异", "", [23, 13, 19]],
  ["严肃文学", "平台：番茄", [20, 10, 14]],
  ["甜宠", "关系线：无CP", [20, 11, 15]],
])("rule lines of 「%s」 with 「%s」 for prose, a chapter and an outline", (genre, text, counts) => {
  const options = { directives: parseDirectives(text) };
  const composed = [composeWritingRules, composeChapterRules, composeOutlineRules].map((compose) =>
    compose(genre, options),
  );
  expect(composed.map((rules) => rules.split("\n").length)).toEqual(counts);
});

test("what is special to the book comes last, where it overrules", () => {
  const options = { directives: parseDirectives("平台：番茄；关系线：无CP；明暗：偏暗") };
  // The order matters, since endsWith compares the joined text: dark tone first, then the missing
  // couple, then the platform.
  const special = [
    ...darkToneRules("dark", "fanqie"),
    ...noCpRuleLines({ id: "power" }, "no-cp"),
    ...PACING_WRITING_RULES.fanqie,
  ];
  expect(composeWritingRules("玄幻", options).endsWith(special.join("\n"))).toBe(true);
  expect(composeChapterRules("玄幻", options).endsWith(PACING_OPENING_RULES.fanqie.join("\n"))).toBe(true);
});

test("the register of a romance, which beats all other rules, does not bring love back into a book without it", () => {
  const romance = matchEmotionProfile("甜宠");
  const usual = emotionProfileSection(romance, "cp").split("\n");
  expect(usual[0]).toBe("## 题材口径（现代言情：情感驱动；与角色说明里的通用网文准则冲突时以本节为准）");
  expect(usual).toHaveLength(6);
  const withoutCouple = emotionProfileSection(romance, "no-cp").split("\n");
  // The usual six lines stay untouched, and the line about the missing couple follows them.
  expect(withoutCouple.slice(0, 6)).toEqual(usual);
  expect(withoutCouple.slice(6)).toEqual([expect.stringMatching(/^- 本书没有 CP/)]);
  // A genre that gets no such section gets no loose line about the missing couple either.
  expect(emotionProfileSection(matchEmotionProfile("玄幻"), "no-cp")).toBe("");
});

test("the mechanism section is ready to stand in a list of lines", () => {
  // This section is a list that brings its own empty line, unlike the emotion section, which is
  // one string.
  const [gap, heading, ...rules] = mechanismProfileSection(matchMechanismProfile("职场"));
  expect([gap, heading]).toEqual(["", "## 题材口径（现实 / 职场·校园·竞技：机制是能力与处境）"]);
  expect(rules.every((rule) => rule.startsWith("- "))).toBe(true);
  expect(mechanismProfileSection(matchMechanismProfile(""))).toEqual([]);
});

test("a viewpoint gets the rule it needs", () => {
  const limited = povDisciplineRule("第一人称", "power");
  const ensemble = povDisciplineRule("第一人称", "ensemble");
  const omniscient = povDisciplineRule("上帝视角", "ensemble");
  // With undefined in the set, a size of 4 proves both that the three rules differ and that none
  // of them is missing.
  expect(new Set([limited, ensemble, omniscient, undefined]).size).toBe(4);
  // Naming 全知 is not enough for the omniscient rule: a viewpoint that mostly follows the lead is
  // held to the limited one.
  expect(povDisciplineRule("全知，多数时候跟随主角", "power")).toBe(limited);
  // A bare third person does not say how much the narrator knows, and it gets no rule, just like
  // an empty viewpoint.
  expect(povDisciplineRule("第三人称", "power")).toBeUndefined();
  expect(povDisciplineRule("", "power")).toBeUndefined();
});
