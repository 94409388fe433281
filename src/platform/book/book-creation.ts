/** The documents that a new book starts with. */

import { type GenreTemplate, templateOpeningInspiration } from "../../../core/project/bible/genre-template.ts";
import { charactersTemplate, fandomTemplate, worldTemplate } from "../../../core/project/bible/new-book-documents.ts";
import { premiseTemplate } from "../../../core/project/bible/premise.ts";
import { storylineTemplate } from "../../../core/project/bible/storyline.ts";
import { newChapterId } from "../../../core/project/outline/chapter-id.ts";
import { serializeOutline } from "../../../core/project/outline/outline-document.ts";
import { type Outline, PLACEHOLDER_CHAPTER_SUMMARY } from "../../../core/project/outline/outline-model.ts";
import type { FileStore, TextFile } from "../file-store.ts";
import { writeNewFiles } from "../new-files.ts";
import { CHAPTERS_DIR, DOC_FILES, MATERIALS_DIR, PROJECT_META_FILE } from "../project-layout.ts";
import { joinPath } from "../store-paths.ts";
import { invalidateProjectCache } from "./project-loader.ts";
import { defaultProjectMeta, serializeProjectMeta } from "./project-meta.ts";
import { bookPath } from "./text-files.ts";

/**
 * Fills a folder that `makeBook` gave. `files`, by their paths in the book, come along or take the place of what every book
 * starts with. The record is written last: only then is the folder a book.
 */
export async function createProjectFiles(
  fs: FileStore,
  root: string,
  title: string,
  template?: GenreTemplate,
  files: readonly TextFile[] = [],
): Promise<void> {
  // The path may have served another book before, so what is cached under it goes before the first
  // write.
  invalidateProjectCache(root);
  // Later entries win in a Map: a text in `files` under `DOC_FILES.outline` replaces the generated
  // outline, while an unknown path is added at the end. This works on paths within the book, so
  // they become store paths only after the merge.
  const texts = new Map([
    [DOC_FILES.outline, serializeOutline(firstOutline(title, template))],
    [DOC_FILES.premise, premiseTemplate(template?.premise, template?.premiseTitles)],
    [DOC_FILES.synopsis, storylineTemplate()],
    [DOC_FILES.characters, charactersTemplate()],
    [DOC_FILES.world, worldTemplate(template?.world)],
    [DOC_FILES.fandom, fandomTemplate()],
    ...files.map(({ path, text }) => [path, text] as const),
  ]);
  // Made explicitly, since the starting documents put no text into either folder.
  await fs.mkdir(joinPath(root, CHAPTERS_DIR));
  await fs.mkdir(joinPath(root, MATERIALS_DIR));
  const placed = [...texts].map(([path, text]) => ({ path: bookPath({ fs, root }, path), text }));
  await writeNewFiles(fs, placed, { unseen: true });
  // A failure in any step above ends the function before this line, so a half-filled folder gets
  // no record.
  await fs.writeFile(joinPath(root, PROJECT_META_FILE), serializeProjectMeta(defaultProjectMeta(title)));
}

/**
 * One volume with one placeholder chapter, numbered from 1 and with a fresh id, so that the
 * outline is never without a chapter to start from.
 */
function firstOutline(title: string, template?: GenreTemplate): Outline {
  const chapter = { index: 1, title: "待生成", summary: PLACEHOLDER_CHAPTER_SUMMARY, id: newChapterId() };
  // Without a template this is undefined, and the spread below then leaves the `note` key out
  // altogether instead of storing an empty one.
  const note = template && { free: [], brief: "", inspiration: templateOpeningInspiration(template) };
  return { title, volumes: [{ title: "第一卷", ...(note && { note }), chapters: [chapter] }] };
}
