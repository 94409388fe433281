/*
 * Holds the dealing of volume recipes to fixed results and checks the request texts made from
 * them. The first tests plan whole books and compare functions, types and neighbours; the later
 * ones take recipes from such plans and render them for several genres and lengths. As recipes are
 * computed from position, genre and weights alone, the expected values can be written out
 * literally.
 */
import { expect, test } from "vitest";
import { renderActStructure, renderVolumeRecipe } from "./recipe-sections.ts";
import {
  planVolumeRecipes,
  renderRecipeSummaryLines,
  suggestVolumeCount,
  type VolumeRecipe,
} from "./volume-recipes.ts";

const lines = (recipes: VolumeRecipe[]) => renderRecipeSummaryLines(recipes).split("\n");

test("recipes of a book are dealt once and for all: another table or order would give every book others", () => {
  const recipes = planVolumeRecipes({ totalVolumes: 5 });
  expect(lines(recipes)).toEqual([
    "- 第1卷：入世｜规则｜旧城/出发地｜个人｜世界｜甜｜规则反用｜中段：目标替换",
    "- 第2卷：受挫｜对抗｜权力中心（王都/朝堂/总部）｜组织｜名｜爽｜身份揭露｜中段：新规则",
    "- 第3卷：反击｜揭秘｜禁忌之地（遗迹/禁地/深海）｜规则/制度｜信念｜诡｜绝境逃生｜中段：盟友背叛",
    "- 第4卷：决战｜关系｜旧日废墟｜自我/信念｜命｜悬｜真相｜中段：B 故事",
    "- 第5卷：收束｜资源｜组织内部（宗门/学院/军营/公司）｜个人｜关系｜暖｜当众翻盘｜中段：代价升级",
  ]);
  // The fields that the summary lines leave out. In the fifth volume 规则 has dropped out of the
  // earlier types, since only three volumes are looked back on.
  expect(
    recipes.map(({ subType, previousMainTypes, antiRoutine }) => [
      subType,
      previousMainTypes,
      antiRoutine.slice(0, 12),
    ]),
  ).toEqual([
    ["资源", [], "读者以为新盟友是助力，实"],
    ["成长", ["规则"], "读者以为真相在敌人手里，"],
    ["规则", ["规则", "对抗"], "读者以为内鬼是 A，实为"],
    ["揭秘", ["规则", "对抗", "揭秘"], "读者以为规则是限制，实际"],
    ["探索", ["对抗", "揭秘", "关系"], "读者以为卷末是决战，实际"],
  ]);
});

// NaN stands for an unknown length and gives three volumes; 0.5 is rounded down and raised to one,
// which is then the last. With twelve, volumes 3 and 4 both land on 受挫, so the fourth moves on to
// 反击.
test.each([
  [undefined, ["入世", "决战", "收束"]],
  [0.5, ["收束"]],
  [2, ["入世", "收束"]],
  [6, ["入世", "受挫", "反击", "换图", "决战", "收束"]],
  [12, ["入世", "扩张", "受挫", "反击", "受挫", "反击", "换图", "真相", "换图", "真相", "决战", "收束"]],
])("what the volumes of a book of %s are for", (totalVolumes, functions) =>
  expect(planVolumeRecipes({ totalVolumes: totalVolumes ?? Number.NaN }).map(({ fn }) => fn)).toEqual(functions),
);

test("in a long book neighbours differ, and no volume repeats an earlier one", () => {
  const recipes = planVolumeRecipes({ totalVolumes: 31, genre: "玄幻" });
  // 31 is cut to the limit of 30.
  expect(recipes).toHaveLength(30);
  for (const [at, recipe] of recipes.entries()) {
    // Undefined for the first volume, which therefore passes the comparisons with a neighbour.
    const previous = recipes[at - 1];
    expect(recipe.subType).not.toBe(recipe.mainType);
    expect(recipe.climax).not.toBe(previous?.climax);
    expect(recipe.midEngine).not.toBe(previous?.midEngine);
  }
  expect(new Set(recipes.map(({ mainType, stage, opponentTier }) => mainType + stage + opponentTier)).size).toBe(30);
});

test("what readers want comes earlier", () => {
  // 揭秘 and 关系 weigh the same and keep the order they had in the genre's rotation; types not named
  // weigh 0 and so come before 对抗. Eight volumes go through each type once.
  const weights = { 关系: 2, 揭秘: 2, 对抗: -4 };
  const types = planVolumeRecipes({ totalVolumes: 8, weights }).map(({ mainType }) => mainType);
  expect(types).toEqual(["揭秘", "关系", "规则", "资源", "探索", "成长", "日常", "对抗"]);
});

// 0 counts as 60 chapters. Up to 100 a volume takes ten, beyond that twenty, which is why 101
// chapters get fewer volumes than 100. 20 is raised to the least, 5000 cut to the most.
test.each([
  [0, 6],
  [20, 3],
  [100, 10],
  [101, 6],
  [150, 8],
  [5000, 12],
])("a book of %i chapters is planned in %i volumes", (chapters, volumes) =>
  expect(suggestVolumeCount(chapters)).toBe(volumes),
);

/**
 * The opening volume has no earlier types, the second has one, and the only volume of a book gets
 * the other note on its climax.
 */
const [OPENING, SECOND] = planVolumeRecipes({ totalVolumes: 2 }) as [VolumeRecipe, VolumeRecipe];
const [ONLY] = planVolumeRecipes({ totalVolumes: 1 }) as [VolumeRecipe];

test.each([
  [
    "a power fantasy of 9 chapters",
    OPENING,
    9,
    "玄幻",
    ["（本卷是开卷，无前卷类型限制）", "- 对手层级：个人（对手要换人", "本卷第 3、6 章附近各一次中爽；卷末大爽"],
  ],
  [
    "a later volume whose length is open",
    SECOND,
    undefined,
    "玄幻",
    ["（前卷已用主类型：规则——", "每 8~12 章一次中爽；"],
  ],
  [
    "a romance",
    OPENING,
    7,
    "甜宠",
    ["- 阻力层级：个人（换阻力来源", "每 2~3 章一次关系变化；每 8~12 章一次情绪高点；", "情感向按关系转折写"],
  ],
  ["a tale of rules", OPENING, undefined, "规则怪谈", ["- 节奏：每 2~4 章一次规则结算；卷末落在代价付清"]],
  ["a literary book", ONLY, 20, "严肃文学", ["全书只有一卷，按本卷收束即可", "不设兑现配额"]],
])("a recipe in the terms of %s", (_, recipe, count, genre, words) => {
  const text = renderVolumeRecipe(recipe, count, genre);
  expect(text.split("\n")).toHaveLength(11);
  // Comparing the missing words with an empty list makes a failure name them.
  expect(words.filter((word) => !text.includes(word))).toEqual([]);
});

test.each([
  [9, "玄幻", ["第 1~2 章", "第 3~5 章", "第 6~7 章", "第 8~9 章"], "第一次对抗失败"],
  [7, "甜宠", ["第 1~1/4 章", "第 1/4~1/2 章", "第 1/2~3/4 章", "第 3/4~卷末"], "关系落定或决裂"],
  [undefined, "科幻", ["第 1~1/4 章"], "卷末兑现本卷核心承诺"],
])("the acts of a volume of %s chapters, %s", (count, genre, ranges, words) => {
  const text = renderActStructure(count, genre);
  // The brackets belong to the match, so a range can't be found inside a longer one.
  expect(ranges.filter((range) => !text.includes(`（${range}）`))).toEqual([]);
  expect(text).toContain(words);
});
