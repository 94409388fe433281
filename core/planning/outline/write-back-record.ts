/**
 * Which findings have been written back into the outline. The record is opened right before the outline changes and closed
 * right after, so that whatever ended the program in between can be told the next time.
 */
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import {
  OUTLINE_SYNC_LOG_MAX,
  type OutlineSyncEntry,
  type OutlineSyncPending,
  saveProjectMeta,
} from "../../../src/platform/book/project-meta.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { type OutlineSyncProposal, syncProposalLabel } from "../../checks/reports/sync-proposals.ts";
import { deleteOutlineSnapshot, readOutlineSnapshot, writeOutlineSnapshot } from "./outline-snapshots.ts";

const LABELS_KEPT = 10;

export async function openWriteBack(project: Project, proposals: readonly OutlineSyncProposal[]): Promise<void> {
  const snapshot = await writeOutlineSnapshot(
    project,
    await readTextForUpdate(project.fs, docPath(project, "outline")),
  );
  const at = new Date().toISOString();
  const chapters = proposals.flatMap((proposal) => proposal.chapters);
  const log: OutlineSyncEntry = {
    at,
    sources: [...new Set(proposals.map(({ source }) => source))],
    from: chapters.length ? Math.min(...chapters) : 0,
    to: Math.max(0, ...chapters),
    applied: proposals.length,
    items: proposals.slice(0, LABELS_KEPT).map(syncProposalLabel),
    snapshot,
  };
  const pending = { at, snapshot, ids: proposals.map(({ id }) => id), log };
  await saveProjectMeta(project, { ...project.meta, outlineSyncPending: pending });
}

/** The outline has changed: its findings are done with. */
export async function recordWriteBack(project: Project, { ids, log }: OutlineSyncPending): Promise<void> {
  const { ignoredIssues, outlineSyncLog = [] } = project.meta;
  await saveProjectMeta(project, {
    ...project.meta,
    outlineSyncLog: [...outlineSyncLog, log].slice(-OUTLINE_SYNC_LOG_MAX),
    ignoredIssues: [...new Set([...ignoredIssues, ...ids])],
    outlineSyncPending: undefined,
  });
}

export async function dropWriteBack(project: Project, { snapshot }: OutlineSyncPending): Promise<void> {
  await saveProjectMeta(project, { ...project.meta, outlineSyncPending: undefined });
  await deleteOutlineSnapshot(project, snapshot);
}

/** Closes a record that an earlier run left open. Its findings must not yet be taken for outdated: they are returned. */
export async function settlePendingOutlineSync(ctx: ProjectContext, project: Project): Promise<ReadonlySet<string>> {
  const { notify } = ctx.adapter;
  const pending = project.meta.outlineSyncPending;
  if (!pending) return new Set();
  const snapshot = await readOutlineSnapshot(project, pending.snapshot);
  const current = await readTextForUpdate(project.fs, docPath(project, "outline"));
  if (snapshot === undefined) {
    await saveProjectMeta(project, { ...project.meta, outlineSyncPending: undefined });
    notify.info("上次回写的中断记录无法核验（快照文件已丢失），已清除；如上次回写未生效，请重新勾选回写。");
  } else if (!current.trim() || current === snapshot) {
    await dropWriteBack(project, pending);
    notify.info("上次回写未落盘（中断前已放弃），已恢复正常。");
  } else {
    await recordWriteBack(project, pending);
    notify.info("上次回写已落盘但记录未写完（可能曾中途退出），已补记回写历史与忽略名单。");
  }
  return new Set(pending.ids);
}
