/** "outline.md" as it was before each write-back of findings: kept for a while, shown, and brought back. */
import { dropPendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import type { BookFolder, Project } from "../../../src/platform/book/project.ts";
import { docPath, updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import {
  clearReviewFingerprints,
  type OutlineSyncEntry,
  saveProjectMeta,
} from "../../../src/platform/book/project-meta.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { OUTLINE_SYNC_DIR } from "../../../src/platform/project-layout.ts";
import { baseName, joinPath } from "../../../src/platform/store-paths.ts";
import { refusesBatch } from "../../ai/batch/batch-refusal.ts";
import { withCommandLock, withProject } from "../../ai/command-kit.ts";
import { parseOutlineBlocks } from "../../project/outline/outline-blocks.ts";
import { compactTimestamp, futureLast } from "../../text/dates.ts";

const MAX_SNAPSHOTS = 5;
const SNAPSHOT_NAME_RE = /^outline-(\d{8}-\d{6}-\d{3})\.md$/;
const UNCHANGED = "已取消恢复，大纲保持原样。";

/** The time of the write-back, as its entry has it. */
interface SnapshotArgs {
  snapshotAt?: string | undefined;
}

/** Keeps the text and returns its book-relative path. */
export async function writeOutlineSnapshot({ fs, root }: BookFolder, text: string): Promise<string> {
  const path = joinPath(OUTLINE_SYNC_DIR, `outline-${compactTimestamp()}.md`);
  await fs.writeFile(joinPath(root, path), text);
  return path;
}

/** Paths of snapshots stand in "novel.json", which may have come with an imported book. */
function isSnapshotPath(path: string): boolean {
  const name = path.slice(OUTLINE_SYNC_DIR.length + 1);
  return path === `${OUTLINE_SYNC_DIR}/${name}` && SNAPSHOT_NAME_RE.test(name);
}

/** Undefined for a snapshot that is gone, or a path that leads elsewhere. */
export async function readOutlineSnapshot({ fs, root }: BookFolder, path: string): Promise<string | undefined> {
  if (!isSnapshotPath(path)) return undefined;
  return fs.readFile(joinPath(root, path)).catch(() => undefined);
}

export async function deleteOutlineSnapshot({ fs, root }: BookFolder, path: string): Promise<void> {
  if (isSnapshotPath(path)) await fs.delete(joinPath(root, path)).catch(() => {});
}

/** Keeps the newest. Never fails: one snapshot too many does no harm. */
export async function pruneOutlineSyncSnapshots({ fs, root }: BookFolder): Promise<void> {
  const folder = joinPath(root, OUTLINE_SYNC_DIR);
  const entries = await fs.readDir(folder).catch(() => []);
  const timeOf = (name: string) => SNAPSHOT_NAME_RE.exec(name)?.[1] ?? "";
  const newestFirst = entries
    .filter(({ name, isDirectory }) => !isDirectory && timeOf(name))
    .map(({ name }) => name)
    .sort()
    .reverse();
  const byWorth = futureLast(newestFirst, (name, time) => timeOf(name) > compactTimestamp(time));
  await Promise.allSettled(byWorth.slice(MAX_SNAPSHOTS).map((name) => fs.delete(joinPath(folder, name))));
}

interface FoundSnapshot {
  entry: OutlineSyncEntry;
  name: string;
  text: string;
}

/** Nothing when it can't be had; the author has been told why. */
async function findSnapshot(
  ctx: ProjectContext,
  project: Project,
  { snapshotAt }: SnapshotArgs,
): Promise<FoundSnapshot | undefined> {
  const { notify } = ctx.adapter;
  if (!snapshotAt) {
    notify.warn("缺少快照定位信息，请从检查中心的回写历史进入。");
    return undefined;
  }
  const entry = project.meta.outlineSyncLog?.findLast(({ at }) => at === snapshotAt);
  if (!entry || !isSnapshotPath(entry.snapshot)) {
    notify.warn("快照记录不存在或已损坏（可能已被日志滚动清理或手动改动）。");
    return undefined;
  }
  const text = await readOutlineSnapshot(project, entry.snapshot);
  if (text === undefined) {
    notify.warn(`快照文件已丢失（${entry.snapshot}，可能已被清理或手动删除）。`);
    return undefined;
  }
  return { entry, name: baseName(entry.snapshot), text };
}

export async function outlineSyncSnapshotView(ctx: ProjectContext, args: SnapshotArgs): Promise<void> {
  await withProject(ctx, async (project) => {
    const found = await findSnapshot(ctx, project, args);
    if (!found) return;
    const label = `快照查看 · ${found.name}`;
    await ctx.adapter.interaction.diffConfirm({ label, baseline: "", modified: found.text, readonly: true });
  });
}

/** Takes the task lock itself. Moves no chapter files. */
export async function outlineSyncSnapshotRestore(
  ctx: ProjectContext,
  isBatchRunning: () => boolean,
  args: SnapshotArgs,
): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, "恢复快照")) return;
  await withProject(ctx, async (project) => {
    const found = await findSnapshot(ctx, project, args);
    if (found) await withCommandLock(ctx, () => restoreSnapshot(ctx, project, found));
  });
}

async function restoreSnapshot(ctx: ProjectContext, project: Project, { name, text }: FoundSnapshot): Promise<void> {
  const { interaction, notify } = ctx.adapter;
  const current = await readTextForUpdate(project.fs, docPath(project, "outline"));
  const structure = chapterStructure(text);
  if (structure === undefined) {
    notify.warn("该快照缺少三级章节结构（可能是旧版格式），拒绝恢复以免破坏大纲。");
    return;
  }
  if (text === current) {
    notify.info("快照与当前大纲一致，无需恢复。");
    return;
  }
  const currentStructure = chapterStructure(current);
  if (currentStructure !== undefined && currentStructure !== structure) {
    const question =
      "自该快照以来章节结构已变化（章节有增删或次序调整）。恢复会把大纲打回快照时的章节结构，快照之后新增或移动的章节将无法与大纲配对。仍要恢复吗？";
    const answer = await interaction.confirm(question, ["仍要恢复", "取消"], { level: "warn", modal: true });
    if (answer !== "仍要恢复") {
      notify.info(UNCHANGED);
      return;
    }
  }
  const label = `恢复快照 ${name} → outline.md（点「接受」写入）`;
  const choice = await interaction.diffConfirm({ label, baseline: current, modified: text, canRegenerate: false });
  // The text is no model's and stands in its file already.
  await dropPendingArchive(ctx, label);
  if (choice !== "accept") {
    notify.info(UNCHANGED);
    return;
  }
  const kept = await writeOutlineSnapshot(project, current);
  await updateProjectDoc(project, "outline", (now) => (now === current ? text : now));
  if (project.rawDocs.outline !== text) {
    notify.warn("大纲在确认期间被外部修改，请重新执行。");
    return;
  }
  await pruneOutlineSyncSnapshots(project);
  await clearReviewFingerprints(project);
  if (project.meta.outlineSyncPending) {
    await saveProjectMeta(project, { ...project.meta, outlineSyncPending: undefined });
  }
  notifyProjectChanged();
  notify.info(`已恢复快照 ${name}；恢复前的原大纲已另存为 ${baseName(kept)}。`);
}

/** The chapters of each volume in their order; undefined for an outline without chapter headings. */
function chapterStructure(text: string): string | undefined {
  const blocks = parseOutlineBlocks(text);
  if (blocks.degraded) return undefined;
  return blocks.volumes.map(({ chapters }) => chapters.map(({ id, title }) => id || `#${title}`).join("|")).join("\n");
}
