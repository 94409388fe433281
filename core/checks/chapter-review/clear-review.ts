/** Takes a chapter's findings out of the report. */
import type { Project } from "../../../src/platform/book/project.ts";
import { saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { withProject } from "../../ai/command-kit.ts";
import { reviewDocument } from "../../ai/generation/document-generation.ts";
import { type ChapterReference, findOutlineChapter, sanitizeChapterRef } from "../../chapters/chapter-reference.ts";
import type { ChapterArgs } from "../../chapters/pick-chapter.ts";
import { parseReviewDoc, type ReviewChapter, serializeReviewDoc } from "../../project/review/review-document.ts";

/** Takes no lock: the command holds it. */
export async function clearReviewChapter(
  ctx: ProjectContext,
  { chapterId, chapterIndex }: ChapterArgs = {},
): Promise<void> {
  await withProject(ctx, (project) => clearEntry(ctx, project, sanitizeChapterRef(chapterId, chapterIndex)));
}

async function clearEntry(ctx: ProjectContext, project: Project, reference: ChapterReference = {}): Promise<void> {
  const { notify } = ctx.adapter;
  const { id, index } = findOutlineChapter(project, reference) ?? reference;
  // Numbers may have moved since the review. But an entry that the author wrote himself has nothing else.
  const entryIn = (chapters: ReviewChapter[]) =>
    chapters.find((entry) => (id && entry.id ? entry.id === id : entry.index === index));
  const entry = entryIn(project.review);
  if (!entry) {
    notify.info("该章在体检报告里没有条目，无需清除。");
    return;
  }
  const review = { kind: "review", label: `清除第${entry.index}章体检`, canRegenerate: false, isFree: true } as const;
  const choice = await reviewDocument(ctx, project, review, (report) => {
    const chapters = parseReviewDoc(report);
    const removed = entryIn(chapters);
    return serializeReviewDoc(
      chapters.filter((chapter) => chapter !== removed),
      report,
      chapters,
    );
  });
  if (choice !== "accept") {
    notify.info("已取消清除，体检报告保持不变。");
    return;
  }
  const { ignoredIssues } = project.meta;
  const left = ignoredIssues.filter((issue) => !issue.startsWith(`health:${entry.index}:`));
  if (left.length < ignoredIssues.length) await saveProjectMeta(project, { ...project.meta, ignoredIssues: left });
  notifyProjectChanged();
  notify.info(`已清除第${entry.index}章的 ${entry.issues.length} 条体检意见。`);
}
