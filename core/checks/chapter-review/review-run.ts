/** The review of written chapters: chosen by the author, read by a model one after another, written after one comparison. */
import { dropPendingArchive, writePendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { refusesBatch } from "../../ai/batch/batch-refusal.ts";
import { withCommandLock, withProject } from "../../ai/command-kit.ts";
import { reviewDocument } from "../../ai/generation/document-generation.ts";
import { offerVersions } from "../../ai/generation/offer-versions.ts";
import { sanitizeChapterRef } from "../../chapters/chapter-reference.ts";
import type { ChapterArgs, UnsavedChapters } from "../../chapters/pick-chapter.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import { REVIEW_MODE_LABELS, type ReviewMode, reviewFingerprintKey } from "../../project/review/review-cadence.ts";
import { chooseReviewChapters } from "./choose-chapters.ts";
import { localFindings } from "./local-findings.ts";
import { type ReviewedChapter, type ReviewRun, reviewOneChapter } from "./review-chapter.ts";
import { withReviewResults } from "./review-results.ts";

interface ReviewArgs extends ChapterArgs {
  reviewMode?: string | undefined;
}

const MODES = new Map<string, ReviewMode>([
  ["全面体检（节奏 + 一致性）", "full"],
  ["节奏体检（节奏与钩子）", "pacing"],
]);

export async function reviewChapter(
  ctx: ProjectContext,
  isBatchRunning: () => boolean,
  args: ReviewArgs = {},
  unsavedChapters?: UnsavedChapters,
): Promise<void> {
  const given = [...MODES.values()].find((mode) => mode === args.reviewMode);
  const mode = given ?? MODES.get((await ctx.adapter.interaction.pick([...MODES.keys()], "选择体检模式")) ?? "");
  if (mode) await diagnoseChapter(ctx, isBatchRunning, mode, args, unsavedChapters);
}

/** Tells whether the author has accepted a result. */
export async function diagnoseChapter(
  ctx: ProjectContext,
  isBatchRunning: () => boolean,
  mode: ReviewMode,
  { chapterId, chapterIndex }: ChapterArgs = {},
  unsavedChapters?: UnsavedChapters,
): Promise<boolean> {
  if (refusesBatch(ctx, isBatchRunning, "做章节体检")) return false;
  const isAccepted = await withProject(ctx, async (project) => {
    const reference = sanitizeChapterRef(chapterId, chapterIndex);
    const chapters = await chooseReviewChapters(ctx, project, mode, reference, unsavedChapters);
    if (!chapters) return false;
    // A result under a new number, among those under the old ones, would pass for another chapter's.
    return withCommandLock(
      ctx,
      async () => (await followOutlineText(ctx, project)) && reviewAndCompare(ctx, project, mode, chapters),
    );
  });
  return isAccepted ?? false;
}

async function reviewAndCompare(
  ctx: ProjectContext,
  project: Project,
  mode: ReviewMode,
  chapters: readonly OutlineChapter[],
): Promise<boolean> {
  const { notify } = ctx.adapter;
  const name = REVIEW_MODE_LABELS[mode];
  const label = `AI ${name}`;
  const decision = await offerVersions(
    () => runReviews(ctx, project, mode, chapters, label),
    (results, isFurther) =>
      reviewDocument(ctx, project, { kind: "review", label, showUnchanged: isFurther }, (report) =>
        withReviewResults(report, mode, results),
      ),
  );
  if (!decision) return false;
  if (decision.choice !== "accept") {
    notify.info("已放弃本次体检结果，报告保持不变。");
    return false;
  }
  const results = decision.version;
  await dropPendingArchive(ctx, label);
  const fingerprints = results.map(({ index, fingerprint }) => [reviewFingerprintKey(mode, index), fingerprint]);
  const reviewFingerprints = { ...project.meta.reviewFingerprints, ...Object.fromEntries(fingerprints) };
  await saveProjectMeta(project, { ...project.meta, reviewFingerprints });
  notifyProjectChanged();
  const count = results.reduce((sum, { issues }) => sum + issues.length, 0);
  const found = count > 0 ? `共 ${count} 条意见` : "没有发现问题";
  notify.info(`${name}完成：${results.length} 章${found}，已写入 review.md。检查中心可查看。`);
  return true;
}

/** The chapters that gave a result; nothing when none did. */
async function runReviews(
  ctx: ProjectContext,
  project: Project,
  mode: ReviewMode,
  chapters: readonly OutlineChapter[],
  label: string,
): Promise<ReviewedChapter[] | undefined> {
  const { notify, interaction } = ctx.adapter;
  const name = REVIEW_MODE_LABELS[mode];
  const results: ReviewedChapter[] = [];
  const run: ReviewRun = { mode, localIssues: mode === "full" ? localFindings(ctx, project) : () => "" };
  const review = async (chapter: OutlineChapter, signal?: AbortSignal) => {
    const result = await reviewOneChapter(ctx, project, chapter, signal ? { ...run, signal } : run);
    if (typeof result === "string") return result !== "ended";
    results.push(result);
    // Two hundred chapters wait for one comparison, and each of them is paid for.
    await writePendingArchive(ctx, label, withReviewResults("", mode, results));
    return true;
  };

  const [first, ...others] = chapters;
  if (first && others.length === 0) await review(first);
  else {
    await interaction.withProgress({ title: label, cancellable: true }, async (progress, signal) => {
      for (const [at, chapter] of chapters.entries()) {
        if (signal.aborted) return;
        progress.report(`第 ${at + 1}/${chapters.length} 章 · 第${chapter.index}章 ${chapter.title}`);
        if (!(await review(chapter, signal))) return;
      }
    });
  }

  if (results.length === 0) {
    notify.warn(`本次${name}没有产出可用的意见，报告未改动。`);
    return undefined;
  }
  if (results.length < chapters.length) {
    notify.warn(`本次${name}只完成 ${results.length}/${chapters.length} 章，其余章节的报告条目保持不变。`);
  }
  return results;
}
