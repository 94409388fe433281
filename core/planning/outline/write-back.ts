/** Brings the outline back in line with the written book: the author picks findings, a model works them in. */

import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { refusesBatch } from "../../ai/batch/batch-refusal.ts";
import { withCommandLock, withProject } from "../../ai/command-kit.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import {
  type OutlineSyncProposal,
  outlineSyncInstruction,
  readSyncProposals,
  SYNC_PROPOSAL_PREFIX,
  sortProposals,
} from "../../checks/reports/sync-proposals.ts";
import { runOutlineRevision } from "../../checks/revision/revise-outline.ts";
import { isPlaceholderOutline } from "../../project/outline/outline-model.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import { readOutlineBlocks } from "../../project/restructure/outline-commit.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { cutToLength } from "../../text/word-count.ts";
import { pruneOutlineSyncSnapshots } from "./outline-snapshots.ts";
import { dropWriteBack, openWriteBack, recordWriteBack, settlePendingOutlineSync } from "./write-back-record.ts";

const SEVERITY_LABELS = { high: "高", medium: "中", info: "微调" } as const;
const SOURCE_LABELS = { drift: "漂移", deviation: "体检" } as const;
const DETAIL_LENGTH = 60;
const CHECK_NOW = "立即体检";
const START = "开始回写";

/** Takes the task lock itself, for the revision alone. */
export async function outlineSyncFromReports(ctx: ProjectContext, isBatchRunning: () => boolean): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, "回写大纲")) return;
  await withProject(ctx, async (project) => {
    const { interaction, notify } = ctx.adapter;
    if (!(await hasOutline(ctx, project))) return;
    const protectedIds = await settlePendingOutlineSync(ctx, project);
    if (!(await withCommandLock(ctx, () => followOutlineText(ctx, project)))) return;
    const reports = await readReports(project);
    if (!reports.drift.trim() && !reports.deviation.trim()) {
      if (!reports.complete) return notify.error("检测报告读不出来，请重试。");
      await offerCheck(ctx, isBatchRunning);
      return;
    }
    const all = readSyncProposals(reports.drift, reports.deviation);
    if (reports.complete) await forgetOutdatedIds(project, all, protectedIds);
    const open = all.filter(({ id }) => !project.meta.ignoredIssues.includes(id));
    if (!open.length) {
      notify.info("检测报告里没有待回写的提案（其余条目已忽略或判定正常）。");
      return;
    }
    const labels = open.map(proposalLine);
    const ticked = await interaction.pickMany(labels, "勾选要回写进大纲的提案（不勾的保持原样；改正文的不要勾）");
    const picked = open.filter((_, at) => ticked?.includes(labels[at] ?? ""));
    if (!picked.length) return;
    const { text, kept, dropped } = outlineSyncInstruction(picked);
    if (!kept) {
      notify.info(
        "勾选的提案单条都超出单次修改要求容量（>4000 字），未发起回写；可拆分勾选，或先精简检测报告的依据文本后重试。",
      );
      return;
    }
    const question = `将按 ${picked.length} 条提案回写 outline.md，修订稿经 diff 确认后才写入；落盘后自动伏笔对账与全纲复检，并在 .novel/outline-sync/ 留回写前快照。`;
    if ((await interaction.confirm(question, [START], { modal: true })) !== START) return;
    if (dropped) {
      notify.warn(`有 ${dropped} 条低优先级提案超出单次修改要求容量，未纳入本次回写；可稍后再次回写。`);
    }
    const applied = sortProposals(picked).slice(0, kept);
    await withCommandLock(ctx, () => reviseOutline(ctx, project, text, applied));
  });
}

async function hasOutline(ctx: ProjectContext, project: Project): Promise<boolean> {
  const { notify } = ctx.adapter;
  if (isPlaceholderOutline(project.outline)) {
    notify.warn("还没有可回写的大纲，请先生成大纲或在 outline.md 里手写。");
    return false;
  }
  if ((await readOutlineBlocks(project)).degraded) {
    notify.warn("大纲缺少三级章节结构（只有卷级 ## 标题），请先让 AI 重新生成大纲后再回写。");
    return false;
  }
  return true;
}

/** `complete` when both could be read: only then does a missing finding mean that there is none. */
async function readReports(project: Project): Promise<{ drift: string; deviation: string; complete: boolean }> {
  const [drift, deviation] = await Promise.allSettled(
    (["outlineDrift", "canonDeviation"] as const).map((kind) => readTextForUpdate(project.fs, docPath(project, kind))),
  );
  const textOf = (read: PromiseSettledResult<string> | undefined) => (read?.status === "fulfilled" ? read.value : "");
  const complete = drift?.status === "fulfilled" && deviation?.status === "fulfilled";
  return { drift: textOf(drift), deviation: textOf(deviation), complete };
}

async function offerCheck(ctx: ProjectContext, isBatchRunning: () => boolean): Promise<void> {
  const message =
    "还没有可回写的检测报告。大纲回写依据「正文↔大纲漂移检测」（写章后自动跑）或「主线偏差体检」的待处理条目。";
  const answer = await ctx.adapter.interaction.confirm(message, [CHECK_NOW], { level: "warn", modal: false });
  if (answer !== CHECK_NOW) return;
  const { checkDeviation } = await import("../../checks/reports/check-deviation.ts");
  await checkDeviation(ctx, isBatchRunning);
}

/** A dismissal lasts as long as its finding. */
async function forgetOutdatedIds(
  project: Project,
  proposals: readonly OutlineSyncProposal[],
  protectedIds: ReadonlySet<string>,
): Promise<void> {
  const known = new Set([...protectedIds, ...proposals.map(({ id }) => id)]);
  const { ignoredIssues } = project.meta;
  const kept = ignoredIssues.filter((id) => !id.startsWith(SYNC_PROPOSAL_PREFIX) || known.has(id));
  if (kept.length < ignoredIssues.length) await saveProjectMeta(project, { ...project.meta, ignoredIssues: kept });
}

function proposalLine({ severity, source, kind, title, chapters, detail }: OutlineSyncProposal, at: number): string {
  const where = chapters.length ? `第${chapters.join("、")}章` : "未定位章节";
  const tags = [SEVERITY_LABELS[severity], SOURCE_LABELS[source], kind].join("·");
  return `${at + 1}. [${tags}] ${title}（${where}）：${cutToLength(collapseBlanks(detail), DETAIL_LENGTH)}`;
}

async function reviseOutline(
  ctx: ProjectContext,
  project: Project,
  instruction: string,
  proposals: readonly OutlineSyncProposal[],
): Promise<void> {
  let isCommitted = false;
  try {
    await runOutlineRevision(ctx, project, instruction, {
      label: "大纲回写",
      temperature: getSettings(ctx).temperaturePlanning,
      tier: "planning",
      beforeCommit: () => openWriteBack(project, proposals),
      onCommitted: async () => {
        isCommitted = true;
        const pending = project.meta.outlineSyncPending;
        if (pending) await recordWriteBack(project, pending);
        await pruneOutlineSyncSnapshots(project);
      },
    });
  } finally {
    const pending = project.meta.outlineSyncPending;
    if (pending && !isCommitted) await dropWriteBack(project, pending);
  }
}
