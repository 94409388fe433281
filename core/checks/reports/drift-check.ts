/**
 * While chapters are written, the plan for those to come goes out of date. Every few chapters a model compares the two and
 * the author gets a report; his outline is never touched.
 */
import { writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { loadProjectCached } from "../../../src/platform/book/project-loader.ts";
import { saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { isFileMissing } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { PROJECT_META_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import type { ChatResult } from "../../ai/chat-types.ts";
import { runCheapTask } from "../../ai/generation/cheap-task.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { buildOutlineDriftPrompt } from "../../craft/prompts/outline-drift.ts";
import { formatRecapLines, type RecapEntry } from "../../project/ledgers/recap.ts";
import { planLine, renderVolumeNoteText } from "../../project/outline/outline-excerpt.ts";
import {
  isPlaceholderOutline,
  type Outline,
  type OutlineChapter,
  outlineChapters,
  volumeOfChapter,
} from "../../project/outline/outline-model.ts";
import { DRIFT_PROPOSAL_PREFIX } from "../../project/review/issue-numbers.ts";
import { failureClause } from "../../text/failure-text.ts";
import { replyLines } from "../../text/generated-document.ts";
import { promptWithinBudget } from "../passage-canon.ts";
import { DRIFT_FOLDING, parseDriftLines, renderDriftReport, saysNoDrift } from "./drift-report.ts";
import { saveReport } from "./report-files.ts";

const REPLY_MAX_TOKENS = 2048;
const RECAP_MAX = 20;
const UPCOMING_MAX = 30;

/** Books that a model is reading. The author writes on meanwhile, and his next chapter would have it all compared again. */
const underWay = new WeakSet<Project>();

/** After a chapter that was written by itself. Nobody waits for it, so it tells of every failure itself. */
export async function autoDriftCheckAfterChapter(ctx: ProjectContext, chapterIndex: number): Promise<void> {
  if (!getSettings(ctx).driftDetectEnabled) return;
  try {
    const project = await loadProjectCached(ctx);
    if (!project || isPlaceholderOutline(project.outline)) return;
    await maybeCheckOutlineDrift(ctx, project, chapterIndex);
  } catch (error) {
    warnOfFailure(ctx, error);
  }
}

function warnOfFailure({ adapter }: ProjectContext, error: unknown): void {
  adapter.notify.warn(`漂移检测失败：${failureClause(error)}（不影响写作，下一轮再检）。`);
}

/**
 * Does nothing until enough chapters have been written since the last check, or a volume ends. When the model fails, the
 * author is only warned.
 */
export async function maybeCheckOutlineDrift(
  ctx: ProjectContext,
  project: Project,
  writtenIndex: number,
): Promise<void> {
  const { driftDetectEnabled, driftDetectEvery } = getSettings(ctx);
  const isDue = shouldCheckDrift({
    cursor: project.meta.driftCheckedThrough,
    writtenIndex,
    every: driftDetectEvery,
    volumeEnd: isVolumeEndChapter(project.outline, writtenIndex),
  });
  if (!driftDetectEnabled || !isDue || underWay.has(project)) return;
  underWay.add(project);
  try {
    await checkOutlineDrift(ctx, project, writtenIndex);
  } finally {
    underWay.delete(project);
  }
}

async function checkOutlineDrift(ctx: ProjectContext, project: Project, writtenIndex: number): Promise<void> {
  const { notify } = ctx.adapter;
  const cursor = project.meta.driftCheckedThrough;
  const advance = () => saveProjectMeta(project, { ...project.meta, driftCheckedThrough: writtenIndex });
  const pending = unwrittenChaptersAfter(project.outline, await writtenChapterIndexes(project), writtenIndex);
  const upcoming = pending.slice(0, UPCOMING_MAX);
  const recap = recapEntriesInRange(project.recap, cursor, writtenIndex, RECAP_MAX);
  const [first] = recap;
  // Titles alone can't disagree with anything, and the author would be told that all is well.
  if (!upcoming.some(planLine) || !first) {
    await advance();
    return;
  }

  const numbering = () => {
    const chapters = outlineChapters(project.outline).slice(0, upcoming.at(-1)?.index);
    return chapters.map(({ id }) => id).join();
  };
  const numbered = numbering();
  const range = { recapFrom: first.index, checkedThrough: writtenIndex, totalPending: pending.length };
  const recapText = formatRecapLines(recap);
  const upcomingText = formatUpcomingSummaries(upcoming);
  const volumeNoteText = renderVolumeNoteText(volumeOfChapter(project.outline, writtenIndex)?.note);
  const prompt = promptWithinBudget(getSettings(ctx), project, { summary: upcomingText, text: recapText }, (persona) =>
    buildOutlineDriftPrompt({ persona, ...range, recapText, volumeNoteText, upcomingText }),
  );
  let reply: ChatResult | undefined;
  let failure: unknown;
  try {
    const options = { tier: "planning", category: "漂移检测", retryOnTruncate: true } as const;
    reply = await runCheapTask(ctx, prompt, REPLY_MAX_TOKENS, options);
    if (!reply) return;
  } catch (error) {
    failure = error;
  }
  // Nothing keeps the author from working meanwhile: he may have moved chapters that the reply names, or deleted the book.
  const isGone = await isFileMissing(project.fs, joinPath(project.root, PROJECT_META_FILE));
  if (isGone || numbering() !== numbered) return;
  if (!reply) {
    warnOfFailure(ctx, failure);
    await advance();
    return;
  }

  const text = replyLines(reply.text, DRIFT_FOLDING).join("\n");
  const items = parseDriftLines(text);
  if (items.length === 0 && !saysNoDrift(text)) {
    notify.warn("漂移检测输出无法解析（既无条目也未声明「无漂移」），本次不更新报告与游标，下轮再检。");
    return;
  }
  const report = renderDriftReport({ ...range, upcomingCount: upcoming.length, items });
  await saveReport(project, "outlineDrift", report);
  // What he dismissed was in the last report. The same chapter may have another conflict now.
  const ignoredIssues = project.meta.ignoredIssues.filter((issue) => !issue.startsWith(DRIFT_PROPOSAL_PREFIX));
  await saveProjectMeta(project, { ...project.meta, ignoredIssues, driftCheckedThrough: writtenIndex });
  notifyProjectChanged();
  if (items.length > 0) {
    notify.warn(
      `检测到 ${items.length} 处正文↔大纲漂移：后续梗概与已写剧情对不上，详见 outline-drift.md（只报不改，请人工微调）。`,
    );
  } else {
    notify.info(`漂移检测：后续 ${upcoming.length} 章梗概与已写剧情一致（outline-drift.md）。`);
  }
}

export function shouldCheckDrift(progress: {
  cursor: number;
  writtenIndex: number;
  every: number;
  volumeEnd: boolean;
}): boolean {
  const news = progress.writtenIndex - progress.cursor;
  return news > 0 && (news >= progress.every || progress.volumeEnd);
}

function isVolumeEndChapter(outline: Outline, index: number): boolean {
  return volumeOfChapter(outline, index)?.chapters.at(-1)?.index === index;
}

/** The latest of them, in their order. */
function recapEntriesInRange(
  recap: readonly RecapEntry[],
  after: number,
  through: number,
  limit: number,
): RecapEntry[] {
  return recap
    .filter(({ index }) => index > after && index <= through)
    .sort((a, b) => a.index - b.index)
    .slice(-limit);
}

function unwrittenChaptersAfter(outline: Outline, written: ReadonlySet<number>, index: number): OutlineChapter[] {
  return outlineChapters(outline).filter((chapter) => chapter.index > index && !written.has(chapter.index));
}

function formatUpcomingSummaries(chapters: readonly OutlineChapter[]): string {
  return chapters
    .map((chapter) => `第${chapter.index}章《${chapter.title}》：${planLine(chapter) || "（暂无梗概）"}`)
    .join("\n");
}
