/** Looks at an earlier version of a chapter, or puts it back in place of the present text. */

import { isTaskLockHeld } from "../../../core/ai/task-lock.ts";
import { isChapterId, stripChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import { chapterName } from "../../../core/project/outline/outline-model.ts";
import { type ChapterSnapshot, readChapterSnapshot } from "../../platform/book/chapter-history.ts";
import { type ChapterFile, changeChapterText, findChapter } from "../../platform/book/chapter-store.ts";
import type { Project } from "../../platform/book/project.ts";
import { isFileMissing } from "../../platform/book/text-files.ts";
import { isNativeBuild } from "../../platform/native-build.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import { refusalToWrite } from "../unsaved-chapters.ts";
import { formatHistoryTime } from "./version-times.ts";

type Version = Pick<ChapterSnapshot, "dirKey" | "id" | "at">;

/** The present file of the chapter whose versions lie under the key. */
async function resolveSnapshotChapter(project: Project, key: string): Promise<ChapterFile | undefined> {
  // The id goes first, because it stays with the chapter when chapters are renumbered; a number
  // names whichever chapter has that place now.
  const byId = isChapterId(key) ? await findChapter(project, { id: key }) : undefined;
  if (byId) return byId;
  // "i12" gives 12. "i0", "i02" and other keys don't match, and the empty array leaves number
  // undefined.
  const [, number] = /^i([1-9]\d*)$/.exec(key) ?? [];
  return number ? findChapter(project, { index: Number(number) }) : undefined;
}

/** Settles when the author has closed the comparison. */
export async function viewHistoryVersion(ctx: ProjectContext, project: Project, version: Version): Promise<void> {
  const { fs, root } = project;
  const text = await readChapterSnapshot(fs, root, version.dirKey, version.id);
  const chapter = await resolveSnapshotChapter(project, version.dirKey);
  // A chapter that is gone or can't be read counts as empty here, so the old version can still be
  // looked at. A version that can't be read makes the call fail.
  const current = chapter ? await fs.readFile(chapter.path).catch(() => "") : "";
  const subject = chapter ? `${chapterName(chapter)} · ${formatHistoryTime(version.at)}` : "无法对应到当前章节";
  await ctx.adapter.interaction.diffConfirm({
    label: `历史版本 · ${subject}（只读查看）`,
    baseline: stripChapterIdMarker(current),
    modified: stripChapterIdMarker(text),
    readonly: true,
  });
}

/** Tells whether the chapter has the version's text now. What it had before is kept as a version of its own. */
export async function restoreHistoryVersion(ctx: ProjectContext, project: Project, version: Version): Promise<boolean> {
  const { interaction, notify } = ctx.adapter;
  const { fs, root } = project;
  // Warns and gives false, so that each refusal below is a single return.
  const refuse = (reason: string) => {
    notify.warn(reason);
    return false;
  };
  if (isTaskLockHeld()) {
    return refuse("有任务正在进行中（生成/批量/问答），请等它结束或先停止，再恢复历史版本。");
  }
  const chapter = await resolveSnapshotChapter(project, version.dirKey);
  if (!chapter) {
    const place = isNativeBuild() ? "到 chapters/trash/ " : "从项目备份的 chapters/trash/ 里";
    return refuse(`这一章已不存在（可能被删除或结构已调整），无法恢复。可${place}找回文件。`);
  }
  // Asked before the files are read: a draft saved later would overwrite the restored text.
  const refusal = refusalToWrite(ctx, project, [chapter]);
  if (refusal) return refuse(refusal);
  let current: string;
  let restored: string;
  // Both texts are needed before the question, and failing to read either one ends the restore
  // with nothing written.
  try {
    current = await fs.readFile(chapter.path);
    restored = stripChapterIdMarker(await readChapterSnapshot(fs, root, version.dirKey, version.id));
  } catch {
    return refuse("历史版本或当前正文已读不到（可能被清理或手动删除），无法恢复。");
  }
  // Compared without marks: a version kept under an older id but with the same words is no change.
  if (stripChapterIdMarker(current) === restored) {
    notify.info("该版本与当前正文一致，无需恢复。");
    return false;
  }

  const label = chapterName(chapter);
  const time = formatHistoryTime(version.at);
  // The version is fixed text, so there is nothing to generate anew and that choice is left out.
  const choice = await interaction.diffConfirm({
    label: `恢复「${label}」到 ${time} 的版本（点「接受」写入）`,
    baseline: stripChapterIdMarker(current),
    modified: restored,
    canRegenerate: false,
  });
  if (choice !== "accept") {
    notify.info("已取消恢复，正文保持原样。");
    return false;
  }
  // Set inside the callback and read after the write, since a file left alone raises no error.
  let isChanged = false;
  try {
    // The comparison may have been open for long, so the file's text at the time of writing is
    // held against the one the author saw. Marks count here: a file that merely gained one is
    // taken as changed. Returning undefined leaves the file as it is.
    const change = (raw: string) => {
      isChanged = raw !== current;
      return isChanged ? undefined : restored;
    };
    // The reason "restore" goes with the version that is kept of the replaced text.
    await changeChapterText(project, chapter, change, "restore");
  } catch (error) {
    // A missing file gets its own notice. Other failures, such as a full disk, go on to the
    // caller.
    if (!(await isFileMissing(fs, chapter.path))) throw error;
    return refuse("本章文件在对比期间被删除，恢复已取消。");
  }
  if (isChanged) {
    return refuse("本章在对比期间已被改动（可能来自另一台设备或外部编辑），恢复已取消。请刷新后重新选择版本。");
  }
  notify.info(`已恢复${label}到 ${time} 的版本；恢复前的正文也已留在历史版本里，可再回退。`);
  return true;
}
