/*
 * Checks that the texts which come with the program fit the code that reads them: genre templates,
 * craft tips, style samples and word lists. The table of templates drives two tests, one for the
 * order of the paths and one that parses a template and feeds its own genre and viewpoint lines
 * back into the matching functions, so that wording and matching can't drift apart. A second table
 * does the like for the word lists, with their headers and summaries.
 */
import { expect, test } from "vitest";
import { materialSummary, parseMaterialHeader } from "../../../src/platform/book/materials.ts";
import { parseGenreTemplate } from "../../project/bible/genre-template.ts";
import { detectDarkTone, detectNoCp, emotionGenreOf, isRealisticSetting } from "../genre/genre-matching.ts";
import { resolveChapterProfile } from "../rules/chapter-profiles.ts";
import { povDisciplineRule } from "../rules/tone-and-viewpoint.ts";
import { styleSampleFor } from "../style/style-samples.ts";
import { loadCraftTips } from "../tips/tip-library.ts";
import { GENRE_TEMPLATES } from "./genre-templates.ts";
import { WORD_LISTS } from "./word-lists.ts";

/**
 * World sections in the order in which a template has them. The keys are compared as a list, so a
 * section that moves fails the test as much as one that is gone.
 */
const FANTASY_WORLD = ["力量体系", "主要势力", "地理"];
const ROMANCE_WORLD = ["时代背景", "社会规则", "关系网络", "主要场景"];

// The genre field is matched by the words in it, so an example too many makes it another genre.
const templates = [
  ["xuanhuan", "玄幻修仙", "power", undefined, undefined, FANTASY_WORLD],
  ["dushi", "都市异能", "power", undefined, undefined, FANTASY_WORLD],
  ["xihuan", "西幻", "power", undefined, undefined, FANTASY_WORLD],
  ["wuxianliu", "无限流 · 系统流", "infinite", undefined, undefined, FANTASY_WORLD],
  ["yanqing", "现代言情", "emotion", "romance", "卖点（情感钩子）", ROMANCE_WORLD],
  ["yanqing-emotion", "现代言情 · 情感流", "emotion", "romance", "卖点（情感钩子）", ROMANCE_WORLD],
  ["niandai", "年代文", "emotion", "era", "卖点（核心卖点）", ["时代背景", "制度规则", "家庭与集体", "地域场景"]],
  [
    "guyan",
    "古代言情",
    "emotion",
    "period-romance",
    "卖点（核心卖点）",
    ["朝代背景", "礼制与门第", "家族与派系", "地理"],
  ],
] as const;

test("speech stands in the marks that our readers' platforms print; the word lists have their own", () => {
  const samples = ["玄幻", "甜宠", "悬疑", "严肃文学"].map((genre) => styleSampleFor(genre).text);
  // The word lists stay out of this collection, since they may print the corner marks: one summary
  // below begins with 「嗯。」.
  const texts = [...GENRE_TEMPLATES.map(({ text }) => text), ...loadCraftTips().map(({ body }) => body), ...samples];
  expect(texts.filter((text) => /[「」]/.test(text))).toEqual([]);
});

test("the templates come in the order in which they are offered", () => {
  expect(GENRE_TEMPLATES.map(({ path }) => path)).toEqual(templates.map(([file]) => `templates/${file}.md`));
});

test.each(templates)("template %s: %s", (file, name, profile, emotion, hookTitle, world) => {
  // A path that isn't found gives an empty text, so the destructuring itself doesn't throw.
  const { text = "" } = GENRE_TEMPLATES.find(({ path }) => path === `templates/${file}.md`) ?? {};
  const template = parseGenreTemplate(text);
  expect(template).toMatchObject({ name, blurb: expect.stringMatching(/。$/) });
  const { premise = {}, premiseTitles, openingBeats = [] } = template ?? {};
  expect(Object.keys(premise)).toEqual(["genre", "conflict", "hook", "audience", "tone", "pov"]);
  expect(premiseTitles).toEqual(hookTitle ? { hook: hookTitle } : {});
  expect([...(template?.world.keys() ?? [])]).toEqual(world);
  // Six characters hold just the label, as in "第 1 章：". All beats are mapped, so a fourth one
  // would fail too.
  expect(openingBeats.map((beat) => beat.slice(0, 6))).toEqual(["第 1 章：", "第 2 章：", "第 3 章："]);

  expect(resolveChapterProfile(premise.genre).id).toBe(profile);
  expect(emotionGenreOf(premise.genre)).toBe(emotion);
  // Modern romance and era novels count as realistic; period romance doesn't, though it has an
  // emotion genre too.
  expect(isRealisticSetting(premise.genre)).toBe(emotion === "romance" || emotion === "era");
  expect([detectNoCp(premise.genre), detectDarkTone(premise.genre)]).toEqual([undefined, undefined]);
  expect(povDisciplineRule(premise.pov, profile)).toBeDefined();
});

test.each([
  ["打斗动词", [], "拳脚：直捣"],
  ["对话语气词", [], "应答：「嗯。」"],
  ["场景氛围词", [], "视觉：檐口"],
  ["视线词", ["视线", "目光", "对视", "打量", "凝视", "注视"], "快扫（不在意/警觉）："],
  ["回答方式词", ["回答", "问答", "追问", "盘问", "质问", "答复", "应答"], "干脆利落（爽快/认可）："],
  ["眼底情绪词", ["眼神", "眼底", "眸光", "眸色", "目光"], "动作版·有过程："],
  ["笑意词", ["冷笑", "嗤笑", "讥笑", "笑容", "笑意", "失笑"], "极淡·藏情绪："],
])("word list %s is listed by its first words and injected by its triggers", (name, triggers, summary) => {
  const { text = "" } = WORD_LISTS.find(({ path }) => path === `${name}.md`) ?? {};
  expect(text.startsWith(`# ${name}\n`)).toBe(true);
  expect(parseMaterialHeader(text)).toEqual({ category: "词表", triggers });
  // Only the beginning is pinned, so words further down a list can change without touching this
  // table.
  expect(materialSummary(text).startsWith(summary)).toBe(true);
});
