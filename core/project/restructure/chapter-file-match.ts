/** Finds out which chapter each file in "chapters/" belongs to: by the id on its first line, for old files by number. */
import { chapterFileName, chapterIndexFromFileName } from "../../../src/platform/store-paths.ts";
import { isChapterId } from "../outline/chapter-id.ts";
import type { ChapterListEntry, OutlineBlocks } from "../outline/outline-blocks.ts";
import { outlineChapters } from "../outline/outline-model.ts";
import { settleChapterIds } from "../outline/structure-ops.ts";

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

/** What of a file's name a chapter has to agree with, the surest sign first. */
const NAME_KEYS = [(name: string) => name, (name: string) => name.slice(name.indexOf("-"))];
const numberKey = (name: string) => String(chapterIndexFromFileName(name));

/**
 * Afterwards every chapter has an id of its own. An outline that was worked on elsewhere and pasted in has lost them, but
 * the files still have theirs: each goes back to the chapter of that title. The number decides only where no chapter has an
 * id: otherwise a file that an older outline left behind would become the text of a new chapter.
 */
export function settleIdsByFiles(
  blocks: OutlineBlocks,
  files: readonly Pick<ChapterFileInfo, "fileName" | "markerId">[],
): void {
  const chapters = outlineChapters(blocks);
  const carried = new Set(chapters.map(({ id }) => id).filter(isChapterId));
  const keys = carried.size > 0 ? NAME_KEYS : [...NAME_KEYS, numberKey];
  const named = chapters.flatMap((chapter, at) =>
    isChapterId(chapter.id) ? [] : [{ chapter, name: chapterFileName(at + 1, chapter.title) }],
  );
  for (const keyOf of named.length > 0 ? keys : []) {
    const open = named.filter(({ chapter }) => !isChapterId(chapter.id)).reverse();
    const byKey = new Map(open.map(({ chapter, name }) => [keyOf(name), chapter]));
    for (const { fileName, markerId } of files) {
      const chapter = byKey.get(keyOf(fileName));
      if (!chapter || isChapterId(chapter.id) || !isChapterId(markerId) || carried.has(markerId)) continue;
      chapter.id = markerId;
      carried.add(markerId);
    }
  }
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
  for (const { fileName, body, number } of numbered) {
    const id = chapters[number - 1]?.id;
    if (id && !byId.has(id)) {
      byId.set(id, { id, fileName, body, markerless: true });
    } else {
      leaveAlone(fileName, `未识别的旧章节文件「${fileName}」（序号与大纲序位对不上或已有同名章文件），已跳过。`);
    }
  }
  return { byId, orphans, warnings };
}
