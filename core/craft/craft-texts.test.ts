/** What other code and other prompts rely on in the rule texts. The wording around it is free. */
import { expect, test } from "vitest";
import { payoffDefinition } from "./genre/genre-terms.ts";
import { PLOT_TYPES } from "./plot/plot-types.ts";
import { parseDirectives } from "./premise-directives.ts";
import { CHAPTER_PROFILES, type ChapterProfile, NO_CP_PROFILE } from "./rules/chapter-profiles.ts";
import { composeChapterRules, composeOutlineRules, composeWritingRules } from "./rules/compose-rules.ts";
import { EMOTION_GENRE_PROFILES, MECHANISM_GENRE_PROFILES } from "./rules/genre-registers.ts";
import {
  chapterEndRule,
  chapterOpeningRule,
  PACING_OPENING_RULES,
  PACING_WRITING_RULES,
} from "./rules/platform-rules.ts";
import {
  CHAPTER_CRAFT_RULES,
  CHAPTER_HOOK_RULE,
  CORE_WRITING_RULES,
  GENERAL_CRAFT_RULES,
  OUTLINE_CLOSING_RULES,
  OUTLINE_CRAFT_RULES,
  OUTLINE_HOOK_RULE,
} from "./rules/shared-rules.ts";
import { darkToneRules, noCpRuleLines, povDisciplineRule } from "./rules/tone-and-viewpoint.ts";

const { power, emotion, suspense, infinite, folk, ensemble, history, literary, scifi, realistic } = CHAPTER_PROFILES;
const PROFILES = [...Object.values(CHAPTER_PROFILES), NO_CP_PROFILE];

const PAYOFF_TYPES = ["打脸", "升级", "收获", "装逼", "逆袭", "揭秘", "情感", "智斗"];
const NO_RATIO = "40%/20%";

type TextGroup = [name: string, lines: readonly (string | undefined)[], count: number, words?: readonly string[]];

const BULLETS: TextGroup[] = [
  ["chapter hook", [CHAPTER_HOOK_RULE], 1, ["七成"]],
  ["outline hook, in the words of the hook types", [OUTLINE_HOOK_RULE], 1, ["决定将做", "关系裂变"]],
  ["core", CORE_WRITING_RULES, 3],
  ["general", GENERAL_CRAFT_RULES, 16],
  ["chapter craft", CHAPTER_CRAFT_RULES, 7],
  ["outline craft", OUTLINE_CRAFT_RULES, 8],
  ["outline closing", OUTLINE_CLOSING_RULES, 2],
  ["harvest", PROFILES.map(({ harvest }) => harvest), 11],
  ["power, chapter", power.chapter, 5],
  ["power, outline", power.outline, 9, ["40%", "20%", "2~3 章", "8~12 章", ...PLOT_TYPES, ...PAYOFF_TYPES]],
  ["emotion, chapter", emotion.chapter, 4],
  ["emotion, outline", emotion.outline, 5, ["2~3 章", "3~5 章", NO_RATIO]],
  ["no CP, chapter", NO_CP_PROFILE.chapter, 4],
  ["no CP, outline", NO_CP_PROFILE.outline, 5, ["2~3 章", "3~5 章", NO_RATIO]],
  ["suspense, chapter", suspense.chapter, 4],
  ["suspense, outline", suspense.outline, 7, ["2~4 章", "4~6 章", NO_RATIO]],
  ["infinite, chapter", infinite.chapter, 5],
  ["infinite, outline", infinite.outline, 5, ["副本", "结算"]],
  ["folk, chapter", folk.chapter, 6, ["起尸", "问米", "赶尸", "捞尸", "破煞", "还愿"]],
  ["folk, outline", folk.outline, 6, ["2~4 章", "3~5 章"]],
  ["ensemble, chapter", ensemble.chapter, 6],
  ["ensemble, outline", ensemble.outline, 6, ["3~5 章", NO_RATIO]],
  ["history, chapter", history.chapter, 4],
  ["history, outline", history.outline, 6, ["2~4 章", "4~6 章"]],
  ["literary, chapter", literary.chapter, 3],
  ["literary, outline", literary.outline, 4],
  ["scifi, chapter", scifi.chapter, 4],
  ["scifi, outline", scifi.outline, 5, ["2~4 章", "4~6 章"]],
  ["realistic, chapter", realistic.chapter, 4],
  ["realistic, outline", realistic.outline, 5, ["2~3 章", "3~5 章", NO_RATIO]],
  ["dark tone on 番茄", darkToneRules("dark", "fanqie"), 4],
  ["dark tone elsewhere", darkToneRules("dark", "qidian"), 3],
  ["no CP in another genre", noCpRuleLines(power, "no-cp"), 1],
  ["番茄, prose", PACING_WRITING_RULES.fanqie, 2, ["15%~20%", "15~25 字"]],
  ["起点, prose", PACING_WRITING_RULES.qidian, 1],
  ["番茄, opening", PACING_OPENING_RULES.fanqie, 1, ["300 字"]],
  ["起点, opening", PACING_OPENING_RULES.qidian, 1],
  ["番茄, chapter opening", [chapterOpeningRule("fanqie", 1)], 1, ["300 字"]],
  ["起点, chapter openings", [chapterOpeningRule("qidian", 1), chapterOpeningRule("qidian", 2)], 2],
  ["番茄, chapter end", [chapterEndRule("fanqie")], 1, ["动作收尾／对白收尾／悬念收尾／新目标收尾"]],
  ["起点, chapter end", [chapterEndRule("qidian")], 1],
  [
    "viewpoint, beside the chapter's section on who knows what",
    [povDisciplineRule("限知", "power")],
    1,
    ["本章知情边界"],
  ],
];

