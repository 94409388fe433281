/** The staging file of a book. What a chapter brought along is small, but paid for: a failed read never empties the file. */
import type { BookFolder, Project } from "../../../src/platform/book/project.ts";
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { CANON_PATCH_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { localMinute } from "../../text/dates.ts";
import { failureClause } from "../../text/failure-text.ts";
import { type CanonPatch, dropBlocks, readStagedBlocks, type StagedPatchBlock, stageBlock } from "./staged-patches.ts";

export function canonPatchStagePath({ root }: BookFolder): string {
  return joinPath(root, CANON_PATCH_FILE);
}

/**
 * Keeps what a chapter brought along, in the place of what an earlier version of it had. False when there was nothing to keep,
 * or when it could not be written.
 */
export async function stageCanonPatch(
  ctx: ProjectContext,
  project: Project,
  patch: { index: number; title: string; sections: CanonPatch["sections"]; manualText: string },
): Promise<boolean> {
  const { index, title, sections } = patch;
  const auto = Object.values(sections).some((items) => items.length > 0);
  const manualText = auto ? "" : patch.manualText.trim();
  const isEmpty = !auto && !manualText;
  const block: StagedPatchBlock = { chapter: index, title, at: localMinute(), sections, auto, manualText };
  try {
    await updateTextFile(project.fs, canonPatchStagePath(project), (stage) =>
      isEmpty ? dropBlocks(stage, ({ chapter }) => chapter === index) : stageBlock(stage, block),
    );
    return !isEmpty;
  } catch (error) {
    const reason = failureClause(error);
    ctx.adapter.notify.warn(`第${index}章的设定补丁没能写进暂存文件（${reason}），本章补丁已丢弃。`);
    return false;
  }
}

export interface PendingPatches {
  /** By chapter. */
  blocks: StagedPatchBlock[];
  /** The last chapter among them; 0 without any. */
  maxChapter: number;
  /** Blocks that only the author can make use of. */
  manual: number;
}

/** Fails when the file can't be read: "nothing is waiting" would be wrong. */
export async function pendingCanonPatches(project: Project): Promise<PendingPatches> {
  const staged = readStagedBlocks(await readTextForUpdate(project.fs, canonPatchStagePath(project)));
  const blocks = staged
    .filter(({ auto, chapter }) => auto && chapter > project.meta.canonPatchThrough)
    .sort((a, b) => a.chapter - b.chapter);
  return {
    blocks,
    maxChapter: blocks.at(-1)?.chapter ?? 0,
    manual: staged.filter(({ auto, manualText }) => !auto && manualText).length,
  };
}
