/** The chapters of the outline that have a text: what is judged of a book, in reading order. */
import { currentChapters, listChapters } from "../../src/platform/book/chapter-store.ts";
import type { Project } from "../../src/platform/book/project.ts";
import { type OutlineChapter, outlineChapters } from "../project/outline/outline-model.ts";

export type WrittenChapter = OutlineChapter & { text: string };

/**
 * Each with its trimmed text. A file that is another chapter's by its id is not taken for the one that has its number now.
 */
export async function writtenOutlineChapters(project: Project): Promise<WrittenChapter[]> {
  const files = currentChapters(project, await listChapters(project));
  const byId = new Map(files.map((file) => [file.id, file]));
  const byIndex = new Map(files.map((file) => [file.index, file]));
  const chapters = outlineChapters(project.outline);
  const ids = new Set(chapters.flatMap(({ id }) => id || []));
  return chapters.flatMap((chapter) => {
    const numbered = byIndex.get(chapter.index);
    const own = (chapter.id && byId.get(chapter.id)) || (numbered && !ids.has(numbered.id) ? numbered : undefined);
    const text = own?.content.trim();
    return text ? [{ ...chapter, text }] : [];
  });
}
