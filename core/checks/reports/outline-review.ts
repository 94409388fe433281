/** The outline, judged by an editor before chapters are written from it, and revised by what he said. */
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { INSTRUCTION_MAX } from "../../ai/author-text.ts";
import { refusesBatch } from "../../ai/batch/batch-refusal.ts";
import { hostCommands, plannedTotalWithWarn, withCommandLock, withProject } from "../../ai/command-kit.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { analyzePlotDiversity, renderPlotDiversity } from "../../craft/plot/plot-diversity.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { isPlaceholderOutline } from "../../project/outline/outline-model.ts";
import { outlineReviewInstruction, parseOutlineReview } from "../../project/review/plan-reports.ts";
import { OUTLINE_REVIEW_VERDICTS } from "../../project/review/report-terms.ts";
import { cutToLength } from "../../text/word-count.ts";
import { outlineReviewRequest } from "./outline-review-request.ts";
import { OUTLINE_REPORT, reviewToReviseBy, reviewWithReport } from "./report-review.ts";

const REVISE_ANYWAY = "仍要修订大纲";
const REVIEW_STORYLINE = "先评审故事主线";
const START = "开始修订";

export async function outlineReview(ctx: ProjectContext, isBatchRunning: () => boolean): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, "评审大纲")) return;
  await withProject(ctx, async (project) => {
    if (!hasOutline(project)) {
      ctx.adapter.notify.warn("还没有可评审的大纲，请先生成大纲或在 outline.md 里手写。");
      return;
    }
    const finish = (text: string) => {
      if (!getSettings(ctx).plotDiversityEngine) return text;
      return `${text}\n\n${renderPlotDiversity(analyzePlotDiversity(project.outline))}`;
    };
    await withCommandLock(ctx, () =>
      reviewWithReport(ctx, project, OUTLINE_REPORT, () => outlinePrompt(ctx, project), finish),
    );
  });
}

function hasOutline({ outline }: Project): boolean {
  return outline.volumes.length > 0 && !isPlaceholderOutline(outline);
}

function outlinePrompt(ctx: ProjectContext, project: Project): Promise<Prompt> {
  const plannedTotal = plannedTotalWithWarn(project.premise, (message) => ctx.adapter.notify.warn(message));
  return outlineReviewRequest(ctx, project, project.outline, { name: "大纲评审", plannedTotal });
}

export async function reviseOutlineByReview(ctx: ProjectContext, isBatchRunning: () => boolean): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, "按评审修订大纲")) return;
  await withProject(ctx, async (project) => {
    if (!hasOutline(project)) {
      ctx.adapter.notify.warn("还没有可修订的大纲，请先生成大纲或在 outline.md 里手写。");
      return;
    }
    const review = await reviewToReviseBy(ctx, project, OUTLINE_REPORT, {
      subject: "大纲",
      best: OUTLINE_REVIEW_VERDICTS[0],
      parse: parseOutlineReview,
      reviewNow: () => hostCommands()?.outlineReview(),
    });
    if (!review || !(await confirmRevision(ctx, review.verdict))) return;
    const { runOutlineRevision } = await import("../revision/revise-outline.ts");
    const options = {
      label: "按评审修订大纲",
      temperature: getSettings(ctx).temperaturePlanning,
      tier: "planning",
    } as const;
    const instruction = cutToLength(outlineReviewInstruction(review), INSTRUCTION_MAX);
    await withCommandLock(ctx, () => runOutlineRevision(ctx, project, instruction, options));
  });
}

async function confirmRevision(ctx: ProjectContext, verdict: string): Promise<boolean> {
  const { interaction } = ctx.adapter;
  if (verdict !== "推倒重来") {
    const message = "将按大纲评审报告修订 outline.md，修订稿经 diff 确认后才写入；落盘后自动伏笔对账与全纲复检。";
    return (await interaction.confirm(message, [START], { level: "info", modal: true })) === START;
  }
  const message =
    "大纲评审判定「推倒重来」：卷结构问题严重，逐卷修订可能不如重新生成大纲（或先调整创作要求/故事主线再重生成）。要怎么处理？";
  const answer = await interaction.confirm(message, [REVISE_ANYWAY, REVIEW_STORYLINE], { level: "warn", modal: true });
  if (answer === REVIEW_STORYLINE) await hostCommands()?.synopsisReview();
  return answer === REVISE_ANYWAY;
}
