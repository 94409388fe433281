/** What the author should know of the chapters that a batch wrote while he was away. */
import { isNativeBuild } from "../../../src/platform/native-build.ts";
import type { BatchProgress } from "../../ai/batch/batch-progress.ts";

/**
 * The order here is the order of the lines in the report. The type, the union and the lines are
 * all drawn from this list, so a new name needs a text below as well, or its chapters go
 * unmentioned.
 */
const REPORT_LISTS = [
  "truncated",
  "truncatedExhausted",
  "condensed",
  "overLength",
  "underLength",
  "beatsDegraded",
  "idConflicts",
  "lintAutoFixed",
] as const;

export type BatchFindings = Pick<BatchProgress, (typeof REPORT_LISTS)[number]>;

/** Of all runs of one batch: each run begins with empty lists. */
export function uniteFindings(runs: readonly BatchFindings[]): BatchFindings {
  // Lists [10, 2] and [2, 9] from two runs become [2, 9, 10]. Without the comparison, sort would
  // go by text and put 10 first.
  const united = REPORT_LISTS.map((list) => [
    list,
    [...new Set(runs.flatMap((run) => run[list]))].sort((a, b) => a - b),
  ]);
  return Object.fromEntries(united) as BatchFindings;
}

/** A line for each kind of finding. */
export function batchReportLines(findings: BatchFindings): string[] {
  const { truncatedExhausted } = findings;
  const exhausted =
    truncatedExhausted.length > 0
      ? `其中第 ${truncatedExhausted.join("、")} 章自动续写轮数已用尽（可在设置里调高「自动续写最大轮数」）。`
      : "";
  // Each text continues "第 2、5 " and so begins with 章. truncatedExhausted has none of its own: its
  // chapters are named inside the text for truncated.
  const texts: Partial<Record<keyof BatchFindings, string>> = {
    truncated: `章达到了单次输出上限，内容可能不完整。${exhausted}可以对这些章节单独执行「续写本章」接着写。`,
    condensed: "章生成时超出字数红线，已自动精简一轮后落盘（每章多一次精简请求）。",
    overLength: "章超出目标字数红线，已照常落盘。可用「AI 修改」要求精简，或把这些章节单独重新生成。",
    underLength: "章低于目标字数下限，已照常落盘。可对这些章节执行「续写本章」补足，或调低每章目标字数。",
    beatsDegraded:
      "章未能滚动生成场景节拍（请求失败或模型未给出节拍），已按无节拍写作。重新生成这些章节时会重试节拍生成。",
    idConflicts: `章落盘时发现旧章文件的身份标记与新大纲不一致（重排大纲后的孤儿文件），已按批量默认处置移入回收站（chapters/trash/，可找回）后写入新正文。若旧稿才是要保留的版本，请从回收站恢复${isNativeBuild() ? "" : "（导出项目备份后可从中取回）"}。`,
    lintAutoFixed:
      "章在落盘前经 lint 自动修复（novel.batchLintAutoFix）：复读笔误已按确定性规则替换，对白占比越界做了定向改写。可到检查中心复查残留问题。",
  };
  return REPORT_LISTS.flatMap((list) => {
    const text = texts[list];
    return text && findings[list].length > 0 ? [`第 ${findings[list].join("、")} ${text}`] : [];
  });
}
