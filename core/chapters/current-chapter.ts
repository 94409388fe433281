/** The outline may change while a chapter is being written: the author saves it, or the first beats bring ids along. */
import type { Project } from "../../src/platform/book/project.ts";
import { type OutlineChapter, outlineChapters } from "../project/outline/outline-model.ts";

/** The chapter as the outline has it now, whatever its number; without an id, while its title still stands there. */
export function currentChapter(
  { outline }: Pick<Project, "outline">,
  chosen: OutlineChapter,
): OutlineChapter | undefined {
  const chapters = outlineChapters(outline);
  if (chosen.id) return chapters.find(({ id }) => id === chosen.id);
  return chapters.find(({ index, title }) => index === chosen.index && title === chosen.title);
}
