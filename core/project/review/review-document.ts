/** "review.md", the issues that reviews and local rules found, chapter by chapter. */

import { parseLabeledFields } from "../../text/field-lines.ts";
import { plainLines } from "../../text/generated-document.ts";
import { detectLineEnding, lineSpans, normalizeNewlines, splitLines } from "../../text/lines.ts";
import { dropPlaceholderLines, headingSpans, sectionTitle, splitSubsections } from "../../text/markdown-sections.ts";
import { appendBlocks, type TextBlock } from "../../text/section-edits.ts";
import { readHeadingChapterId, withHeadingChapterId } from "../outline/chapter-id.ts";
import type { ReviewIssue, ReviewKind } from "./review-issues.ts";

export interface ReviewChapter {
  /** 0 when the heading gives no number. */
  index: number;
  title: string;
  /** Chapter id, or "". */
  id: string;
  /** What the author wrote between the heading and the first issue; absent when there is nothing. */
  notes?: string;
  issues: ReviewIssue[];
}

export const REVIEW_KIND_LABELS: Readonly<Record<ReviewKind, string>> = {
  pacing: "章节体检",
  consistency: "一致性体检",
};

/** In the order in which they are written. */
export const REVIEW_FIELD_LABELS = {
  类型: "kind",
  维度: "dimension",
  严重度: "severity",
  引文: "quote",
  问题: "problem",
  建议: "advice",
} as const;

function reviewKindOf(text: string): ReviewKind {
  return text.includes("一致性") ? "consistency" : "pacing";
}

export function parseReviewDoc(text: string): ReviewChapter[] {
  return headingSpans(text).map(({ heading, headingEnd, end }) => {
    const { id, body } = takeChapterId(text.slice(headingEnd, end));
    const notes = notesAbove(body);
    return { ...parseReviewChapterHeading(heading), id, ...(notes && { notes }), issues: parseIssueBlocks(body) };
  });
}

function notesAbove(body: string): string {
  const firstIssue = body.search(/^###[^\S\r\n]/m);
  const lines = splitLines(firstIssue < 0 ? body : body.slice(0, firstIssue));
  return dropPlaceholderLines(lines, NO_ISSUES);
}

export function parseReviewChapterHeading(heading: string): { index: number; title: string } {
  const [, number, title = ""] = /^第\s*([0-9]+)\s*章(.*)$/s.exec(heading) ?? [];
  return number === undefined ? { index: 0, title: heading } : { index: Number(number), title: title.trim() };
}

/** The id of the chapter stands on a line of its own below the heading. */
export function takeChapterId(section: string): { id: string; body: string } {
  for (const { start, end, next } of lineSpans(section)) {
    const marker = readHeadingChapterId(section.slice(start, end).trim());
    if (marker.id && !marker.text) return { id: marker.id, body: section.slice(0, start) + section.slice(next) };
  }
  return { id: "", body: section };
}

/** Reads the "### " blocks of a report or of a model's reply, which may close with remarks under a heading of their own. */
export function parseIssueBlocks(text: string): ReviewIssue[] {
  return splitSubsections(plainLines(text)).map(({ title, lines }) => {
    const end = lines.findIndex((line) => sectionTitle(line) !== null);
    return { ...parseReviewIssue(end < 0 ? lines : lines.slice(0, end)), title };
  });
}

function parseReviewIssue(lines: readonly string[]): ReviewIssue {
  const { fields, extra } = parseLabeledFields(lines, REVIEW_FIELD_LABELS);
  const [kind = ""] = fields.kind.split("\n");
  return { title: "", ...fields, kind: reviewKindOf(kind), extra };
}

/**
 * The report as text. With `current`, the report as it stands, whatever stands before the first chapter and every
 * chapter that says the same as before stay to the byte. Whoever has read it already passes what he read: a report on
 * thousands of chapters takes its time.
 */
export function serializeReviewDoc(
  chapters: readonly ReviewChapter[],
  current = "",
  read: readonly ReviewChapter[] = parseReviewDoc(current),
): string {
  const ending = detectLineEnding(current);
  const sections = headingSpans(current);
  const untouched = new Map<ReviewChapter, string>();
  const written = new Map<string, string[]>();
  const present = new Set(chapters);
  for (const [i, chapter] of read.entries()) {
    const block = current.slice(sections[i]?.start, sections[i]?.end);
    if (present.has(chapter)) {
      untouched.set(chapter, block);
    } else {
      const key = formatChapter(chapter);
      written.set(key, [...(written.get(key) ?? []), block]);
    }
  }

  let asItStood = true;
  const blocks = chapters.map((chapter): TextBlock => {
    const old = untouched.get(chapter);
    const text = old === undefined ? formatChapter(chapter) : "";
    const block = old ?? written.get(text)?.shift();
    const isInPlace = asItStood && block !== undefined;
    asItStood = block !== undefined;
    return { text: block ?? text.replaceAll("\n", ending), isInPlace };
  });
  const start = current.trim() ? current.slice(0, sections[0]?.start) : `# 体检报告${ending}`;
  return appendBlocks(start, blocks, ending);
}

export function formatReviewChapterHeading({ index, title, id }: Omit<ReviewChapter, "issues">): string {
  const heading = index > 0 ? `## 第${index}章 ${title}` : `## ${title}`;
  return id ? `${heading.trimEnd()}\n${withHeadingChapterId("", id).trim()}` : heading.trimEnd();
}

/** Read by the author alone: a heading without anything below it would leave him guessing. */
const NO_ISSUES = "没有发现问题。";

function formatChapter(chapter: ReviewChapter): string {
  const isClean = chapter.index > 0 && chapter.issues.length === 0;
  const issues = isClean ? [NO_ISSUES] : chapter.issues.map(formatIssue);
  const notes = chapter.notes ? [chapter.notes] : [];
  return [formatReviewChapterHeading(chapter), ...notes, ...issues].join("\n\n").concat("\n");
}

function formatIssue(issue: ReviewIssue): string {
  const values = { ...issue, kind: REVIEW_KIND_LABELS[issue.kind] };
  const fields = Object.entries(REVIEW_FIELD_LABELS).map(([label, field]) => ({ label, value: values[field] }));
  const lines = [...fields, ...issue.extra].map(({ label, value }) => `- ${label}：${value}`);
  return normalizeNewlines([`### ${issue.title}`, ...lines].join("\n"));
}
