/** What the reviews of a book's plan share: the outline and the story line are judged by one editor in one form. */

import { STORY_SHAPE_NAMES } from "../../project/outline/story-vocabulary.ts";
import { PLAN_DIMENSION_FIELDS, VERDICT_FIELDS } from "../../project/review/report-terms.ts";
import { dimensionsRule, fieldLines, fillingRules, oneOf, TEN_POINT_SCORE } from "./report-format.ts";

interface PlanReport {
  sections: { verdict: string; dimension: string; priority: string };
  /** The best first. */
  verdicts: readonly string[];
  dimensions: readonly string[];
  /** Sections of this report alone, between the dimensions and the priorities. */
  ownSections?: readonly string[];
  ownRules?: readonly string[];
}

export function planReportFormat(report: PlanReport): string {
  const { sections, verdicts, dimensions, ownSections = [], ownRules = [] } = report;
  return [
    "输出格式（严格遵守，不要输出约定之外的内容）：",
    "",
    `## ${sections.verdict}`,
    fieldLines(VERDICT_FIELDS, { 判定: oneOf(verdicts), 总评: "<三两句话，主编第一印象>" }),
    "",
    `## ${sections.dimension}`,
    "### <维度>",
    fieldLines(PLAN_DIMENSION_FIELDS, {
      评分: TEN_POINT_SCORE,
      问题: "<一两句话说明问题出在哪；做得好就写亮点>",
      建议: "<具体怎么调，要可执行；无需调就写「保持」>",
    }),
    "",
    ...ownSections,
    `## ${sections.priority}`,
    "1. <先改什么，为什么，一句话>",
    "",
    fillingRules(["判定", "评分"]),
    dimensionsRule(dimensions),
    ...ownRules,
    `- 修改优先级最多 5 条，最要紧的排最前；判定是「${verdicts[0]}」就写「无」。`,
    "- 别写章节列表、代码块、表格，别复述内容，别解释。",
  ].join("\n");
}

/** A plan is held against the shape that it claims or shows, not against the curve of a power fantasy. */
export function storyShapeRule(source: string, drift: string): string {
  return `- 先认形状：创作要求写了故事形状，就按它看；没写，就从${source}认出最像哪一种（${STORY_SHAPE_NAMES.join(" / ")}）。再看${drift}`;
}
