/** What the author typed into a chapter and gave up stays among its versions: he may have meant the button beside it. */
import { saveChapterSnapshotSafe, snapshotKey } from "../../../src/platform/book/chapter-history.ts";
import type { ChapterFile } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { saveChapter } from "../../../src/platform/book/save-chapter.ts";
import { type ChapterReference, findOutlineChapter, findOwnFile } from "../../chapters/chapter-reference.ts";
import { isChapterId, withChapterIdMarker } from "../../project/outline/chapter-id.ts";
import type { BookDesk, Fields } from "../studio-desk.ts";

export async function keepDroppedText({ project }: BookDesk, { id, index, text }: Fields): Promise<void> {
  if (typeof text !== "string" || !text.trim()) return;
  // As for saving: the number may have gone to another chapter.
  const reference = isChapterId(id) ? { id } : typeof index === "number" ? { index } : {};
  if (!findOutlineChapter(project, reference)) return;
  // Whatever the file's trouble is, the text is kept under the chapter's own key.
  const file = await fileWithHistory(project, reference).catch(() => undefined);
  const chapter = file ?? findOutlineChapter(project, reference);
  if (!chapter) return;
  const marked = (body: string) => (chapter.id ? withChapterIdMarker(chapter.id, body) : body);
  const raw = marked(text);
  const next = marked(file?.content ?? "");
  // He gave it up while it was being saved.
  if (raw === next) return;
  const key = snapshotKey(chapter.id ?? "", chapter.index);
  await saveChapterSnapshotSafe(project.fs, project.root, { key, raw, reason: "manual", next });
}

/** Versions are listed, and can be restored, for a chapter that has a file: one that was never saved gets an empty one. */
async function fileWithHistory(project: Project, reference: ChapterReference): Promise<ChapterFile | undefined> {
  const find = () => {
    const chapter = findOutlineChapter(project, reference);
    return chapter && findOwnFile(project, chapter, { fresh: true });
  };
  const file = await find();
  const chapter = findOutlineChapter(project, reference);
  if (file || !chapter) return file;
  await saveChapter(project, chapter, "", { existing: undefined, onlyNew: true });
  return find();
}
