/** The author's own changes of structure, from the outline board. */
import type { Project } from "../../../src/platform/book/project.ts";
import { isNativeBuild } from "../../../src/platform/native-build.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { withTaskLock } from "../../ai/task-lock.ts";
import {
  chapterIndexList,
  parseOutlineBlocks,
  plannedChapters,
  serializeOutlineBlocks,
  type VolumeBlock,
  volumeBlockTitle,
} from "../outline/outline-blocks.ts";
import { chapterName, type OutlineChapter, type VolumeNote } from "../outline/outline-model.ts";
import {
  applyOutlineOp,
  FLAT_OUTLINE_MESSAGE,
  LAST_CHAPTER_MESSAGE,
  normalizeStructureOpTitles,
  type StructureOp,
  setVolumeNote,
} from "../outline/structure-ops.ts";
import { parseVolumeNote } from "../outline/volume-note.ts";
import { refuseWhileBatchRuns } from "./batch-probe.ts";
import { settleIdsByFiles } from "./chapter-file-match.ts";
import { prepareSaveOutline } from "./outline-commit.ts";
import { commitRestructure } from "./restructure-commit.ts";
import { planRestructure, type RestructurePlan } from "./restructure-plan.ts";
import { readStructureSnapshot, type StructureSnapshot } from "./structure-snapshot.ts";
import { type StructureSummary, summarizeRestructure } from "./structure-summary.ts";

/** Nothing when there was nothing to change or the author declined. */
export function applyStructureOp(
  ctx: ProjectContext,
  project: Project,
  op: StructureOp,
): Promise<StructureSummary | undefined> {
  return withTaskLock("结构调整", async () => {
    refuseWhileBatchRuns("调整结构");
    normalizeStructureOpTitles(op);
    const snapshot = await readStructureSnapshot(project);
    const blocks = parseOutlineBlocks(snapshot.outlineRaw);
    if (blocks.degraded) throw new Error(FLAT_OUTLINE_MESSAGE);
    settleIdsByFiles(blocks, snapshot.chapters);
    const before = chapterIndexList(blocks);
    const merges = op.kind === "merge" ? [{ survivorId: op.id, removedId: idAfter(before, op.id) }] : [];
    const removedVolume = op.kind === "removeVolume" ? blocks.volumes[op.volumeIndex] : undefined;
    const removedChapter = op.kind === "remove" ? plannedChapters(blocks).find(({ id }) => id === op.id) : undefined;
    applyOutlineOp(blocks, op);
    const afterOutlineRaw = serializeOutlineBlocks(blocks);
    const plan = planRestructure({ ...snapshot, before, afterOutlineRaw, meta: project.meta, merges });
    if (afterOutlineRaw === snapshot.outlineRaw && !plan.renames.length && !plan.trash.length && !plan.writes.length) {
      ctx.adapter.notify.info("结构没有变化。");
      return undefined;
    }
    if (removedChapter && !(await confirmRemoval(ctx, removedChapter, snapshot, plan))) return undefined;
    if (removedVolume && !(await confirmVolumeRemoval(ctx, removedVolume))) return undefined;
    return (await commitRestructure(ctx, project, snapshot, plan)) ? summarizeRestructure(plan) : undefined;
  });
}

function idAfter(chapters: readonly { id: string }[], id: string): string {
  const at = chapters.findIndex((chapter) => chapter.id === id);
  const next = at < 0 ? undefined : chapters[at + 1];
  if (!next) throw new Error(LAST_CHAPTER_MESSAGE);
  return next.id;
}

/** A text goes to the trash, a plan is gone. An empty card is worth no question. */
async function confirmRemoval(
  { adapter }: ProjectContext,
  chapter: OutlineChapter & { index: number },
  { chapters }: StructureSnapshot,
  { trash }: RestructurePlan,
): Promise<boolean> {
  const ask = async (message: string, choice: string) =>
    (await adapter.interaction.confirm(message, [choice], { modal: true, level: "warn" })) === choice;
  const removed = trash.find(({ reason }) => reason === "delete")?.from;
  if (chapters.find(({ fileName }) => fileName === removed)?.body.trim()) {
    const wayBack = isNativeBuild() ? "可在文件管理器中取回" : "导出项目备份后可从中取回";
    return ask(
      `这一章已有正文。删除后正文文件会移入 chapters/trash/ 可恢复（${wayBack}），但不会直接删除。确定继续？`,
      "移入回收目录并删除卡片",
    );
  }
  if (!chapter.summary && !chapter.purpose && !chapter.hook) return true;
  return ask(
    `「${chapterName(chapter)}」还没有正文，但大纲里已经有它的情节安排，会和这一章一起删除。确定继续？`,
    "删除本章",
  );
}

/** A volume without chapters may still hold what the author has planned for it. */
async function confirmVolumeRemoval({ adapter }: ProjectContext, volume: VolumeBlock): Promise<boolean> {
  if (!volume.intro.some((line) => line.trim())) return true;
  const choice = "连同手记删除";
  const message = `「${volumeBlockTitle(volume)}」里还有你写的卷手记，会和这一卷一起删除。确定继续？`;
  return (await adapter.interaction.confirm(message, [choice], { modal: true, level: "warn" })) === choice;
}

/** `seen` is the volume as the author had it before him; an empty title leaves it untested. */
export function saveVolumeInspiration(
  ctx: ProjectContext,
  project: Project,
  volumeIndex: number,
  patch: Partial<VolumeNote>,
  seen: { title: string; inspiration?: string },
): Promise<void> {
  return withTaskLock("保存卷灵感", async () => {
    refuseWhileBatchRuns("保存卷灵感");
    const { outlineRaw } = await readStructureSnapshot(project);
    const blocks = parseOutlineBlocks(outlineRaw);
    const volume = blocks.volumes[volumeIndex];
    // A volume of chapters that stand before any heading has no title of its own to compare.
    const isSame = volume?.heading === "" || volumeBlockTitle(volume) === seen.title.trim();
    if (seen.title.trim() && !isSame) {
      throw new Error("大纲在打开弹窗期间被修改，卷已错位；请刷新工作台后重试。");
    }
    const { inspiration } = parseVolumeNote(volume?.intro ?? []);
    if (seen.inspiration !== undefined && ![seen.inspiration, patch.inspiration].includes(inspiration)) {
      throw new Error("这一卷的灵感在打开弹窗期间改过，没有覆盖它；请重新打开弹窗，把两处合到一起再保存。");
    }
    setVolumeNote(blocks, volumeIndex, patch);
    const prepared = await prepareSaveOutline(ctx, project, blocks);
    if (!(await prepared.commit())) throw new Error("已取消，卷灵感没有写入。");
  });
}
