/** The written chapters of a book as a signing editor is handed them. */
import { currentChapters, listChapters } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { type OutlineChapter, outlineChapters } from "../../project/outline/outline-model.ts";

/** By these an editor decides. */
export const OPENING_CHAPTERS = 3;

export type WrittenChapter = OutlineChapter & { text: string };

/** In reading order, each with its trimmed text. */
export async function writtenOutlineChapters(project: Project): Promise<WrittenChapter[]> {
  const chapters = currentChapters(project, await listChapters(project));
  const texts = new Map(chapters.map(({ index, content }) => [index, content.trim()]));
  return outlineChapters(project.outline).flatMap((chapter) => {
    const text = texts.get(chapter.index);
    return text ? [{ ...chapter, text }] : [];
  });
}
