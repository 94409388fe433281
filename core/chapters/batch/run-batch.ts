/** Writes the chapters that are missing, one after another in the order of the outline, until all are there or one fails. */
import {
  currentChapters,
  listChapters,
  nearestBefore,
  writtenChapterIndexes,
} from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { type ProjectMeta, saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { BatchRunOptions } from "../../ai/batch/batch-controller.ts";
import { type BatchProgress, stoppedProgress } from "../../ai/batch/batch-progress.ts";
import { modelForTier } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { tokenCalibrationFactor } from "../../ai/usage/ledger-file.ts";
import { canonNameForms } from "../../checks/names/known-names.ts";
import { warnBatchNameDrift } from "../../checks/names/name-drift.ts";
import { clichePhrases } from "../../checks/words/term-list-file.ts";
import { loadMaterialTips } from "../../craft/tips/material-tips.ts";
import { summarizeBatchContract } from "../../project/outline/contract-gate.ts";
import { outlineChapters } from "../../project/outline/outline-model.ts";
import { failureText } from "../../text/failure-text.ts";
import { recentChapterWindow } from "../context-limits.ts";
import { currentChapter } from "../current-chapter.ts";
import { type BatchWork, writeBatchChapter } from "./batch-chapter.ts";

export async function runBatch(
  ctx: ProjectContext,
  project: Project,
  { autoAccept, signal, onProgress }: BatchRunOptions,
): Promise<BatchProgress> {
  const { notify } = ctx.adapter;
  let written: ReadonlySet<number>;
  try {
    written = await writtenChapterIndexes(project, { strict: true });
  } catch (error) {
    notify.error(`批量未启动：${failureText(error, "读取章节目录失败")}`);
    return stoppedProgress();
  }
  const pending = outlineChapters(project.outline).filter(({ index }) => !written.has(index));
  const settings = getSettings(ctx);
  // Each chapter gets its beats right before it is written: none are missing yet.
  summarizeBatchContract(ctx, pending, { ...settings, beatsRollingGenerate: false });
  const progress: BatchProgress = { ...emptyRecord(), ...countWritten(project, written), status: "running" };
  const report = () => onProgress(structuredClone(progress));
  const work: BatchWork = {
    ctx,
    project,
    autoAccept,
    signal,
    once: {
      cliches: await clichePhrases(ctx, project),
      tokenCalibration: (await tokenCalibrationFactor(ctx, modelForTier(settings, "creative"))) ?? null,
      materialTips: await loadMaterialTips(ctx, project),
      names: canonNameForms(project),
    },
    findings: progress,
    nameDrifts: [],
    told: { overBudget: false, crowded: false },
  };
  report();
  await noteStatus(project, "running");
  let isCancelled = false;
  try {
    for (const planned of pending) {
      if (signal.aborted) break;
      const files = currentChapters(project, await listChapters(project, { strict: true }));
      const texts = files.filter(({ content }) => content.trim());
      written = new Set(texts.map(({ index }) => index));
      Object.assign(progress, countWritten(project, written));
      const chapter = currentChapter(project, planned);
      // The author may have written it himself since the run began.
      if (!chapter || written.has(chapter.index)) continue;
      Object.assign(progress, { current: chapter.index, title: chapter.title });
      report();
      isCancelled = !(await writeBatchChapter(work, chapter, {
        baseline: files.find(({ index }) => index === chapter.index)?.content ?? "",
        written,
        recent: nearestBefore(texts, chapter.index, recentChapterWindow(settings)),
      }));
      if (isCancelled) break;
    }
    isCancelled ||= signal.aborted;
    progress.status = isCancelled ? "stopped" : "done";
    if (isCancelled) progress.stopReason = "cancelled";
  } catch (error) {
    progress.status = "stopped";
    progress.stopReason = signal.aborted ? "cancelled" : "error";
    if (!signal.aborted) notify.error(`批量生成中断：${failureText(error, "未知错误")}`);
  } finally {
    await noteStatus(project, "idle");
  }
  // Where the folder can't be read now, the last count stands.
  written = await writtenChapterIndexes(project, { strict: true }).catch(() => written);
  Object.assign(progress, countWritten(project, written));
  warnBatchNameDrift(ctx, work.nameDrifts);
  report();
  return progress;
}

function emptyRecord(): BatchProgress {
  return structuredClone(stoppedProgress());
}

/** Files of chapters that the outline dropped are not counted. */
function countWritten({ outline }: Project, written: ReadonlySet<number>): Pick<BatchProgress, "total" | "completed"> {
  const chapters = outlineChapters(outline);
  return { total: chapters.length, completed: chapters.filter(({ index }) => written.has(index)).length };
}

/** For the record only, and nobody reads it. */
async function noteStatus(project: Project, status: ProjectMeta["batch"]["status"]): Promise<void> {
  await saveProjectMeta(project, { ...project.meta, batch: { ...project.meta.batch, status } }).catch(() => {});
}
