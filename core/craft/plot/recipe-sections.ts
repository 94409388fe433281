/** The plot engine's plan for one volume as a request tells it, in the terms of the book's genre. */
import { type ChapterProfileId, chapterProfileOf } from "../genre/genre-matching.ts";
import type { VolumeRecipe } from "./volume-recipes.ts";

/** Shorter volumes have no room for turns at fixed places. */
const MIN_PLACED_CHAPTERS = 8;

/**
 * Without `pacing` a profile gets the text of `UNPACED`. `alwaysTurns` keeps the turn in the text
 * even when no chapter can be named for it.
 */
interface GenreWording {
  /** What another opponent means here. */
  opposition: string;
  /** The steady beat, the turn that comes twice a volume, and where the volume ends. */
  pacing?: { beat: string; turn: string; ending: string; alwaysTurns?: true };
}

/**
 * `pacingText` joins these parts without separators of its own around the beat, so each beat
 * brings its closing "；" along and an ending has none.
 */
const WORDINGS: Readonly<Record<ChapterProfileId, GenreWording>> = {
  power: {
    opposition: "对手要换人/换性质，不要只把前卷反派变强",
    pacing: { beat: "每 2~3 章一个小爽点；", turn: "中爽", ending: "卷末大爽", alwaysTurns: true },
  },
  emotion: {
    opposition: "换阻力来源或关系阶段，不要只把前卷对手变强",
    pacing: { beat: "每 2~3 章一次关系变化；", turn: "情绪高点", ending: "卷末关系转折", alwaysTurns: true },
  },
  suspense: {
    opposition: "换谜题层级或幕后性质，不要只换更强的对手",
    pacing: { beat: "每 2~4 章一次疑点闭环；", turn: "认知反转", ending: "卷末真相推进一步", alwaysTurns: true },
  },
  infinite: {
    opposition: "换副本层级与规则复杂度，不要只换更强的设计者",
    pacing: { beat: "每 2~4 章一次规则结算；", turn: "规则反转", ending: "卷末落在代价付清或规则被改写" },
  },
  folk: {
    opposition: "换场域、规矩或人情债，不要只换更凶的东西",
    pacing: { beat: "每 2~4 章一个规矩闭环；", turn: "事态反转", ending: "卷末落回规矩背后的人" },
  },
  history: {
    opposition: "换的是「谁能动谁」的层级（官阶/军权/名分），不是换个更凶的对手",
    pacing: { beat: "每 2~4 章推动一次局势；", turn: "局势翻转", ending: "卷末落在谁能动谁的层级变化" },
  },
  ensemble: {
    opposition: "换势力阶段与代际，不要只换更强的对手",
    pacing: { beat: "每 3~5 章一次势力格局变动；", turn: "代际交棒或结盟破裂", ending: "卷末留下下一阶段的选择" },
  },
  scifi: {
    opposition: "换技术代差、权限层级或阵营，不是换个更强的对手",
    pacing: { beat: "每 2~4 章一次未知推进；", turn: "认知/技术反转", ending: "卷末落在代价兑现或规则被改写" },
  },
  realistic: {
    opposition: "换处境与关系阶段（调岗、考试、项目、家庭变故），不是换个更强的对手",
    pacing: { beat: "每 2~3 章一次处境或关系变化；", turn: "处境翻转", ending: "卷末落在选择与代价" },
  },
  literary: { opposition: "按处境与时间阶段推进；没有对抗线可跳过本条" },
};

const UNPACED = "按处境与关系推进，不设兑现配额；卷末可以收圆、可以留白";

/** `chapterCount` is absent while the model decides how long the volume gets. */
export function renderVolumeRecipe(recipe: VolumeRecipe, chapterCount: number | undefined, genre?: string): string {
  const profile = chapterProfileOf(genre);
  const { volumeNo, totalVolumes, previousMainTypes: used } = recipe;
  // The list comes from the recipe and reaches back three volumes at most, so an earlier main type
  // may return in a long book.
  const typeNote = used.length
    ? `前卷已用主类型：${used.join("、")}——本卷不得再以这些类型为主`
    : "本卷是开卷，无前卷类型限制";
  const opposition = profile === "power" ? "对手层级" : "阻力层级";
  const climaxNote = totalVolumes > 1 ? "不要连续两卷用同一种高潮" : "全书只有一卷，按本卷收束即可";
  // One heading and ten points, a count that the tests hold fixed.
  return [
    "## 本卷情节配方（结构参考，不写具体事件；与前卷的差异必须落实）",
    `- 卷功能：${recipe.fn}（第 ${volumeNo} 卷 / 共 ${totalVolumes} 卷）`,
    `- 主类型：${recipe.mainType}｜副类型：${recipe.subType}（${typeNote}）`,
    `- 舞台：${recipe.stage}（结合本书世界观具体化；同舞台作品写清本卷局面的变化）`,
    `- ${opposition}：${recipe.opponentTier}（${WORDINGS[profile].opposition}）`,
    `- 赌注：${recipe.stakes}（输掉什么，比「输赢」更具体）`,
    `- 情感基调：${recipe.tone}（与前卷形成温差）`,
    `- 卷末高潮：${recipe.climax}（${climaxNote}）`,
    `- 中段引擎：${recipe.midEngine}（治中段塌陷，不要只靠主角变强推进）`,
    `- 反套路点：${recipe.antiRoutine}（${antiRoutineNote(profile)}）`,
    `- 节奏：${pacingText(profile, chapterCount)}`,
  ].join("\n");
}

