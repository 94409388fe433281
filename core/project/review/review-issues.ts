/** One finding of a chapter review, and what the book does with findings. */

import type { ExtraField } from "../../text/field-lines.ts";
import { detectLineEnding } from "../../text/lines.ts";
import { headingSpans } from "../../text/markdown-sections.ts";
import { appendBlock, appendBlocks } from "../../text/section-edits.ts";
import { shortHash36 } from "../../text/text-hash.ts";
import {
  formatReviewChapterHeading,
  parseReviewChapterHeading,
  type ReviewChapter,
  takeChapterId,
} from "./review-document.ts";

export type ReviewKind = "pacing" | "consistency";
export type ReviewSeverity = "high" | "medium" | "low";

export interface ReviewIssue {
  title: string;
  kind: ReviewKind;
  dimension: string;
  /** As written; `normalizeSeverity` reads it. */
  severity: string;
  /** Verbatim from the chapter, or "". */
  quote: string;
  problem: string;
  advice: string;
  extra: ExtraField[];
}

export const PACING_DIMENSIONS: readonly string[] = [
  "开篇钩子",
  "章末悬念",
  "节奏与信息密度",
  "句式节奏",
  "对白",
  "展示与讲述",
  "爽点与期待感",
  "主角主动性",
  "视角",
  "人物动机",
  "黄金三章",
];
export const CONSISTENCY_DIMENSIONS: readonly string[] = ["时间线", "人设", "世界观规则", "伏笔", "事实", "章间衔接"];
export const FANDOM_DIMENSIONS: readonly string[] = ["原作契合"];

/** Marks an issue that a local rule made, in its extra fields. */
const SOURCE_LABEL = "来源";
const LOCAL_RULE_SOURCE = "本地规则";
export const REPLACEMENT_LABEL = "替换为";

/** Longer than this, a reply says more than that. */
const NO_ISSUE_MAX_LENGTH = 40;
const NO_ISSUE_RE =
  /(?:没有|未)(?:发现)?(?:任何一点|任何|明显的|明显)?的?(?:问题|意见|硬伤)|无(?:任何|明显)?(?:问题|意见|硬伤)/;

/** A reply that says that there is nothing to find fault with, and nothing else. */
export function saysNoIssue(reply: string): boolean {
  const line = reply.trim();
  return line.length <= NO_ISSUE_MAX_LENGTH && !/[\r\n]/.test(line) && NO_ISSUE_RE.test(line);
}

export function normalizeSeverity(text: string): ReviewSeverity {
  const severity = text.trim();
  if (["高", "严重", "high"].includes(severity)) return "high";
  return ["低", "轻微", "low"].includes(severity) ? "low" : "medium";
}

/** For sorting: the worst first. */
export function severityRank(severity: string): number {
  if (severity === "high") return 0;
  return severity === "low" ? 2 : 1;
}

/** What keeps a reply from being a report; nothing when it may be written. */
export function validateReviewIssues(issues: readonly ReviewIssue[], dimensions?: readonly string[]): string[] {
  if (issues.length === 0) return ["没有解析出任何问题条目"];
  return issues.flatMap((issue, i) => {
    const name = issue.title || `第 ${i + 1} 条`;
    const dimension = issue.dimension.trim();
    const problems: string[] = [];
    if (!issue.title) problems.push(`「${name}」缺少小标题`);
    if (!dimension) problems.push(`「${name}」缺少维度`);
    else if (dimensions && !dimensions.includes(dimension)) {
      problems.push(`「${name}」的维度「${dimension}」不在约定维度表里`);
    }
    if (!issue.severity.trim()) problems.push(`「${name}」缺少严重度`);
    if (!issue.problem.trim()) problems.push(`「${name}」缺少问题描述`);
    return problems;
  });
}

/** Under this id the author dismisses an issue, so it outlives the report. */
export function reviewIssueId(chapter: number, { dimension, title }: Pick<ReviewIssue, "dimension" | "title">): string {
  return `health:${chapter}:${dimension}:${shortHash36(`${dimension}|${title}`)}`;
}

export type LocalRuleFinding = Pick<ReviewIssue, "title" | "dimension" | "severity" | "problem" | "advice"> &
  Partial<Pick<ReviewIssue, "quote" | "extra">>;

export function makeLocalRuleIssue({ quote = "", extra = [], ...finding }: LocalRuleFinding): ReviewIssue {
  const source = { label: SOURCE_LABEL, value: LOCAL_RULE_SOURCE };
  return { ...finding, kind: "consistency", quote: quote.trim(), extra: [source, ...extra] };
}

export function isLocalRuleIssue(issue: ReviewIssue): boolean {
  return issue.extra.some(({ label, value }) => label === SOURCE_LABEL && value.trim() === LOCAL_RULE_SOURCE);
}

