/** Reviews chapters as they are written: each of them, or every so many. */
import { saveProjectMeta } from "../../src/platform/book/project-meta.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { BatchController } from "../ai/batch/batch-controller.ts";
import { withProject } from "../ai/command-kit.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import { isAutoReviewDue } from "../project/review/review-cadence.ts";

/** After a chapter was written, outside its lock: the review takes its own. */
export async function autoReviewAfterChapter(
  ctx: ProjectContext,
  batch: BatchController,
  chapterIndex: number | undefined,
): Promise<void> {
  if (chapterIndex === undefined) return;
  const { reviewAutoAfterChapter, reviewAutoEveryChapters: every } = getSettings(ctx);
  const review = async () => {
    const { diagnoseChapter } = await import("../checks/chapter-review/review-run.ts");
    await diagnoseChapter(ctx, () => batch.isRunning(), "full", { chapterIndex });
  };
  if (reviewAutoAfterChapter) return review();
  if (every <= 0) return;
  await withProject(ctx, async (project) => {
    if (!isAutoReviewDue(project.meta.autoReviewDoneThrough, chapterIndex, every)) return;
    await review();
    await saveProjectMeta(project, { ...project.meta, autoReviewDoneThrough: chapterIndex });
  });
}