function antiRoutineNote(profile: ChapterProfileId): string {
  if (profile === "emotion") return "情感向按关系转折写，不必是内鬼或背叛";
  return profile === "literary" ? "文学向可有可无；不必是内鬼或背叛" : "没有对抗线的作品可跳过这一条";
}

/**
 * An open length counts as 0 and so takes the branch without chapter numbers, as a short volume
 * does.
 */
function pacingText(profile: ChapterProfileId, chapterCount = 0): string {
  const { pacing } = WORDINGS[profile];
  if (!pacing) return UNPACED;
  const { beat, turn, ending, alwaysTurns } = pacing;
  if (chapterCount >= MIN_PLACED_CHAPTERS) {
    // The turns fall at one and two thirds: 9 chapters give 3 and 6, 20 give 7 and 13.
    const [first, second] = [1, 2].map((part) => Math.max(3, Math.round((part * chapterCount) / 3)));
    return `${beat}本卷第 ${first}、${second} 章附近各一次${turn}；${ending}`;
  }
  // Seven chapters of a romance still get "每 8~12 章一次情绪高点；" between beat and ending; a profile
  // without `alwaysTurns` goes from the beat straight to the ending.
  return beat + (alwaysTurns ? `每 8~12 章一次${turn}；` : "") + ending;
}

/**
 * Only emotion and power have their own wording for the second and fourth act; the other profiles
 * share a neutral one. The first and third act read the same for all.
 */
export function renderActStructure(chapterCount: number | undefined, genre?: string): string {
  const profile = chapterProfileOf(genre);
  const [first, second, third, fourth] = actRanges(chapterCount);
  const trial =
    profile === "emotion"
      ? "第一次靠近或争取失败，代价升级｜建议类型：关系/日常/成长"
      : profile === "power"
        ? "第一次对抗失败，代价升级｜建议类型：对抗/资源/成长"
        : "第一次尝试失败，代价升级｜建议类型：关系/探索/成长";
  // The label of the last act changes along with its text: only power calls it 决战.
  const ending =
    profile === "emotion"
      ? `收束（${fourth}）：关系落定或决裂+余波+下一卷钩子｜建议类型：关系/揭秘/日常`
      : profile === "power"
        ? `决战（${fourth}）：卷末高潮+余波+下一卷钩子｜建议类型：对抗/规则/揭秘`
        : `收束（${fourth}）：卷末兑现本卷核心承诺+余波+下一卷钩子｜建议类型：揭秘/关系/成长`;
  return [
    "## 卷内结构参考（4 幕 8 单元；可增删单元，但每幕功能要保留）",
    `- 第 1 幕 入卷（${first}）：新目标/新舞台/旧账｜建议类型：探索/日常/关系`,
    `- 第 2 幕 试错（${second}）：${trial}`,
    `- 第 3 幕 转折（${third}）：中点反转/背叛/真相，最低谷被迫选择｜建议类型：揭秘/关系/规则`,
    `- 第 4 幕 ${ending}`,
    "- 每幕再分 2 个单元，同一幕内相邻单元不得同型；连续 3 章不得同属一个情节类型。",
  ].join("\n");
}

function actRanges(chapterCount = 0): string[] {
  // From eight chapters on a quarter is at least two chapters, so no act can come out empty.
  // Shorter or open volumes get fractions instead.
  if (chapterCount < MIN_PLACED_CHAPTERS) return ["第 1~1/4 章", "第 1/4~1/2 章", "第 1/2~3/4 章", "第 3/4~卷末"];
  const ends = [1, 2, 3, 4].map((quarter) => Math.round((quarter * chapterCount) / 4));
  // An act begins one after the end of the act before, so the ranges neither overlap nor leave a
  // gap. Nine chapters end their acts at 2, 5, 7 and 9, which gives 1~2, 3~5, 6~7 and 8~9.
  return ends.map((end, act) => `第 ${(ends[act - 1] ?? 0) + 1}~${end} 章`);
}
