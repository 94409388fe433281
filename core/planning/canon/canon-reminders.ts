/** After a chapter: the offer to bring the story bible up to date once enough has piled up, and not with every chapter. */
import { writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { loadProjectCached } from "../../../src/platform/book/project-loader.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { readStoredMap } from "../../../src/platform/stored-collections.ts";
import { hostCommands } from "../../ai/host-registry.ts";
import { pendingCanonPatches } from "../../project/canon/staged-patches-file.ts";

/** Chapters that the story bible may lag behind. */
const CANON_REMIND_GAP = 10;
/** Chapters whose patches may wait to be merged. */
const CANON_PATCH_REMIND_GAP = 10;

const SYNC_REMINDED_KEY = "novel.canonSyncRemindedThrough";
const PATCH_REMINDED_KEY = "novel.canonPatchRemindedThrough";

/** True when the author was asked. Without a chapter it looks for the last one written. */
export async function remindCanonSyncIfStale(ctx: ProjectContext, chapter?: number): Promise<boolean> {
  const project = await loadProjectCached(ctx);
  if (!project) return false;
  const reminded = remindedThrough(ctx, SYNC_REMINDED_KEY, project.root);
  // One before the last reminder was written anew, or the chapters of that time are gone. Only the files tell which.
  const isLast = chapter !== undefined && chapter >= reminded;
  const latest = isLast ? chapter : Math.max(chapter ?? 0, await lastWrittenChapter(project));
  const synced = project.meta.canonSyncedThrough;
  const gap = latest - synced;
  if (gap < CANON_REMIND_GAP) return false;
  if (!(await isReminderDue(ctx, SYNC_REMINDED_KEY, project.root, latest, CANON_REMIND_GAP))) return false;
  const now = "现在回流设定";
  const answer = await ctx.adapter.interaction.confirm(
    `人物与世界观设定已落后正文 ${gap} 章（上次回流到第 ${synced} 章，已写至第 ${latest} 章）。设定是后续世界观/大纲/正文的共同锚，锚越旧越容易与早期正文打架。现在回流一次吗？（只补新增内容，可逐文档 diff 确认）`,
    [now, "稍后"],
    { level: "info" },
  );
  if (answer === now) await hostCommands()?.syncCanon();
  return true;
}

async function lastWrittenChapter(project: Project): Promise<number> {
  return Math.max(0, ...(await writtenChapterIndexes(project).catch(() => [])));
}

/** True when the author was asked. */
export async function remindCanonPatchesIfBacklogged(ctx: ProjectContext): Promise<boolean> {
  const project = await loadProjectCached(ctx);
  if (!project) return false;
  // The chapter is written: a device in trouble may cost a reminder, but not the command's success.
  const staged = await pendingCanonPatches(project).catch(() => undefined);
  const [first] = staged?.blocks ?? [];
  if (!staged || !first || staged.blocks.length < CANON_PATCH_REMIND_GAP) return false;
  const { blocks, maxChapter } = staged;
  if (!(await isReminderDue(ctx, PATCH_REMINDED_KEY, project.root, maxChapter, CANON_PATCH_REMIND_GAP))) return false;
  const now = "现在并账";
  const answer = await ctx.adapter.interaction.confirm(
    `正文尾段攒了 ${blocks.length} 章设定补丁（第 ${first.chapter}~${maxChapter} 章）。现在并账吗？（只合并 人物状态 / 实体词表 / 时间线 / 伏笔台账，逐份 diff 确认；圣经仍走手动回流）`,
    [now, "稍后"],
    { level: "info" },
  );
  if (answer === now) await hostCommands()?.applyCanonPatch();
  return true;
}

/** The chapter of the last reminder; 0 before the first. */
function remindedThrough({ adapter: { kv } }: ProjectContext, key: string, root: string): number {
  const last = readStoredMap(kv, key).get(root);
  return typeof last === "number" ? last : 0;
}

/** Remembers the chapter when it is far enough from the last reminder of that book. */
async function isReminderDue(
  ctx: ProjectContext,
  key: string,
  root: string,
  chapter: number,
  gap: number,
): Promise<boolean> {
  const last = remindedThrough(ctx, key, root);
  // Beyond the latest chapter it belongs to chapters that are gone, or to an earlier book of that name.
  if (last > 0 && last <= chapter && chapter - last < gap) return false;
  const { kv } = ctx.adapter;
  await kv.set(key, Object.fromEntries(readStoredMap(kv, key).set(root, chapter)));
  return true;
}
