/**
 * Deals every volume of a book a recipe of its own, so that none is the one before it with a stronger enemy. Nothing is
 * left to chance: the same genre, length and wishes always give the same recipes, and nothing has to be stored.
 */
import { PLOT_TYPES, type PlotType, type PlotWeights, plotTypeOffset } from "./plot-types.ts";

export interface VolumeRecipe {
  volumeNo: number;
  totalVolumes: number;
  /** What the volume is for in the book. */
  fn: string;
  mainType: PlotType;
  subType: PlotType;
  stage: string;
  opponentTier: string;
  stakes: string;
  tone: string;
  /** How the volume ends. */
  climax: string;
  /** What keeps its middle from sagging. */
  midEngine: string;
  antiRoutine: string;
  /** Of up to three volumes before this one, in their order. */
  previousMainTypes: PlotType[];
}

/** More volumes than these are planned without recipes. */
export const MAX_RECIPES = 30;
const DEFAULT_VOLUMES = 3;
const COMPARED_VOLUMES = 3;
const UNIQUENESS_ATTEMPTS = 40;

const FIRST_FUNCTION = "入世";
const SHOWDOWN_FUNCTION = "决战";
const LAST_FUNCTION = "收束";

// Recipes are dealt by position: an entry more, or another order, gives every book other recipes.
const MIDDLE_FUNCTIONS = ["扩张", "受挫", "反击", "换图", "真相"];
const STAGES = [
  "旧城/出发地",
  "新城市/新地图",
  "组织内部（宗门/学院/军营/公司）",
  "权力中心（王都/朝堂/总部）",
  "边缘地带（边境/贫民区/荒野）",
  "交易场（拍卖/黑市/商路）",
  "禁忌之地（遗迹/禁地/深海）",
  "敌方腹地",
  "异域/海外",
  "旧日废墟",
];
const OPPONENT_TIERS = ["个人", "组织", "规则/制度", "自我/信念"];
const STAKES = ["命", "名", "关系", "信念", "世界"];
const TONES = ["燃", "爽", "悬", "虐", "甜", "诡", "暖"];
const CLIMAXES = ["当众翻盘", "身份揭露", "牺牲", "真相", "规则反用", "势力洗牌", "绝境逃生", "主动放弃"];
const MID_ENGINES = ["B 故事", "新规则", "代价升级", "盟友背叛", "目标替换"];
const ANTI_ROUTINES = [
  "读者以为内鬼是 A，实为 B；本卷第 2 章已埋 B 的异常",
  "读者以为主角要赢，实际先输掉最在意的东西，再用它换回更大的局",
  "读者以为新盟友是助力，实际是带着旧账来的第三方",
  "读者以为规则是限制，实际是主角唯一能反用的武器",
  "读者以为反派要杀主角，实际要的是主角替他完成一件事",
  "读者以为真相在敌人手里，实际在主角自己遗忘的过去里",
  "读者以为卷末是决战，实际决战在下一卷开场，本卷以撤退或交易收束",
  "读者以为主角在救人，实际在确认对方是否值得救",
];

interface RecipeRequest {
  totalVolumes: number;
  genre?: string;
  /** What readers liked comes earlier. */
  weights?: PlotWeights;
}

export function planVolumeRecipes({ totalVolumes, genre = "", weights = {} }: RecipeRequest): VolumeRecipe[] {
  const count = Number.isFinite(totalVolumes) ? clamp(Math.floor(totalVolumes), 1, MAX_RECIPES) : DEFAULT_VOLUMES;
  const seed = plotTypeOffset(genre);
  const weightOf = (type: PlotType) => weights[type] ?? 0;
  // Each genre begins elsewhere; what readers liked comes before that, or a book might open with what they can't stand.
  const types = [...PLOT_TYPES.slice(seed), ...PLOT_TYPES.slice(0, seed)].sort((a, b) => weightOf(b) - weightOf(a));

  const recipes: VolumeRecipe[] = [];
  for (let volumeNo = 1; volumeNo <= count; volumeNo++) {
    const previous = recipes.at(-1);
    const main = (volumeNo - 1) % types.length;
    const sub = (main + 3 + volumeNo) % types.length;
    const mainType = entryAt(types, main);
    let stage = unlike(STAGES, 3 * volumeNo + seed, previous?.stage);
    let tier = unlike(OPPONENT_TIERS, 5 * volumeNo + seed, previous?.opponentTier);
    const isTaken = () =>
      recipes.some(
        (recipe) =>
          recipe.mainType === mainType &&
          recipe.stage === entryAt(STAGES, stage) &&
          recipe.opponentTier === entryAt(OPPONENT_TIERS, tier),
      );
    for (let attempt = 1; attempt <= UNIQUENESS_ATTEMPTS && isTaken(); attempt++) {
      stage += 1;
      if (attempt > 1 && attempt % STAGES.length === 1) tier += 1;
    }
    recipes.push({
      volumeNo,
      totalVolumes: count,
      fn: volumeFunction(volumeNo, count, previous?.fn),
      mainType,
      subType: entryAt(types, sub === main ? sub + 1 : sub),
      stage: entryAt(STAGES, stage),
      opponentTier: entryAt(OPPONENT_TIERS, tier),
      stakes: entryAt(STAKES, 7 * volumeNo + seed),
      tone: entryAt(TONES, 11 * volumeNo + seed),
      climax: entryAt(CLIMAXES, unlike(CLIMAXES, 13 * volumeNo + seed, previous?.climax)),
      midEngine: entryAt(MID_ENGINES, unlike(MID_ENGINES, 17 * volumeNo + seed, previous?.midEngine)),
      antiRoutine: entryAt(ANTI_ROUTINES, 19 * volumeNo + seed),
      previousMainTypes: [...new Set(recipes.slice(-COMPARED_VOLUMES).map((recipe) => recipe.mainType))],
    });
  }
  return recipes;
}

function volumeFunction(volumeNo: number, count: number, previous: string | undefined): string {
  if (volumeNo === count) return LAST_FUNCTION;
  if (volumeNo === 1) return FIRST_FUNCTION;
  if (volumeNo === count - 1) return SHOWDOWN_FUNCTION;
  const last = MIDDLE_FUNCTIONS.length - 1;
  const position = Math.min(last, Math.round((last * (volumeNo - 1)) / (count - 1)));
  return entryAt(MIDDLE_FUNCTIONS, unlike(MIDDLE_FUNCTIONS, position, previous));
}

/** The position, or the next one where the entry there is the previous volume's. */
function unlike(table: readonly string[], position: number, previous: string | undefined): number {
  return entryAt(table, position) === previous ? position + 1 : position;
}

function entryAt<Entry>(table: readonly Entry[], position: number): Entry {
  return table[position % table.length] as Entry;
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}

const MAX_SUGGESTED_VOLUMES = 12;

/** How many volumes to plan for while the author has none. */
export function suggestVolumeCount(plannedChapters: number, cap = MAX_SUGGESTED_VOLUMES): number {
  const chapters = Number.isFinite(plannedChapters) && plannedChapters > 0 ? plannedChapters : 60;
  return clamp(Math.ceil(chapters / (chapters <= 100 ? 10 : 20)), DEFAULT_VOLUMES, cap);
}

export function renderRecipeSummaryLines(recipes: readonly VolumeRecipe[]): string {
  return recipes
    .map(({ volumeNo, fn, mainType, stage, opponentTier, stakes, tone, climax, midEngine }) => {
      const fields = [fn, mainType, stage, opponentTier, stakes, tone, climax, `中段：${midEngine}`];
      return `- 第${volumeNo}卷：${fields.join("｜")}`;
    })
    .join("\n");
}
