/** Rewrites the opening chapters, one after the other, by what the signing editor said of them. */
import { findChapter } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { readProjectDoc } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { requireApiKey } from "../../ai/api-key-dialog.ts";
import { refusesBatch } from "../../ai/batch/batch-refusal.ts";
import { hostCommands, withCommandLock, withProject } from "../../ai/command-kit.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import { areAllSaved, type UnsavedChapters } from "../../chapters/pick-chapter.ts";
import { writtenOutlineChapters } from "../../chapters/written-chapters.ts";
import { contractReviewInstructions, parseContractReview } from "../../project/review/contract-report.ts";
import { runChapterRevision } from "../revision/revise-chapter.ts";
import { OPENING_CHAPTERS } from "./contract-review.ts";
import { CONTRACT_REPORT, reportProblem } from "./report-review.ts";

const START = "开始重写";

export async function fixOpeningByContract(
  ctx: ProjectContext,
  openCandidates: CandidatePanelFactory,
  isBatchRunning: () => boolean,
  unsavedChapters: UnsavedChapters = () => [],
): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, "按评估重写章节")) return;
  await withProject(ctx, (project) => fixOpening(ctx, openCandidates, project, unsavedChapters));
}

async function fixOpening(
  ctx: ProjectContext,
  openCandidates: CandidatePanelFactory,
  project: Project,
  unsavedChapters: UnsavedChapters,
): Promise<void> {
  const { interaction, notify } = ctx.adapter;
  const text = await readProjectDoc(project, "contractReview");
  const review = reportProblem(CONTRACT_REPORT, text) === undefined ? parseContractReview(text) : undefined;
  if (!review) {
    const message = "还没有可用的签约评估报告（contract-review.md 缺失或格式不完整）。请先跑一次签约评估。";
    await offerReview(ctx, message, "立即评估", "warn");
    return;
  }
  const chapters = (await writtenOutlineChapters(project)).slice(0, OPENING_CHAPTERS);
  const [first, last] = [chapters[0], chapters.at(-1)];
  if (!first || !last) {
    notify.warn("还没有任何已写正文的章节，请先生成正文。");
    return;
  }
  if (!areAllSaved(ctx, chapters, unsavedChapters(project))) return;
  const question = `将按签约评估报告依次重写第 ${first.index}~${last.index} 章（共 ${chapters.length} 章）。每章生成后弹候选面板确认，可随时放弃单章；剧情走向与篇幅量级保持不变。`;
  if ((await interaction.confirm(question, [START], { level: "warn", modal: true })) !== START) return;
  // Once for all chapters: without a key each of them would ask for it again.
  if (!(await requireApiKey(ctx))) return;

  const rewritten = await withCommandLock(ctx, async () => {
    let count = 0;
    for (const chapter of chapters) {
      // The author may have worked on it while he chose among the versions of the one before.
      const present = (await findChapter(project, chapter))?.content.trim();
      if (!present) continue;
      if (!areAllSaved(ctx, [chapter], unsavedChapters(project))) continue;
      const instruction = contractReviewInstructions(review, present, chapter.index);
      if (await runChapterRevision(ctx, openCandidates, project, chapter, instruction)) count++;
    }
    return count;
  });
  if (!rewritten) return;
  const done = `已按签约评估重写 ${rewritten}/${chapters.length} 章。是否重新评估一次，看问题是否消除？`;
  await offerReview(ctx, done, "重新签约评估", "info");
}

/** The new review takes the lock itself. */
async function offerReview(ctx: ProjectContext, message: string, start: string, level: "info" | "warn"): Promise<void> {
  const answer = await ctx.adapter.interaction.confirm(message, [start], { level });
  if (answer === start) await hostCommands()?.contractReview({ contractScope: "opening" });
}
