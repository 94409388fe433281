/** Starts the writing of all chapters that are missing, goes on after a failure if the author likes, and reports. */
import type { Project } from "../../../src/platform/book/project.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { claimForWindow } from "../../../src/platform/window-claim.ts";
import type { BatchController } from "../../ai/batch/batch-controller.ts";
import { type BatchProgress, pendingChapters } from "../../ai/batch/batch-progress.ts";
import { hostCommands, requireRealOutline, requireSynopsis, withProject } from "../../ai/command-kit.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { isTaskLockHeld, withTaskLock } from "../../ai/task-lock.ts";
import { pendingCanonPatches } from "../../project/canon/staged-patches-file.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import { failureText } from "../../text/failure-text.ts";
import { passesFirstChapterGate } from "../first-chapter-gate.ts";
import { batchReportLines, uniteFindings } from "./batch-report.ts";

/**
 * Five resumptions besides the first start, so six runs at most: with five runs done the loop may
 * still ask, with six it ends without a question.
 */
const BATCH_RESUME_MAX = 5;
const START = "开始生成";
const RESUME = "接着生成";
const ANOTHER_TASK = "另一个任务正在进行（AI 生成或结构调整），请等它结束后再启动批量。";
const MERGE_PATCHES = "并账设定补丁";
const SYNC_CANON = "回流设定增量";

export async function batchGenerate(ctx: ProjectContext, batch: BatchController): Promise<void> {
  const { notify, interaction } = ctx.adapter;
  if (isTaskLockHeld()) {
    // Before the questions: one of them may start a generation of its own.
    notify.warn(batch.isRunning() ? "已有批量生成任务在运行，请先停止。" : ANOTHER_TASK);
    return;
  }
  await withProject(ctx, async (project) => {
    if (!(await requireSynopsis(ctx, project, "批量生成章节")) || !(await requireRealOutline(ctx, project))) return;
    // This comes before the pending chapters are read, so that their numbers and titles are those
    // of the outline as it stands after this step. A falsy result ends the command.
    if (!(await withTaskLock("结构调整", () => followOutlineText(ctx, project)))) return;
    let pending: OutlineChapter[];
    try {
      // A directory that can't be read must not pass for an empty list: the author would be told
      // that all chapters have text.
      pending = await pendingChapters(project, { strict: true });
    } catch (error) {
      notify.error(failureText(error, "读取章节目录失败，批量未启动。"));
      return;
    }
    // Both are undefined just when nothing is pending; with a single chapter they are the same
    // one, and the question names it twice.
    const [first, last] = [pending[0], pending.at(-1)];
    if (!first || !last) {
      notify.info("所有章节都已有正文，无需生成。");
      return;
    }
    // While chapter 1 itself is missing, it comes first anyway.
    const target = { targetIndex: first.index, targetWritten: false };
    if (!(await passesFirstChapterGate(ctx, project, target))) return;
    const mode = getSettings(ctx).autoAcceptBatch ? "将自动接受结果，不弹确认" : "每章生成后会弹出 diff 让你确认";
    const question = `即将生成 ${pending.length} 章（第${first.index}章 ~ 第${last.index}章）。${mode}。`;
    // A dialog closed without a choice doesn't equal START either, so nothing is paid for without
    // a clear yes.
    if ((await interaction.confirm(question, [START], { level: "warn", modal: true })) !== START) return;

    // One claim spans all runs and the questions between them. Were it taken for each run, another
    // window could begin the same book while the author thinks about resuming.
    const runs = await runInOneWindow(project, async () => {
      const runs = [await batch.start(project)];
      while (runs.length <= BATCH_RESUME_MAX && (await wantsToResume(ctx, project, runs.at(-1)))) {
        runs.push(await batch.start(project));
      }
      return runs;
    });
    if (!runs) {
      notify.warn(ANOTHER_TASK);
      return;
    }
    // Reached after a stopped run as well, since the chapters saved before the stop are in the
    // book all the same.
    notifyProjectChanged();
    await reportBatch(ctx, project, runs);
  });
}

