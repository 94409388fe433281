/** The pages about a book see what is in its files. Here they ask for what the author has typed since. */
import { unsavedTexts } from "../../core/studio/writing/drafts.ts";
import { namePlaces, saveFirst } from "../../core/text/unsaved-places.ts";
import type { Project } from "../platform/book/project.ts";
import type { ProjectContext } from "../platform/platform-adapter.ts";

type Book = Pick<Project, "root" | "outline">;

const placesOf = (indexes: readonly number[]) => indexes.map((index) => `第${index}章`);

/** Why these chapters can't be written now: his unsaved text of one would meet another text there. Undefined when they can. */
export function refusalToWrite(
  ctx: ProjectContext,
  book: Book,
  chapters: readonly { index: number }[],
): string | undefined {
  const written = new Set(chapters.map(({ index }) => index));
  const unsaved = unsavedTexts(ctx, book).chapters.filter((index) => written.has(index));
  return unsaved.length > 0 ? saveFirst(placesOf(unsaved)) : undefined;
}

/** What stands above results that may lack something; "" when nothing is unsaved. */
export function unsavedNote(ctx: ProjectContext, book: Book): string {
  const { chapters } = unsavedTexts(ctx, book);
  return chapters.length > 0 ? `${namePlaces(placesOf(chapters))}有未保存的修改，这里看的是已保存的正文。` : "";
}
