/**
 * The one door for a chapter's new text. With the file go the line that carries the id, a version of what it replaces,
 * the words of the day and the notice that the book has changed. `changeChapterText` is the same door for a change of the
 * text that is there.
 */
import { stripChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import type { WritingSource } from "../../../core/project/stats/writing-stats.ts";
import { recordWritingDelta } from "../../../core/project/stats/writing-stats-file.ts";
import { countWords } from "../../../core/text/word-count.ts";
import { notifyProjectChanged } from "../change-notification.ts";
import { readChapterByIndex, type WriteChapterOptions, writeChapterFile } from "./chapter-store.ts";
import type { BookFolder, Project } from "./project.ts";

export interface SaveChapterOptions extends WriteChapterOptions {
  /** Whose words these are. Left out, the text counts as nobody's writing: it was restored, or only set anew. */
  countAs?: WritingSource;
}

/** Returns the path written. */
export async function saveChapter(
  project: BookFolder & Pick<Project, "outline">,
  chapter: { index: number; title: string },
  text: string,
  { countAs, ...options }: SaveChapterOptions,
): Promise<string> {
  const { index, title } = chapter;
  const existing =
    "existing" in options ? options.existing : await readChapterByIndex(project, index, { strict: true });
  const path = await writeChapterFile(project, index, title, text, { ...options, existing });
  if (countAs) {
    const words = countWords(stripChapterIdMarker(text)) - countWords(existing?.content ?? "");
    await recordWritingDelta(project, words, countAs);
  }
  notifyProjectChanged();
  return path;
}

/** For a chapter that a model wrote. */
export function saveGeneratedChapter(
  project: BookFolder & Pick<Project, "outline">,
  index: number,
  title: string,
  text: string,
  options: WriteChapterOptions = {},
): Promise<string> {
  return saveChapter(project, { index, title }, text, { reason: "ai", countAs: "ai", ...options });
}
