/** A fault in chapter 1 is copied by every chapter after it, so it is better mended first. */
import type { Project } from "../../src/platform/book/project.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import type { ReviewChapter } from "../project/review/review-document.ts";
import { normalizeSeverity, reviewIssueId } from "../project/review/review-issues.ts";

interface FirstChapterGateResult {
  blocked: boolean;
  /** Findings that speak against going on. */
  high: number;
  /** "" without any. */
  message: string;
}

export interface FirstChapterGateInput {
  review: readonly ReviewChapter[];
  /** Ids of findings that the author dismissed. */
  ignoredIssues: readonly string[];
  targetIndex: number;
  /** Rewriting a chapter that is there asks nothing. */
  targetWritten: boolean;
  mode: "block" | "warn";
}

function countChapterOneHardIssues(review: readonly ReviewChapter[], ignoredIssues: readonly string[]): number {
  const issues = review.find(({ index }) => index === 1)?.issues ?? [];
  return issues.filter(
    (issue) =>
      issue.kind === "consistency" &&
      normalizeSeverity(issue.severity) === "high" &&
      !ignoredIssues.includes(reviewIssueId(1, issue)),
  ).length;
}

export function evaluateFirstChapterGate(input: FirstChapterGateInput): FirstChapterGateResult {
  const { review, ignoredIssues, targetIndex, targetWritten, mode } = input;
  const isAsked = targetIndex > 1 && !targetWritten;
  const high = isAsked ? countChapterOneHardIssues(review, ignoredIssues) : 0;
  if (high === 0) return { blocked: false, high: 0, message: "" };
  const blocked = mode === "block";
  const consequence = blocked
    ? `暂不生成第 ${targetIndex} 章。先改第 1 章并重跑体检（设定类硬伤清零后自动放行）；确实要带着问题继续，可到设置把「第 1 章评审门」改成「只提示」。`
    : `本次仍会生成第 ${targetIndex} 章（只提示）。建议先改第 1 章并重跑体检；本次按设置只提示，不拦生成。`;
  return { blocked, high, message: `第 1 章体检还有 ${high} 条高严重度的设定/一致性硬伤，${consequence}` };
}

/** False when that chapter has to wait. The author hears of the faults either way. */
export async function passesFirstChapterGate(
  ctx: ProjectContext,
  { review, meta }: Project,
  target: Pick<FirstChapterGateInput, "targetIndex" | "targetWritten">,
): Promise<boolean> {
  const { notify, interaction } = ctx.adapter;
  const mode = getSettings(ctx).firstChapterGate;
  const gate = evaluateFirstChapterGate({ review, ignoredIssues: meta.ignoredIssues, mode, ...target });
  if (gate.blocked) await interaction.confirm(gate.message, ["知道了"], { level: "warn", modal: true });
  else if (gate.high > 0) notify.warn(gate.message);
  return !gate.blocked;
}