/** Two windows would write, and pay for, the same chapters. Undefined when another one has a batch of this book. */
async function runInOneWindow<Result>({ root }: Project, action: () => Promise<Result>): Promise<Result | undefined> {
  // The book's root is part of the key, so a batch of one book doesn't keep another window from
  // writing a different one.
  const release = await claimForWindow(
    `quillery batch: ${root}`,
    async () => false,
    () => {},
  );
  // Without a claim the falsy value goes back and the action never starts. With one, finally gives
  // it back even when the action throws.
  return release && action().finally(release);
}

async function wantsToResume(ctx: ProjectContext, project: Project, last: BatchProgress | undefined): Promise<boolean> {
  // Only a failure leads to the question. A run that the author cancelled ends here, for he has
  // just said that he wants it to stop.
  if (last?.status !== "stopped" || last.stopReason !== "error") return false;
  // Unlike at the start, a failed read counts as nothing left to resume: the batch ends with its
  // report and no further error.
  const pending = await pendingChapters(project, { strict: true }).catch(() => []);
  if (pending.length === 0) return false;
  const question = `批量生成中断（已完成 ${last.completed}/${last.total} 章）。要接着生成剩余 ${pending.length} 章吗？`;
  const choices = [RESUME, "先停下"] as const;
  return (await ctx.adapter.interaction.confirm(question, choices, { level: "warn", modal: true })) === RESUME;
}

/** In dialogs that stay until he reads them: at night notices would come and go unseen. */
async function reportBatch(ctx: ProjectContext, project: Project, runs: readonly BatchProgress[]): Promise<void> {
  const { interaction, notify } = ctx.adapter;
  // A refused start answers an earlier batch's record.
  const lines = batchReportLines(uniteFindings(runs.filter((run) => run.status === "done" || run.stopReason)));
  const last = runs.at(-1);
  // The last run decides how this ends. After a stop there is no success line, but findings about
  // chapters already saved are still shown, those of earlier runs among them.
  if (last?.status !== "done") {
    if (lines.length > 0) await interaction.confirm(lines.join("\n\n"), ["知道了"], { level: "info" });
    return;
  }
  const result = `批量生成完成，共 ${last.completed}/${last.total} 章。`;
  if (last.completed === 0) {
    notify.info(result);
    return;
  }
  // If the staged patches can't be read they count as none, so that the report of a finished batch
  // still appears, without the offer to merge.
  const staged = await pendingCanonPatches(project).then(
    ({ blocks }) => blocks.length,
    () => 0,
  );
  const patches =
    staged > 0
      ? `正文尾段攒了 ${staged} 章设定补丁——并账只读这些补丁（不重发正文），逐份 diff 确认后合并人物状态/实体/时间线/伏笔；圣经仍要回流。`
      : "";
  const choices = staged > 0 ? [MERGE_PATCHES, SYNC_CANON] : [SYNC_CANON];
  // Closing the dialog matches neither choice and nothing follows. The merge is on offer just when
  // patches are staged; the sync always is.
  const answer = await interaction.confirm([result + patches, ...lines].join("\n\n"), choices, { level: "info" });
  if (answer === MERGE_PATCHES) await hostCommands()?.applyCanonPatch();
  else if (answer === SYNC_CANON) await hostCommands()?.syncCanon();
}

/**
 * Returns without waiting for the run to end. The batchGenerate call under way gets the stopped
 * run later, with a reason other than an error, and so doesn't offer to resume.
 */
export function stopBatch(ctx: ProjectContext, batch: BatchController): void {
  const { notify } = ctx.adapter;
  if (!batch.isRunning()) {
    notify.info("当前没有正在运行的批量生成任务。");
    return;
  }
  batch.stop();
  notify.info("已请求停止，正在生成的章节随即中止。");
}
