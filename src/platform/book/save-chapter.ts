/**
 * The one door for a chapter's new text. With the file go the line that carries the id, a version of what it replaces,
 * the words of the day and the notice that the book has changed. `changeChapterText` is the same door for a change of the
 * text that is there.
 */
import { isChapterId, newChapterId, stripChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import {
  findChapterBlock,
  parseOutlineBlocks,
  serializeOutlineBlocks,
} from "../../../core/project/outline/outline-blocks.ts";
import { outlineChapters } from "../../../core/project/outline/outline-model.ts";
import { settleIdsByFiles } from "../../../core/project/restructure/chapter-file-match.ts";
import type { WritingSource } from "../../../core/project/stats/writing-stats.ts";
import { recordWritingDelta } from "../../../core/project/stats/writing-stats-file.ts";
import { countWords } from "../../../core/text/word-count.ts";
import { notifyProjectChanged } from "../change-notification.ts";
import { baseName } from "../store-paths.ts";
import {
  type ChapterFile,
  listChapters,
  readChapterByIndex,
  type WriteChapterOptions,
  writeChapterFile,
} from "./chapter-store.ts";
import type { Project } from "./project.ts";
import { updateProjectDoc } from "./project-docs.ts";

export interface SaveChapterOptions extends WriteChapterOptions {
  /** Whose words these are. Left out, the text counts as nobody's writing: it was restored, or only set anew. */
  countAs?: WritingSource;
  /** Of the words that the text adds, so many are a model's all the same. */
  modelWords?: number;
}

/** Returns the path written. */
export async function saveChapter(
  project: Project,
  chapter: { index: number; title: string },
  text: string,
  { countAs, modelWords = 0, ...options }: SaveChapterOptions,
): Promise<string> {
  const { index, title } = chapter;
  const existing =
    "existing" in options ? options.existing : await readChapterByIndex(project, index, { strict: true });
  // The text is worth more than its id: it is written all the same.
  await giveChapterId(project, chapter, existing).catch(() => {});
  const path = await writeChapterFile(project, index, title, text, { ...options, existing });
  if (countAs) {
    const words = countWords(stripChapterIdMarker(text)) - countWords(existing?.content ?? "");
    const byModel = Math.max(0, Math.min(words, modelWords));
    await recordWritingDelta(project, byModel, "ai");
    await recordWritingDelta(project, words - byModel, countAs);
  }
  notifyProjectChanged();
  return path;
}

/**
 * A chapter that the author typed into the outline's text has no id. Its file would go by its number alone, and belong to
 * another chapter after his next change there. Where no chapter has one, he has pasted the whole outline: then all get theirs,
 * or the files that still have ids would no longer be found by their order. But where files go by their numbers, they all do
 * until the first change of structure.
 */
async function giveChapterId(
  project: Project,
  chapter: { index: number; title: string },
  existing: ChapterFile | undefined,
): Promise<void> {
  const chapters = outlineChapters(project.outline);
  const used = new Set(chapters.flatMap(({ id }) => id || []));
  if (chapters[chapter.index - 1]?.id) return;
  const files = used.size > 0 ? [] : await listChapters(project, { strict: true });
  if (files.some(({ id, path }) => !id && path !== existing?.path)) return;
  await updateProjectDoc(project, "outline", (text) => {
    const blocks = parseOutlineBlocks(text);
    const block = findChapterBlock(blocks, chapter);
    // A copied block has the id of the one before it, which is not its own.
    const owner = block?.id && outlineChapters(blocks).find(({ id }) => id === block.id);
    if (!block || owner === block) return text;
    if (used.size === 0) {
      settleIdsByFiles(
        blocks,
        files.map(({ id, path }) => ({ markerId: id, fileName: baseName(path) })),
      );
    } else {
      block.id = existing && isChapterId(existing.id) && !used.has(existing.id) ? existing.id : newChapterId(used);
    }
    return serializeOutlineBlocks(blocks);
  });
}

/** For a chapter that a model wrote. */
export function saveGeneratedChapter(
  project: Project,
  index: number,
  title: string,
  text: string,
  options: WriteChapterOptions = {},
): Promise<string> {
  return saveChapter(project, { index, title }, text, { reason: "ai", countAs: "ai", ...options });
}
