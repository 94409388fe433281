/** What an editor reads first: the book on one page, its synopsis and its tags. */
import { sellingPointHeading } from "../../../../core/craft/genre/genre-terms.ts";
import type { Premise } from "../../../../core/project/bible/premise.ts";
import { formatThousands } from "../../../../core/text/number-format.ts";
import { type ExportChapter, totalWords } from "../chapter-text.ts";

export function submissionInfoText(
  title: string,
  premise: Premise,
  plannedChapters: number,
  written: readonly ExportChapter[],
  tags: readonly string[],
): string {
  // The order here is the order on the sheet. A blank value drops its whole line, label included.
  const optional: [label: string, value: string][] = [
    ["书名", title],
    ["题材", premise.genre],
    ["一句话简介", premise.summary],
    ["核心冲突", premise.conflict],
    [sellingPointHeading(premise.genre), premise.hook],
    ["目标读者", premise.audience],
    ["基调", premise.tone],
    ["叙事人称", premise.pov],
  ];
  const lines = optional.flatMap(([label, value]) => (value.trim() ? [`${label}：${value.trim()}`] : []));
  // A plan of 0 chapters reads as not filled in, whereas 0 written chapters are stated as such.
  lines.push(`计划章数：${plannedChapters || "未填写"}`);
  lines.push(`已成章：${written.length} 章（约 ${formatThousands(totalWords(written))} 字）`);
  if (tags.length > 0) lines.push(`标签（候选）：${tags.join("、")}`);
  return `${lines.join("\n")}\n`;
}

/**
 * Only an empty string brings up the hint; one of spaces would be printed, so callers trim first.
 */
export function submissionSynopsisText(synopsis: string): string {
  return `${synopsis || "（尚未填写简介。请在导出中心「投稿包」卡片里点「填写简介」，或在「创作要求」补一句话简介后重新生成。）"}\n`;
}

/**
 * The hint replaces an empty list here, while the information sheet leaves its tag line out.
 */
export function submissionTagsText(tags: readonly string[]): string {
  return `${tags.join("，") || "（尚未填写标签：请在导出中心「投稿包」卡片里编辑，或按平台标签库选择。）"}\n`;
}
