/** "outline-review.md" and "synopsis-review.md": the book's plan as an editor-in-chief judged it, and what to revise. */

import { SYNOPSIS_SECTION_KEYS, type Synopsis } from "../bible/storyline.ts";
import {
  dimensionProblems,
  emptySectionProblem,
  missingSectionProblems,
  numberedLines,
  type ReportEntry,
  type ReportSections,
  type ReportVerdict,
  readEntries,
  readList,
  readPriorities,
  readVerdict,
  remarkInstruction,
  reportSections,
  scoreOutOfTen,
  verdictInstruction,
  verdictProblems,
} from "./report-reader.ts";
import {
  OUTLINE_REVIEW_SECTIONS,
  OUTLINE_REVIEW_VERDICTS,
  PLAN_DIMENSION_FIELDS,
  SYNOPSIS_REVIEW_SECTIONS,
  SYNOPSIS_REVIEW_VERDICTS,
  VOLUME_NOTE_FIELDS,
} from "./report-terms.ts";

export interface SynopsisReview extends ReportVerdict {
  dimensions: ReportEntry<"score" | "problem" | "advice">[];
  priorities: string[];
}

export interface OutlineReview extends SynopsisReview {
  /** Of the volumes that need changes. */
  volumeNotes: ReportEntry<"problem" | "advice">[];
}

/** Above this a dimension is good enough to be left alone. */
const WEAK_SCORE = 7;

export function parseOutlineReview(text: string): OutlineReview | undefined {
  const sections = reportSections(text);
  if (!sections) return undefined;
  const volumeNotes = readEntries(sections, OUTLINE_REVIEW_SECTIONS.volume, VOLUME_NOTE_FIELDS);
  return { ...readPlanReview(sections, OUTLINE_REVIEW_SECTIONS), volumeNotes };
}

export function parseSynopsisReview(text: string): SynopsisReview | undefined {
  const sections = reportSections(text);
  return sections && readPlanReview(sections, SYNOPSIS_REVIEW_SECTIONS);
}

type PlanSections = Readonly<Record<"verdict" | "dimension" | "priority", string>>;

function readPlanReview(sections: ReportSections, titles: PlanSections): SynopsisReview {
  return {
    ...readVerdict(sections, titles.verdict),
    dimensions: readEntries(sections, titles.dimension, PLAN_DIMENSION_FIELDS),
    priorities: readPriorities(sections, titles.priority),
  };
}

/** Where the report breaks its form; nothing for a text that is no report. */
export function validateOutlineReview(text: string): string[] {
  return planReviewProblems(text, OUTLINE_REVIEW_SECTIONS, OUTLINE_REVIEW_VERDICTS);
}

/** Where the report breaks its form; nothing for a text that is no report. */
export function validateSynopsisReview(text: string): string[] {
  return planReviewProblems(text, SYNOPSIS_REVIEW_SECTIONS, SYNOPSIS_REVIEW_VERDICTS);
}

function planReviewProblems(text: string, titles: PlanSections, verdicts: readonly string[]): string[] {
  const sections = reportSections(text);
  if (!sections) return [];
  const { dimensions } = readPlanReview(sections, titles);
  return [
    ...missingSectionProblems(sections, Object.values(titles)),
    ...verdictProblems(sections, titles.verdict, verdicts),
    ...emptySectionProblem(sections, titles.dimension, dimensions),
    ...dimensionProblems(dimensions, { field: "problem", word: "问题描述" }),
    ...emptySectionProblem(sections, titles.priority, readList(sections, titles.priority)),
  ];
}

/** "" for a text that is no report. */
export function outlineReviewVerdict(text: string): string {
  return parseOutlineReview(text)?.verdict ?? "";
}

export function outlineReviewInstruction(review: OutlineReview): string {
  const notes = review.volumeNotes.filter(saysSomething);
  const volumes = [
    "",
    "【逐卷意见（按卷名落实，未提到的卷保持原样）】",
    ...notes.map(remarkInstruction),
    "",
    `本轮只输出以上 ${notes.length} 卷的整块补丁（卷标题与原文逐字一致，含该卷全部章节）；其余卷一个字都不要输出。`,
  ];
  return planInstruction(
    "以下修改要求来自本书的大纲评审报告（资深主编意见）。请逐项落实；与大纲现状无关、报告未提及的内容保持原样，不要借机重写未提及的卷。",
    review,
    notes.length > 0 ? volumes : [],
  );
}

export function synopsisReviewInstruction(review: SynopsisReview): string {
  return planInstruction(
    "以下修改要求来自本书的主线评审报告（资深主编意见）。请逐项落实；与主线现状无关、报告未提及的内容保持原样，不要借机重写未提及的小节，六个小节的标题与结构保持不变。",
    review,
    [],
  );
}

function planInstruction(lead: string, review: SynopsisReview, volumes: readonly string[]): string {
  const weak = review.dimensions.filter((entry) => scoreOutOfTen(entry.score) <= WEAK_SCORE && saysSomething(entry));
  const lines = [lead, "", "【编辑判定】", ...verdictInstruction(review)];
  if (review.priorities.length > 0) {
    lines.push("", "【修改优先级（按顺序落实）】", ...numberedLines(review.priorities));
  }
  lines.push(...volumes);
  if (weak.length > 0) lines.push("", "【低分维度意见】", ...weak.map(remarkInstruction));
  return lines.join("\n").trim();
}

function saysSomething({ problem, advice }: { problem: string; advice: string }): boolean {
  return problem !== "" || advice !== "";
}

/** The story line as the editor reads it: all its sections, the empty ones marked. */
export function renderSynopsisForReview(synopsis: Synopsis): string {
  return [...SYNOPSIS_SECTION_KEYS]
    .map(([title, field]) => `## ${title}\n${synopsis[field].trim() || "（未填写）"}`)
    .join("\n\n");
}
