/** How the workbench names a chapter: by its id, and by its number for books whose outline has no ids yet. */
import { type ChapterFile, type FindChapterOptions, findChapter } from "../../src/platform/book/chapter-store.ts";
import type { Project } from "../../src/platform/book/project.ts";
import { isChapterId } from "../project/outline/chapter-id.ts";
import { type OutlineChapter, outlineChapters } from "../project/outline/outline-model.ts";

export interface ChapterReference {
  id?: string;
  index?: number;
}

/** What is valid of a reference that came from outside; undefined when nothing is. */
export function sanitizeChapterRef(id: unknown, index: unknown): ChapterReference | undefined {
  const reference: ChapterReference = {
    ...(isChapterId(id) && { id }),
    ...(typeof index === "number" && Number.isInteger(index) && index > 0 && { index }),
  };
  return Object.keys(reference).length > 0 ? reference : undefined;
}

/**
 * The outline's chapter with the id, else the one with the number. Whoever is going to write gives a valid id alone: the
 * number may have gone to another chapter since the author chose.
 */
export function findOutlineChapter(
  { outline }: Pick<Project, "outline">,
  { id, index }: ChapterReference,
): OutlineChapter | undefined {
  const chapters = outlineChapters(outline);
  return (
    (isChapterId(id) ? chapters.find((chapter) => chapter.id === id) : undefined) ??
    chapters.find((chapter) => chapter.index === index)
  );
}

/**
 * The chapter's own file. Where no file carries its id, the one with its number counts, unless that is known to belong to
 * another chapter which only moved in the outline. `fresh` fails when the file can't be read.
 */
export async function findOwnFile(
  project: Project,
  chapter: Pick<OutlineChapter, "id" | "index">,
  options?: FindChapterOptions,
): Promise<ChapterFile | undefined> {
  const file = await findChapter(project, chapter, options);
  const isOthers = file?.id && file.id !== chapter.id && findOutlineChapter(project, { id: file.id });
  return isOthers ? undefined : file;
}

/** The same as `findOutlineChapter`, with the chapter's file; fails when the outline has no such chapter. */
export async function resolveOutlineChapter(
  project: Project,
  reference: ChapterReference,
): Promise<{ chapter: OutlineChapter; file?: ChapterFile }> {
  const chapter = findOutlineChapter(project, reference);
  if (!chapter) throw new Error("badRequest");
  const file = await findOwnFile(project, chapter);
  return { chapter, ...(file && { file }) };
}
