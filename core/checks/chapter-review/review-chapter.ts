import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { generateOnlyOneShot } from "../../ai/generation/one-shot.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { rejectToRawFile } from "../../ai/task-reports.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { partitionByQuote } from "../../project/review/quote-search.ts";
import { findsNoFault, reviewFindings } from "../../project/review/report-reply.ts";
import { REVIEW_MODE_LABELS, type ReviewMode } from "../../project/review/review-cadence.ts";
import {
  CONSISTENCY_DIMENSIONS,
  FANDOM_DIMENSIONS,
  PACING_DIMENSIONS,
  type ReviewIssue,
  validateReviewIssues,
} from "../../project/review/review-issues.ts";
import { buildReviewRequest } from "./review-request.ts";

const MAX_TOKENS: Record<ReviewMode, number> = { pacing: 4096, full: 8192 };
const NAMED_PROBLEMS = 3;

const DIMENSIONS: Record<ReviewMode, readonly string[]> = {
  pacing: PACING_DIMENSIONS,
  full: [...PACING_DIMENSIONS, ...CONSISTENCY_DIMENSIONS, ...FANDOM_DIMENSIONS],
};

export interface ReviewedChapter {
  index: number;
  title: string;
  id: string;
  /** Empty when the model found nothing. */
  issues: ReviewIssue[];
  /** Of the texts as they were read, so that what the author writes meanwhile counts as changed. */
  fingerprint: number;
}

export interface ReviewRun {
  mode: ReviewMode;
  /** What local rules found in a chapter, a line each. */
  localIssues(chapter: { index: number; content: string }): string;
  /** Of several chapters: they have one progress card in common. */
  signal?: AbortSignal;
}

/** "skipped" when this chapter gives nothing to report, "ended" when the next one couldn't either. */
export async function reviewOneChapter(
  ctx: ProjectContext,
  project: Project,
  chapter: OutlineChapter,
  { mode, localIssues, signal }: ReviewRun,
): Promise<ReviewedChapter | "skipped" | "ended"> {
  const { notify } = ctx.adapter;
  const { index, title, id = "" } = chapter;
  const settings = getSettings(ctx);
  const label = REVIEW_MODE_LABELS[mode];
  const request = await buildReviewRequest(ctx, project, chapter, mode, localIssues);
  if (!request) return "skipped";

  const result = await generateOnlyOneShot(
    ctx,
    {
      ...request.prompt,
      label: `AI ${label} · 第${index}章`,
      category: request.isDeep ? "AI 体检（深审读档）" : "AI 体检",
      temperature: settings.temperaturePolish,
      tier: mode === "full" ? settings.reviewTier : "cheap",
      maxTokens: MAX_TOKENS[mode],
      autoContinue: true,
    },
    signal,
    signal === undefined,
  );
  if (!result.ok) {
    if (result.error.kind === "aborted") return "ended";
    notify.error(`生成失败：${formatLlmError(result.error)}`);
    // Without a key or credit no further chapter would fare better.
    return result.error.kind === "auth" ? "ended" : "skipped";
  }

  const reject = async (reason: string) => {
    const message = (path: string) => `第${index}章的${label}结果${reason}，未写入报告；原样保存到 ${path}。`;
    await rejectToRawFile(ctx, project, "review", result.text, message);
    return "skipped" as const;
  };
  if (result.truncated) return reject("被输出上限截断");
  const isFaultless = findsNoFault(result.text);
  const issues = isFaultless ? [] : reviewFindings(result.text);
  if (issues.length === 0 && !isFaultless) {
    return reject("没有解析出任何意见，也没有明确「无问题」表态（疑似闲聊或拒答）");
  }
  const problems = issues.length > 0 ? validateReviewIssues(issues, DIMENSIONS[mode]) : [];
  if (problems.length > 0) return reject(`不符合约定格式（${nameProblems(problems)}）`);
  const { kept, dropped } = partitionByQuote(issues, request.sentText);
  if (dropped.length > 0 && kept.length === 0) return reject("所有意见的引文都在正文中定位不到（疑似编造）");
  if (dropped.length > 0) {
    const titles = dropped.map((issue) => `「${issue.title || "无标题"}」`).join("、");
    notify.warn(
      `第${index}章有 ${dropped.length} 条意见的引文在正文中定位不到（疑似编造），已丢弃：${titles}；其余 ${kept.length} 条照常写入报告。`,
    );
  }
  return { index, title, id, issues: kept, fingerprint: request.fingerprint };
}

function nameProblems(problems: readonly string[]): string {
  const named = problems.slice(0, NAMED_PROBLEMS).join("；");
  return problems.length > NAMED_PROBLEMS ? `${named}等共 ${problems.length} 处` : named;
}
