/** What a chapter has too much or too little of as a whole. */
import { countWords } from "../../text/word-count.ts";
import type { LintOptions } from "./lint-options.ts";
import type { ChapterProse, LintFinding, LintRule } from "./lint-rule.ts";
import { dialogueSpans, speaksInOtherMarks } from "./speech-spans.ts";

/**
 * Compared with the last two characters of a match, so an entry of another length would never
 * apply.
 */
const PLACE_NOUNS: ReadonlySet<string> = new Set(
  "土地 大地 天地 各地 当地 此地 实地 基地 阵地 心地 余地 外地 内地 胜地 要地 质地 耕地 领地 圣地 空地 墓地 工地 田地 园地 腹地 故地 高地 盆地 坡地 荒地 原地".split(
    " ",
  ),
);

/**
 * Builds a rule that counts hits per thousand words and reports at most one finding, without a
 * span because it concerns the whole chapter. With a limit of 3, 12 hits in 4000 words give 3.0
 * and pass; 14 give 3.5 and are reported.
 */
function densityRule(
  id: string,
  limitOf: (options: LintOptions) => number,
  count: (text: string) => number,
  message: (density: string, limit: number) => string,
): LintRule {
  return {
    id,
    severity: "info",
    run({ text, words }, options) {
      const limit = limitOf(options);
      // An empty chapter has to leave here, or the division below would be by zero.
      if (limit <= 0 || words === 0) return [];
      const density = (count(text) * 1000) / words;
      // The unrounded density is compared, so 3.04 against a limit of 3 is reported although the
      // message shows 3.0.
      return density > limit ? [{ message: message(density.toFixed(1), limit) }] : [];
    },
  };
}

/**
 * A Chinese character must stand on both sides of 地. 慢慢地走 counts, since 慢地 is no place noun; 在土地上
 * matches as 在土地 and is dropped for its ending 土地.
 */
export const adverbDensity = densityRule(
  "adverbDensity",
  ({ adverbPerKilo }) => adverbPerKilo,
  (text) =>
    [...text.matchAll(/[\u4e00-\u9fff]{1,2}地(?=[\u4e00-\u9fff])/g)].filter(
      ([match]) => !PLACE_NOUNS.has(match.slice(-2)),
    ).length,
  (density, limit) => `本章「……地」副词结构约 ${density} 处/千字（阈值 ${limit}），可适当删减`,
);

export const exclaimDensity = densityRule(
  "exclaimDensity",
  ({ exclaimPerKilo }) => exclaimPerKilo,
  (text) => text.match(/[！!]/g)?.length ?? 0,
  (density, limit) => `本章感叹号约 ${density} 处/千字（阈值 ${limit}），注意节制`,
);

/**
 * A regular …… counts once, as does a single …; a run of four counts twice.
 */
export const ellipsisDensity = densityRule(
  "ellipsisDensity",
  ({ ellipsisPerKilo }) => ellipsisPerKilo,
  (text) => text.match(/…{1,2}/g)?.length ?? 0,
  (density, limit) => `本章省略号约 ${density} 处/千字（阈值 ${limit}），注意节制`,
);

/** On which side of the author's limits the share of speech lies; nothing when it lies between them, or can't be told. */
export function checkDialogueRatio(
  { text, words }: Pick<ChapterProse, "text" | "words">,
  { dialogueMaxPercent: max, dialogueMinPercent: min }: LintOptions,
): { direction: "over" | "under"; percent: number } | undefined {
  if ((max <= 0 && min <= 0) || words === 0) return undefined;
  // `words` must come from `countWords` over this same text, or the share would compare two
  // different measures.
  const spoken = dialogueSpans(text).reduce((sum, { start, end }) => sum + countWords(text.slice(start, end)), 0);
  const percent = (spoken * 100) / words;
  if (max > 0 && percent > max) return { direction: "over", percent };
  // A low share proves nothing when the speech may stand in marks that `dialogueSpans` does not
  // count, so such a text is never called under.
  return min > 0 && percent < min && !speaksInOtherMarks(text) ? { direction: "under", percent } : undefined;
}

export const dialogueRatio: LintRule = {
  id: "dialogueRatio",
  severity: "info",
  run(prose, options): LintFinding[] {
    const found = checkDialogueRatio(prose, options);
    if (!found) return [];
    const share = `本章对白占比约 ${Math.round(found.percent)}%`;
    return [
      {
        message:
          found.direction === "over"
            ? `${share}（超过上限 ${options.dialogueMaxPercent}%），注意叙述与对白的平衡`
            : `${share}（低于下限 ${options.dialogueMinPercent}%），重要信息尽量让角色说出来，别让叙述把台词的活干了`,
      },
    ];
  },
};

export const wordCountOver: LintRule = {
  id: "wordCountOver",
  severity: "info",
  run({ words }, { wordCountOverPercent: limit, targetWordsPerChapter: target }) {
    // A chapter exactly at the threshold passes: with a target of 3000 and a limit of 20, 3600
    // words are accepted and 3601 reported, with the excess rounded to 20%.
    if (limit <= 0 || target <= 0 || words * 100 <= target * (100 + limit)) return [];
    const over = Math.round((words / target - 1) * 100);
    return [{ message: `本章约 ${words} 字，超出目标 ${target} 字的 ${over}%（阈值 ${limit}%），可考虑拆章` }];
  },
};