/** What a local rule would put in the place of the quote. */
export function localRuleReplacement(issue: ReviewIssue): { from: string; to: string } | null {
  if (!isLocalRuleIssue(issue)) return null;
  const from = issue.quote.trim();
  const to = issue.extra.find(({ label }) => label === REPLACEMENT_LABEL)?.value.trim();
  return from && to && from !== to ? { from, to } : null;
}

type ChapterRef = Pick<ReviewChapter, "index" | "id">;

/** The chapter's own entry, by its number or by its id: either may have changed since the review. */
function isEntryOf(entry: ChapterRef, { index, id }: ChapterRef): boolean {
  return (index > 0 && entry.index === index) || (entry.id !== "" && entry.id === id);
}

/** Nothing when the report says nothing of the chapter. A number of 0 is none. */
export function findReviewChapter(chapters: readonly ReviewChapter[], chapter: ChapterRef): ReviewChapter | undefined {
  return chapters.find((entry) => isEntryOf(entry, chapter));
}

/** In the order of the chapters. What the author wrote about this one stays, and his own sections follow their chapter. */
export function upsertReviewChapter(
  chapters: readonly ReviewChapter[],
  { index, title, id }: Omit<ReviewChapter, "issues">,
  issues: readonly ReviewIssue[],
): ReviewChapter[] {
  const isOwn = (entry: ReviewChapter) => isEntryOf(entry, { index, id });
  const at = chapters.findIndex(isOwn);
  const old = chapters[at];
  const chapter = { index, title, id, ...(old?.notes && { notes: old.notes }), issues: [...issues] };
  // Thousands of chapters may come one after the other, and nearly all have their place already.
  if (old?.index === index && chapters.findLastIndex(isOwn) === at) {
    return chapters.map((entry) => (entry === old ? chapter : entry));
  }
  const entries = old ? chapters : [...chapters, chapter];
  let place = 0;
  return entries
    .map((entry) => {
      place = entry.index || place;
      return entry === old ? { entry: chapter, place: index } : { entry, place };
    })
    .filter(({ entry }) => entry === chapter || !isOwn(entry))
    .sort((a, b) => a.place - b.place)
    .map(({ entry }) => entry);
}

/** The same list when the chapter has no entry in it. */
export function removeReviewChapter(chapters: ReviewChapter[], chapter: ChapterRef): ReviewChapter[] {
  const others = chapters.filter((entry) => !isEntryOf(entry, chapter));
  return others.length < chapters.length ? others : chapters;
}

/**
 * "review.md" after the outline moved its chapters. `numbers` gives the new number of an old one: that of the survivor
 * for a merged chapter, null for one that is gone; chapters that it does not name stay. `outline` is the new one: a moved
 * entry takes title and id from it. The section of a chapter that is gone stays, with all that the author wrote in it, but
 * under its title alone: the next chapter with that number would inherit it.
 */
export function renumberReviews(
  text: string,
  numbers: ReadonlyMap<number, number | null>,
  outline: readonly { index: number; title: string; id?: string }[],
): string {
  const ending = detectLineEnding(text);
  const chapters = new Map(outline.map((chapter) => [chapter.index, chapter]));
  const sections = headingSpans(text);
  const entries: { place: number; text: string; moved: boolean }[] = [];
  const byNumber = new Map<number, (typeof entries)[number]>();
  for (const { heading, start, headingEnd, end } of sections) {
    const { index, title } = parseReviewChapterHeading(heading);
    const number = numbers.get(index);
    if (number === null) {
      const body = text.slice(headingEnd, end);
      entries.push({ place: index, text: `## ${titleWithoutNumber(title, index)}${body}`, moved: true });
      continue;
    }
    const moved = number !== undefined && number !== index;
    const { id, body } = takeChapterId(text.slice(headingEnd, end));
    const survivor = byNumber.get(number ?? index);
    if (survivor && (moved || survivor.moved)) {
      survivor.text = appendBlock(survivor.text, body, ending);
      continue;
    }
    const entry = { place: index || (entries.at(-1)?.place ?? 0), text: text.slice(start, end), moved };
    if (moved) {
      const chapter = {
        index: number,
        title: chapters.get(number)?.title ?? title,
        id: chapters.get(number)?.id ?? id,
      };
      entry.place = number;
      entry.text = formatReviewChapterHeading(chapter).replaceAll("\n", ending) + body;
    }
    entries.push(entry);
    if (index > 0) byNumber.set(number ?? index, entry);
  }
  if (entries.length === sections.length && !entries.some(({ moved }) => moved)) return text;
  entries.sort((a, b) => a.place - b.place);
  return appendBlocks(text.slice(0, sections[0]?.start), entries, ending);
}

function titleWithoutNumber(title: string, index: number): string {
  return title && !parseReviewChapterHeading(title).index ? title : `原第${index}章 ${title}`.trimEnd();
}
