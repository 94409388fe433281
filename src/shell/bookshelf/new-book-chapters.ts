/** The outline and chapter files of a new book that comes with its text. */
import { newChapterId, withChapterIdMarker } from "../../../core/project/outline/chapter-id.ts";
import { serializeOutline } from "../../../core/project/outline/outline-document.ts";
import type { Outline } from "../../../core/project/outline/outline-model.ts";
import type { TextFile } from "../../platform/file-store.ts";
import { CHAPTERS_DIR, DOC_FILES } from "../../platform/project-layout.ts";
import { chapterFileName, joinPath } from "../../platform/store-paths.ts";

/** `texts` are those of the written chapters, by number. Every chapter gets an id of its own. */
export function outlinedChapterFiles(outline: Outline, texts: ReadonlyMap<number, string>): TextFile[] {
  const ids = new Set<string>();
  const files: TextFile[] = [];
  const volumes = outline.volumes.map((volume) => ({
    ...volume,
    chapters: volume.chapters.map((chapter) => {
      const id = newChapterId(ids);
      ids.add(id);
      const text = texts.get(chapter.index);
      if (text !== undefined) {
        const path = joinPath(CHAPTERS_DIR, chapterFileName(chapter.index, chapter.title));
        files.push({ path, text: withChapterIdMarker(id, text) });
      }
      return { ...chapter, id };
    }),
  }));
  return [{ path: DOC_FILES.outline, text: serializeOutline({ ...outline, volumes }) }, ...files];
}
