/** Which file holds each chapter of the outline, and the chapters that have a text: what is judged of a book. */
import { type ChapterFile, currentChapters, listChapters } from "../../src/platform/book/chapter-store.ts";
import type { Project } from "../../src/platform/book/project.ts";
import { type OutlineChapter, outlineChapters } from "../project/outline/outline-model.ts";

export type WrittenChapter = OutlineChapter & { text: string };

/**
 * In reading order; chapters without a file are left out. By id, else by number; but never the file of another chapter,
 * which only moved to this number in the outline.
 */
export function ownChapterFiles(
  { outline }: Pick<Project, "outline">,
  listed: readonly ChapterFile[],
): Map<OutlineChapter, ChapterFile> {
  const files = new Map<number, ChapterFile>();
  for (const file of currentChapters({ outline }, listed)) if (!files.has(file.index)) files.set(file.index, file);
  return new Map(
    outlineChapters(outline).flatMap((chapter) => {
      const file = files.get(chapter.index);
      return file ? [[chapter, file]] : [];
    }),
  );
}

/** Each with its trimmed text. Fails when one can't be read: it would be taken for one that isn't written. */
export async function writtenOutlineChapters(project: Project): Promise<WrittenChapter[]> {
  return [...ownChapterFiles(project, await listChapters(project, { strict: true }))].flatMap(
    ([chapter, { content }]) => {
      const text = content.trim();
      return text ? [{ ...chapter, text }] : [];
    },
  );
}
