/** Puts what a review found into the report on the chapters. */
import type { ReviewMode } from "../../project/review/review-cadence.ts";
import { parseReviewDoc, serializeReviewDoc } from "../../project/review/review-document.ts";
import { findReviewChapter, isLocalRuleIssue, upsertReviewChapter } from "../../project/review/review-issues.ts";
import type { ReviewedChapter } from "./review-chapter.ts";

/**
 * The report with these results. What local rules found stays, and so do the findings that the quicker review doesn't
 * look for.
 */
export function withReviewResults(report: string, mode: ReviewMode, results: readonly ReviewedChapter[]): string {
  const read = parseReviewDoc(report);
  let chapters = read;
  for (const { index, title, id, issues } of results) {
    const old = findReviewChapter(chapters, { index, id })?.issues ?? [];
    const stays = old.filter((issue) => isLocalRuleIssue(issue) || (mode === "pacing" && issue.kind !== "pacing"));
    chapters = upsertReviewChapter(chapters, { index, title, id }, [...issues, ...stays]);
  }
  return serializeReviewDoc(chapters, report, read);
}
