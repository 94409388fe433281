/** Finds out which chapter each file in "chapters/" belongs to: by the id on its first line, for old files by number. */
import { chapterIndexFromFileName } from "../../../src/platform/store-paths.ts";
import { isChapterId } from "../outline/chapter-id.ts";
import type { ChapterListEntry, OutlineBlocks } from "../outline/outline-blocks.ts";
import { outlineChapters } from "../outline/outline-model.ts";
import { settleChapterIds } from "../outline/structure-ops.ts";
import { lostChapterIds, movedUnmarkedFiles } from "./lost-chapter-ids.ts";

export interface ChapterFileInfo {
  fileName: string;
  /** The id of the file's marker line, "" when there is none. */
  markerId: string;
  /** The text without its marker line. */
  body: string;
}

export interface MatchedFile {
  id: string;
  fileName: string;
  body: string;
  /** Known by its number alone: the file still has to get its marker. */
  markerless: boolean;
}

export interface ChapterFileMatch {
  byId: Map<string, MatchedFile>;
  /** Names of files that belong to no chapter. */
  orphans: string[];
  warnings: string[];
}

/** Afterwards every chapter has an id of its own: its file's, where the outline has lost it. */
export function settleIdsByFiles(
  blocks: OutlineBlocks,
  files: readonly Pick<ChapterFileInfo, "fileName" | "markerId">[],
): void {
  for (const [id, chapter] of lostChapterIds(outlineChapters(blocks), files)) chapter.id = id;
  settleChapterIds(blocks);
}

export function mapChapterFilesToIds(
  chapters: readonly ChapterListEntry[],
  files: readonly ChapterFileInfo[],
): ChapterFileMatch {
  const known = new Set(chapters.map(({ id }) => id));
  const byId = new Map<string, MatchedFile>();
  const orphans: string[] = [];
  const warnings: string[] = [];
  const leaveAlone = (fileName: string, warning: string) => {
    orphans.push(fileName);
    warnings.push(warning);
  };

  const firstWithId = new Map<string, string>();
  for (const { fileName, markerId, body } of files) {
    if (!isChapterId(markerId)) continue;
    const first = firstWithId.get(markerId);
    if (first !== undefined) {
      throw new Error(
        `章节文件「${first}」与「${fileName}」带有相同的 id 标记（${markerId}），无法判断身份。请人工删除其中一个的首行标记后重试。`,
      );
    }
    firstWithId.set(markerId, fileName);
    if (known.has(markerId)) byId.set(markerId, { id: markerId, fileName, body, markerless: false });
    else leaveAlone(fileName, `文件「${fileName}」的 id 标记在大纲中不存在，已跳过（不会改名或删除）。`);
  }

  const numbered = files
    .filter(({ markerId }) => !isChapterId(markerId))
    .map((file) => ({ ...file, number: chapterIndexFromFileName(file.fileName) ?? 0 }))
    .sort((a, b) => a.number - b.number);
  const moved = movedUnmarkedFiles(chapters, files);
  for (const { fileName, body, number } of numbered) {
    const id = (moved.get(fileName) ?? chapters[number - 1])?.id;
    if (id && !byId.has(id)) {
      byId.set(id, { id, fileName, body, markerless: true });
    } else {
      leaveAlone(fileName, `未识别的旧章节文件「${fileName}」（序号与大纲序位对不上或已有同名章文件），已跳过。`);
    }
  }
  return { byId, orphans, warnings };
}
