/**
 * Looks in a written chapter for names that are one character off a known one, and keeps what it finds among the chapter's
 * findings. It costs no request, and it never stands in the way of the chapter.
 */
import type { Project } from "../../../src/platform/book/project.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { parseReviewDoc, type ReviewChapter, serializeReviewDoc } from "../../project/review/review-document.ts";
import {
  findReviewChapter,
  isLocalRuleIssue,
  makeLocalRuleIssue,
  REPLACEMENT_LABEL,
  type ReviewIssue,
  removeReviewChapter,
  upsertReviewChapter,
} from "../../project/review/review-issues.ts";
import { failureClause } from "../../text/failure-text.ts";
import { canonNameForms } from "./known-names.ts";
import { findNameNearMisses, type NameNearMiss } from "./near-misses.ts";

const CHAPTER_NAME_DRIFT_LIMIT = 3;
const EXAMPLES = 3;
const CHAPTERS_NAMED = 10;

export interface ChapterNameDrift {
  index: number;
  title: string;
  /** At least one. */
  hits: NameNearMiss[];
}

interface CheckedChapter {
  id?: string | undefined;
  index: number;
  title: string;
}

interface NameDriftOptions {
  /** False for a batch, which warns once at its end. */
  warn?: false;
  /** The book's known names, from a caller who checks many chapters. */
  canonical?: string[];
}

export async function checkChapterNameDrift(
  ctx: ProjectContext,
  project: Project,
  chapter: CheckedChapter,
  text: string,
  { warn, canonical }: NameDriftOptions = {},
): Promise<ChapterNameDrift | undefined> {
  const { notify } = ctx.adapter;
  let drift: ChapterNameDrift | undefined;
  try {
    drift = findNameDrift(canonical ?? canonNameForms(project), chapter, text);
  } catch (error) {
    if (warn !== false) notify.warn(`人名漂移检测异常（${failureClause(error)}），本章跳过核对，不影响正文。`);
    return undefined;
  }
  try {
    await recordNameDriftToReview(project, [{ chapter, drift }]);
  } catch (error) {
    notify.warn(`人名漂移核对结果未能写入体检报告（${failureClause(error)}），不影响本章正文。`);
  }
  if (warn !== false && drift) {
    const hits = drift.hits.map(({ found, expected, count }) => `「${found}」（档案写作「${expected}」，${count} 处）`);
    notify.warn(`第${drift.index}章出现疑似与设定/原作档案不一致的写法：${hits.join("、")}${WHAT_TO_DO}`);
  }
  return drift;
}

const WHAT_TO_DO = "。请核对是笔误/译名漂移，还是在写尚未登记的人物；确属新人可在人物设定或实体词表里登记该写法。";

/** One warning for all chapters of a batch. */
export function warnBatchNameDrift(ctx: ProjectContext, drifts: readonly ChapterNameDrift[]): void {
  if (drifts.length === 0) return;
  const examples = drifts.slice(0, EXAMPLES).map(({ index, hits: [hit] }) => {
    return `第${index}章「${hit?.found}」（档案写作「${hit?.expected}」）`;
  });
  ctx.adapter.notify.warn(
    `第 ${chapterNumbers(drifts)} 章出现疑似与设定/原作档案不一致的人名写法：${examples.join("、")}${WHAT_TO_DO}`,
  );
}

/** For "第 … 章". A name may be in every chapter of a long book, and the message says more than that. */
export function chapterNumbers(chapters: readonly { index: number }[]): string {
  const named = chapters.slice(0, CHAPTERS_NAMED).map(({ index }) => index);
  return named.join("、") + (chapters.length > named.length ? ` 等 ${chapters.length}` : "");
}

export function findNameDrift(
  canonical: readonly string[],
  { index, title }: CheckedChapter,
  text: string,
): ChapterNameDrift | undefined {
  const hits = findNameNearMisses(canonical, text, { limit: CHAPTER_NAME_DRIFT_LIMIT });
  return hits.length > 0 ? { index, title, hits } : undefined;
}

/** Puts the findings of these chapters in the place of their old ones, in one change of the report. */
export async function recordNameDriftToReview(
  project: Project,
  checked: readonly { chapter: CheckedChapter; drift: ChapterNameDrift | undefined }[],
): Promise<void> {
  // Mostly there is nothing to say, and the report on 2,000 chapters is long: a batch comes here with each of its own.
  const { review } = project;
  if (checked.every(({ chapter, drift }) => withNameDrift(review, chapter, drift) === review)) return;
  const before = project.rawDocs.review;
  await updateProjectDoc(project, "review", (report) => {
    const current = parseReviewDoc(report);
    const chapters = checked.reduce((list, { chapter, drift }) => withNameDrift(list, chapter, drift), current);
    return chapters === current ? report : serializeReviewDoc(chapters, report, current);
  });
  if (project.rawDocs.review !== before) notifyProjectChanged();
}

/** The same list when it says the same. */
function withNameDrift(
  chapters: ReviewChapter[],
  { index, title, id = "" }: CheckedChapter,
  drift: ChapterNameDrift | undefined,
): ReviewChapter[] {
  const entry = findReviewChapter(chapters, { index, id });
  const found = nameDriftReviewIssues(drift);
  if (found.length === 0 && !entry?.issues.some(isLocalRuleIssue)) return chapters;
  const issues = [...(entry?.issues ?? []).filter((issue) => !isLocalRuleIssue(issue)), ...found];
  const chapter = { index, title, id: id || (entry?.id ?? "") };
  const isEmpty = issues.length === 0 && !entry?.notes;
  return isEmpty ? removeReviewChapter(chapters, chapter) : upsertReviewChapter(chapters, chapter, issues);
}

function nameDriftReviewIssues(drift: ChapterNameDrift | undefined): ReviewIssue[] {
  return (drift?.hits ?? []).map(({ expected, found, count }) =>
    makeLocalRuleIssue({
      title: `人名写法疑似不一致：${found}`,
      dimension: "人设",
      severity: "中",
      quote: found,
      problem: `本地规则核对（非 AI）：正文写作「${found}」（${count} 处），而人物设定/原作档案登记的是「${expected}」。可能是笔误、译名漂移，也可能是尚未登记的新人物。`,
      advice: `确属同一人：把正文统一改成「${expected}」，或在设定里把「${found}」登记为别名；确属新人物：在人物设定或实体词表里登记它。改完重新写章或保存本章后，本条会自动消失。`,
      extra: [{ label: REPLACEMENT_LABEL, value: expected }],
    }),
  );
}
