/** The chapters that the pages about a book show, one file for each number. */
import { type ChapterFile, currentChapters, listChapters } from "../platform/book/chapter-store.ts";
import type { Project } from "../platform/book/project.ts";

/**
 * Fails when a chapter can't be read: here it would pass for one that was never written. Of several files with one
 * number, as a sync program leaves them, the one counts that opens in the studio.
 */
export async function numberedChapters(project: Project): Promise<ChapterFile[]> {
  const chapters = new Map<number, ChapterFile>();
  for (const chapter of currentChapters(project, await listChapters(project, { strict: true }))) {
    if (!chapters.has(chapter.index)) chapters.set(chapter.index, chapter);
  }
  return [...chapters.values()];
}