test.each(BULLETS)("rule lines: %s", (_, lines, count, words = []) => {
  expect(lines).toHaveLength(count);
  for (const line of lines) expect(line).toMatch(/^- \S.*$/);
  for (const word of words) expect(lines.join("\n")).toContain(word);
});

const REGISTERS: TextGroup[] = [
  ...Object.values(EMOTION_GENRE_PROFILES).map(({ label, rules }): TextGroup => [label, rules, 5, ["2~3 章"]]),
  ...Object.values(MECHANISM_GENRE_PROFILES).map(
    ({ id, label, rules }): TextGroup => [label, rules, id === "xianxia" ? 5 : 4],
  ),
];

test.each(REGISTERS)("register, its bullets added by the section: %s", (_, rules, count, words = []) => {
  expect(rules).toHaveLength(count);
  for (const rule of rules) expect(rule).toMatch(/^[^-\s].*$/);
  for (const word of words) expect(rules.join("\n")).toContain(word);
});

test.each([
  ["甜宠", ["爽点", "低谷"]],
  ["悬疑", ["爽点", "低谷"]],
  ["规则怪谈", ["爽点", "低谷"]],
  ["民俗", ["爽点", "低谷"]],
  ["群像", ["爽点", "低谷"]],
  ["历史", ["爽点", "低谷"]],
  ["科幻", ["爽点", "低谷"]],
  ["职场", ["爽点", "低谷"]],
  ["严肃文学", ["爽点"]],
])(
  "a model copies the marks of the payoff definition into beat lines, where only these two count: %s",
  (genre, marks) => {
    const definition = payoffDefinition(genre) ?? "";
    expect([...definition.matchAll(/「(.+?)」/g)].map(([, mark]) => mark)).toEqual(marks);
    expect(definition).toMatch(/^[^-\s][^。]*。$/);
  },
);

test("every profile but the literary one opens with the hook", () => {
  const opensWithHook = ({ chapter, outline }: ChapterProfile) =>
    chapter[0] === CHAPTER_HOOK_RULE && outline[0] === OUTLINE_HOOK_RULE;
  expect(PROFILES.filter((profile) => !opensWithHook(profile))).toEqual([literary]);
  expect([...literary.chapter, ...literary.outline].join()).not.toContain("钩子");
});

test.each([
  ["玄幻", "平台：番茄"],
  ["甜宠", "关系线：无CP"],
  ["严肃文学", ""],
  ["群像", "平台：起点"],
  ["黑暗玄幻 无CP", "平台：番茄"],
])("no prompt says a thing twice, nor more than it must: %s %s", (genre, text) => {
  const options = { directives: parseDirectives(text) };
  const chapter = `${composeWritingRules(genre, options)}\n${composeChapterRules(genre, options)}`;
  for (const prompt of [chapter, composeOutlineRules(genre, options)]) {
    const lines = prompt.split("\n");
    expect(new Set(lines).size).toBe(lines.length);
    // The author pays for them with every chapter.
    expect(prompt.length).toBeLessThan(2500);
  }
});
