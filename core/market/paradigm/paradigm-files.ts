/** The files of the pattern library, which all books share. */

import { readTextsOrEmpty } from "../../../src/platform/book/text-files.ts";
import type { FileStore } from "../../../src/platform/file-store.ts";
import { GLOBAL_MATERIALS_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { PARADIGM_CATEGORIES, type ParadigmCategory } from "./paradigm-entries.ts";
import { type ParadigmExcerptOptions, renderParadigmReference } from "./paradigm-excerpt.ts";

export const PARADIGM_DIR = `${GLOBAL_MATERIALS_DIR}/范式库`;

/** Fails for an id that names no category, which may come from a panel's message. */
export function paradigmCategoryPath(id: string): string {
  const category = PARADIGM_CATEGORIES.find((known) => known.id === id);
  if (!category) throw new Error(`未知的范式库分类：${id}`);
  return joinPath(PARADIGM_DIR, `${category.title}.md`);
}

/** Never fails: a request does without the library. */
export async function paradigmReferenceSection(fs: FileStore, options: ParadigmExcerptOptions): Promise<string> {
  const paths = PARADIGM_CATEGORIES.map(({ id }) => paradigmCategoryPath(id));
  const texts = await readTextsOrEmpty(fs, paths);
  const files = Object.fromEntries(PARADIGM_CATEGORIES.map(({ id }, at) => [id, texts[at] ?? ""]));
  return renderParadigmReference(files as Record<ParadigmCategory, string>, options);
}
