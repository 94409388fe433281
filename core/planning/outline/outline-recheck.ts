/** After every change that a model made to the outline: one review of the whole, so that its verdict is about this plan. */
import type { Project } from "../../../src/platform/book/project.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { runCheapTask } from "../../ai/generation/cheap-task.ts";
import { isCutOff } from "../../ai/generation/reply-text.ts";
import { formatLlmError, LlmError } from "../../ai/llm-errors.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { outlineReviewRequest } from "../../checks/reports/outline-review-request.ts";
import { saveReport } from "../../checks/reports/report-files.ts";
import { analyzePlotDiversity, renderPlotDiversity } from "../../craft/plot/plot-diversity.ts";
import { DEFAULT_PLANNED_TOTAL } from "../../project/bible/premise.ts";
import { type Outline, outlineChapters } from "../../project/outline/outline-model.ts";
import { outlineReviewVerdict, parseOutlineReview, validateOutlineReview } from "../../project/review/plan-reports.ts";
import { withPlainFields } from "../../project/review/report-reply.ts";
import { OUTLINE_REVIEW_VERDICTS } from "../../project/review/report-terms.ts";
import { ensureTitleHeading } from "../../project/review/teardown-text.ts";
import { generatedDocument } from "../../text/generated-document.ts";

const MAX_TOKENS = 4096;
const SAVED = "大纲已正常保存";

/** Only reports. Never fails: the outline is saved by now. */
export async function autoOutlineRecheck(ctx: ProjectContext, project: Project, outline: Outline): Promise<void> {
  if (!getSettings(ctx).outlineRecheckEnabled || !outlineChapters(outline).length) return;
  try {
    await ctx.adapter.interaction.withProgress({ title: "正在复检新大纲…", cancellable: true }, (_, signal) =>
      recheck(ctx, project, outline, signal),
    );
  } catch (error) {
    if (error instanceof LlmError && error.kind === "aborted") return;
    ctx.adapter.notify.warn(`全纲复检失败：${formatLlmError(error)}（${SAVED}，可用检查中心的「评审大纲」手动复检）。`);
  }
}

async function recheck(ctx: ProjectContext, project: Project, outline: Outline, signal: AbortSignal): Promise<void> {
  const { notify } = ctx.adapter;
  const plannedTotal = project.premise.chapterCount || DEFAULT_PLANNED_TOTAL;
  const prompt = await outlineReviewRequest(ctx, project, outline, { name: "全纲复检", plannedTotal });
  const reply = await runCheapTask(ctx, prompt, MAX_TOKENS, {
    tier: "planning",
    category: "大纲复检",
    retryOnTruncate: true,
    signal,
  });
  if (!reply) return;
  if (isCutOff(reply)) {
    notify.warn(`全纲复检报告被输出上限截断，未写入（${SAVED}）。`);
    return;
  }
  const report = ensureTitleHeading(withPlainFields(generatedDocument(reply.text)), "大纲评审报告");
  const problem = parseOutlineReview(report) ? validateOutlineReview(report)[0] : "没有任何约定小节";
  if (problem) {
    notify.warn(`全纲复检结果不符合约定格式（${problem}），未写入报告（${SAVED}）。`);
    return;
  }
  const diversity = getSettings(ctx).plotDiversityEngine ? renderPlotDiversity(analyzePlotDiversity(outline)) : "";
  await saveReport(project, "outlineReview", diversity ? `${report}\n\n${diversity}` : report);
  notifyProjectChanged();

  const verdict = outlineReviewVerdict(report);
  if (verdict === OUTLINE_REVIEW_VERDICTS[0]) {
    notify.info(`全纲复检通过：判定「${verdict}」（outline-review.md）。`);
  } else if (verdict) {
    notify.warn(
      `全纲复检判定「${verdict}」：详见 outline-review.md（只报不改，请人工调整、走「重生成本卷」，或在检查中心点「按评审修订大纲」一键修订）。`,
    );
  } else {
    notify.info("全纲复检完成，已写入 outline-review.md。");
  }
}
