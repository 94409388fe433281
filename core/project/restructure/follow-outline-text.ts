/** After the author added, moved or deleted chapters in the outline's text: their files and ledgers follow. */
import { type ChapterFile, currentChapters, listChapters } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { baseName, chapterIndexFromFileName } from "../../../src/platform/store-paths.ts";
import { failureText } from "../../text/failure-text.ts";
import { hasMisplacedSummary } from "../ledgers/volume-summaries.ts";
import { prepareSaveOutline, readOutlineBlocks } from "./outline-commit.ts";

/**
 * For every task that will note something under a chapter's number, or tell a model what the ledgers hold under one. Saving
 * the outline's text moves nothing, since the author may be about to put a chapter back that he has just cut out; but a note
 * under a new number, among those under the old ones, would pass for another chapter's. False when he declines; takes no
 * lock.
 */
export async function followOutlineText(ctx: ProjectContext, project: Project): Promise<boolean> {
  return (await chaptersInStep(ctx, project)) !== undefined;
}

/** The same for a task that needs the chapters next: it gets them as they stand then, or undefined when he declines. */
export async function chaptersInStep(ctx: ProjectContext, project: Project): Promise<ChapterFile[] | undefined> {
  const { notify } = ctx.adapter;
  try {
    const chapters = currentChapters(project, await listChapters(project, { strict: true }));
    const isMoved = chapters.some(({ index, path }) => chapterIndexFromFileName(baseName(path)) !== index);
    if (!isMoved && !hasMisplacedSummary(project.volumeSummaries, project.outline)) return chapters;
    if (isMoved) notify.info("大纲里的章节有增删或移动，先让章节文件和各份台账跟上新的章号。");
    const prepared = await prepareSaveOutline(ctx, project, await readOutlineBlocks(project));
    if (await prepared.commit()) return currentChapters(project, await listChapters(project));
    notify.info("已取消，没有发出请求，也不产生费用。");
    return undefined;
  } catch (error) {
    // What is in the way may need a hand, and the author wants to write.
    notify.warn(`章节文件和台账没能跟上大纲：${failureText(error, "未知错误")}`);
    return currentChapters(project, await listChapters(project));
  }
}
