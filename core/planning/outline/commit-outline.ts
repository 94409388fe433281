/** The common last step of every change that a model makes to the outline. */
import type { DiffChoice } from "../../../src/platform/interaction.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { saveAcceptedText } from "../../ai/generation/accepted-text.ts";
import type { PreparedOutline } from "../../project/restructure/outline-commit.ts";
import { failureText } from "../../text/failure-text.ts";
import type { OutlineChange } from "./foreshadow-sync.ts";

export interface OutlineCommitHooks {
  /** Runs once the author has accepted; when it fails, the outline stays as it was. */
  beforeCommit?(): Promise<void>;
  afterCommit?(): Promise<void>;
  /** Hands the change on to `syncOutlineForeshadowFromBeats`. */
  syncForeshadow(change: OutlineChange): Promise<void>;
  doneNotice(): void;
  recheck(): Promise<void>;
  /** The author declined what the change does to chapter files. */
  cancelNotice?(): void;
}

/** True when the outline was written. */
async function commitOutlinePlan(
  ctx: ProjectContext,
  label: string,
  plan: PreparedOutline,
  hooks: OutlineCommitHooks,
): Promise<boolean> {
  try {
    return await saveAcceptedText(ctx, label, plan.finalRaw, async () => {
      await hooks.beforeCommit?.();
      const isWritten = await plan.commit();
      if (!isWritten) hooks.cancelNotice?.();
      return isWritten !== undefined;
    });
  } catch (error) {
    ctx.adapter.notify.error(`应用大纲失败：${failureText(error, "未知错误")}`);
    return false;
  }
}

/** Nothing that fails here can take the outline back. */
async function followUp(ctx: ProjectContext, plan: PreparedOutline, hooks: OutlineCommitHooks): Promise<void> {
  const { notify } = ctx.adapter;
  try {
    await hooks.afterCommit?.();
  } catch (error) {
    notify.warn(`大纲已保存，只是收尾没有做完：${failureText(error, "未知错误")}`);
  }
  const { baselineRaw, finalRaw } = plan;
  await hooks.syncForeshadow({ baselineRaw, finalRaw });
  hooks.doneNotice();
  await hooks.recheck();
  if (plan.unmatchedVolumeNotes.length) {
    notify.warn(
      `这些卷的旧灵感在新卷结构里找不到归属，已随 .novel/structure-backup-* 备份保留：${plan.unmatchedVolumeNotes.join("、")}。可打开 outline.md 手动搬回。`,
    );
  }
}

/**
 * Shows the author the whole outline before and after, and commits what he accepts. His pending copy of it goes only when
 * it is in its place. `regenerate: false` for a change that there is no second version of.
 */
export async function reviewOutlinePlan(
  ctx: ProjectContext,
  label: string,
  plan: PreparedOutline,
  hooks: OutlineCommitHooks,
  { regenerate = true }: { regenerate?: boolean } = {},
): Promise<{ choice: DiffChoice; committed: boolean }> {
  const choice = await ctx.adapter.interaction.diffConfirm({
    label,
    baseline: plan.baselineRaw,
    modified: plan.finalRaw,
    holdArchiveOnAccept: true,
    ...(!regenerate && { canRegenerate: false }),
  });
  // The recheck takes a while: were the program ended in it, a copy would claim that the outline was never written.
  const committed = choice === "accept" && (await commitOutlinePlan(ctx, label, plan, hooks));
  if (committed) await followUp(ctx, plan, hooks);
  return { choice, committed };
}
