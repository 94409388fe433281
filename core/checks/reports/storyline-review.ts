/** The story line, judged by an editor before an outline is made of it, and revised by what he said. */
import type { Project } from "../../../src/platform/book/project.ts";
import { readProjectDoc } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { INSTRUCTION_MAX } from "../../ai/author-text.ts";
import { refusesBatch } from "../../ai/batch/batch-refusal.ts";
import { hostCommands, plannedTotalWithWarn, withCommandLock, withProject } from "../../ai/command-kit.ts";
import { warnIfPromptOverBudget } from "../../ai/context/budget-warnings.ts";
import { promptRoom } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { buildSynopsisReviewPrompt } from "../../craft/prompts/storyline-review.ts";
import { deadAfter, deadSection } from "../../planning/outline/written-digest.ts";
import { hasSynopsisMainline, parseSynopsis } from "../../project/bible/storyline.ts";
import {
  parseSynopsisReview,
  renderSynopsisForReview,
  synopsisReviewInstruction,
} from "../../project/review/plan-reports.ts";
import { SYNOPSIS_REVIEW_VERDICTS } from "../../project/review/report-terms.ts";
import { cutToLength } from "../../text/word-count.ts";
import { promptWithinRoom } from "../passage-canon.ts";
import { reviewToReviseBy, reviewWithReport, SYNOPSIS_REPORT } from "./report-review.ts";

export async function synopsisReview(ctx: ProjectContext, isBatchRunning: () => boolean): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, "评审故事主线")) return;
  await withProject(ctx, async (project) => {
    if (!(await hasMainline(project))) {
      ctx.adapter.notify.warn("还没有故事主线，请先生成故事主线（或在 synopsis.md 里手写），再评审。");
      return;
    }
    await withCommandLock(ctx, () =>
      reviewWithReport(ctx, project, SYNOPSIS_REPORT, () => storylinePrompt(ctx, project)),
    );
  });
}

async function hasMainline(project: Project): Promise<boolean> {
  return hasSynopsisMainline(parseSynopsis(await readProjectDoc(project, "synopsis")));
}

async function storylinePrompt(ctx: ProjectContext, project: Project): Promise<Prompt | undefined> {
  const { notify } = ctx.adapter;
  const synopsis = parseSynopsis(await readProjectDoc(project, "synopsis"));
  if (!hasSynopsisMainline(synopsis)) {
    notify.warn("故事主线内容为空，无法评审。");
    return undefined;
  }
  const synopsisText = renderSynopsisForReview(synopsis);
  const plannedTotal = plannedTotalWithWarn(project.premise, (message) => notify.warn(message));
  const settings = getSettings(ctx);
  const room = promptRoom(settings, "planning", settings.maxOutputTokens);
  const deadText = deadSection(deadAfter(project, 0));
  const prompt = promptWithinRoom(settings, project, room, { text: synopsisText }, (persona, settingCards) =>
    buildSynopsisReviewPrompt({ persona, settingCards, synopsisText, plannedTotal, deadText }),
  );
  warnIfPromptOverBudget(ctx, "主线评审", prompt.system, prompt.user);
  return prompt;
}

export async function reviseSynopsisByReview(ctx: ProjectContext, isBatchRunning: () => boolean): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, "按评审修订主线")) return;
  await withProject(ctx, async (project) => {
    if (!(await hasMainline(project))) {
      ctx.adapter.notify.warn("还没有故事主线，请先生成故事主线，再按评审修订。");
      return;
    }
    const review = await reviewToReviseBy(ctx, project, SYNOPSIS_REPORT, {
      subject: "主线",
      best: SYNOPSIS_REVIEW_VERDICTS[0],
      parse: parseSynopsisReview,
      reviewNow: () => hostCommands()?.synopsisReview(),
    });
    if (!review || !(await confirmRevision(ctx, review.verdict))) return;
    const instruction = cutToLength(synopsisReviewInstruction(review), INSTRUCTION_MAX);
    const { reviseStoryline } = await import("../revision/revise-storyline.ts");
    await withCommandLock(ctx, () => reviseStoryline(ctx, project, instruction));
  });
}

async function confirmRevision(ctx: ProjectContext, verdict: string): Promise<boolean> {
  const isLost = verdict === "推倒重来";
  const start = isLost ? "仍要修订" : "开始修订";
  const message = isLost
    ? "主线评审判定「推倒重来」：主线问题严重，逐条修订可能不如按创作要求重新生成故事主线（「故事主线」页的「重新生成」）。仍要按评审意见修订吗？"
    : "将按主线评审报告修订 synopsis.md，修订稿经 diff 确认后才写入；六个小节结构保持不变。";
  const options = { level: isLost ? "warn" : "info", modal: true } as const;
  return (await ctx.adapter.interaction.confirm(message, [start], options)) === start;
}
