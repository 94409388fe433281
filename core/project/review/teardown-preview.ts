/** The quick preview of a published book: from its first three chapters, whether the rest is worth taking apart. */

import { headingSpans, joinSections } from "../../text/markdown-sections.ts";
import {
  numberedLines,
  type ReportEntry,
  type ReportSections,
  readEntries,
  readList,
  reportSections,
  shownName,
} from "./report-reader.ts";
import { PREVIEW_DIMENSION_FIELDS, TEARDOWN_PREVIEW_DIMENSIONS, TEARDOWN_PREVIEW_SECTIONS } from "./report-terms.ts";
import { bulletField, isFivePointScore, PREVIEW_SCORE_MAX, removeSection } from "./teardown-text.ts";

export interface TeardownPreview {
  dimensions: ReportEntry<"score" | "why">[];
  borrowables: string[];
  /** With the reason behind it. */
  verdict: string;
}

/** The section that a full report keeps its preview in. */
const PREVIEW_SECTION = "快速预览";
const VERDICT_LABEL = "结论";

export function parseTeardownPreview(text: string): TeardownPreview | undefined {
  const sections = reportSections(text);
  return sections && readPreview(sections);
}

function readPreview(sections: ReportSections): TeardownPreview {
  const verdictLines = sections.find(({ title }) => title === TEARDOWN_PREVIEW_SECTIONS.verdict)?.lines ?? [];
  return {
    dimensions: readEntries(sections, TEARDOWN_PREVIEW_SECTIONS.dimension, PREVIEW_DIMENSION_FIELDS),
    borrowables: readList(sections, TEARDOWN_PREVIEW_SECTIONS.borrowables),
    verdict: readPreviewVerdict(verdictLines),
  };
}

function readPreviewVerdict(lines: readonly string[]): string {
  const labelled = lines.map(bulletField).find((field) => field?.label === VERDICT_LABEL);
  return labelled?.value ?? lines.find((line) => line.trim() && !bulletField(line))?.trim() ?? "";
}

/** Where the preview breaks its form; nothing for a text that is no preview. */
export function validateTeardownPreview(text: string): string[] {
  const sections = reportSections(text);
  if (!sections) return [];
  const { dimensions, verdict } = readPreview(sections);
  const names = new Set(dimensions.map(({ name }) => name));
  const problems = dimensions.length === 0 ? [`「${TEARDOWN_PREVIEW_SECTIONS.dimension}」小节没有任何条目`] : [];
  for (const name of TEARDOWN_PREVIEW_DIMENSIONS) if (!names.has(name)) problems.push(`缺少「${name}」维度`);
  for (const { name, score, why } of dimensions) {
    const dimension = `维度「${shownName(name)}」`;
    if (!isFivePointScore(score)) {
      problems.push(
        `${dimension}的评分「${score || "（空）"}」非法，只接受 1~${PREVIEW_SCORE_MAX} 的 \`N/${PREVIEW_SCORE_MAX}\``,
      );
    }
    if (!why) problems.push(`${dimension}缺少「为什么」`);
  }
  if (!verdict) problems.push(`「${TEARDOWN_PREVIEW_SECTIONS.verdict}」没有结论`);
  return problems;
}

/** The preview as a section of the full report. */
export function renderTeardownPreview({ dimensions, borrowables, verdict }: TeardownPreview): string {
  const lines = [
    `## ${PREVIEW_SECTION}`,
    "> 只读黄金三章时的初判，用来决定值不值得拆完；正式结论以下文全文拆解为准。",
    "",
    `### ${TEARDOWN_PREVIEW_SECTIONS.dimension}`,
    ...dimensions.map(({ name, score, why }) => `- ${name}：${score}${why && ` —— ${why}`}`),
  ];
  if (verdict) lines.push(`- ${TEARDOWN_PREVIEW_SECTIONS.verdict}：${verdict}`);
  if (borrowables.length > 0) {
    lines.push("", `### ${TEARDOWN_PREVIEW_SECTIONS.borrowables}`, ...numberedLines(borrowables));
  }
  return lines.join("\n");
}

/** Puts the preview before the first section of the report, in the place of an earlier one. */
export function mergePreviewIntoReport(report: string, preview: TeardownPreview): string {
  const rest = removeSection(report, PREVIEW_SECTION);
  const start = headingSpans(rest)[0]?.start ?? rest.length;
  return joinSections(rest.slice(0, start), [renderTeardownPreview(preview), rest.slice(start)]);
}
