/**
 * Scene beats for a chapter that has none, or new ones. They are planned from the outline file as it is, and held by the
 * task that asked for them: the loaded outline says what the file says, and nothing that the author turned down.
 */

import { previousChapterTexts } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { requireRealOutline, requireSynopsis, withProject } from "../../ai/command-kit.ts";
import { runCheapTask } from "../../ai/generation/cheap-task.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { reportFailure } from "../../ai/task-reports.ts";
import { appendSceneCraftTips } from "../../craft/tips/tip-injection.ts";
import { parseOutlineBlocks } from "../../project/outline/outline-blocks.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import { failureClause } from "../../text/failure-text.ts";
import { type ChapterArgs, chapterLabel, pickOutlineChapter } from "../pick-chapter.ts";
import { type BeatsWritten, readPlannedChapter, withBeats, writeBeatsToOutline } from "./beats-in-outline.ts";
import { type BeatsPromptInput, buildBeatsPromptInput, buildChapterBeatsPrompt } from "./beats-prompt.ts";
import { splitBeatsReply } from "./beats-reply.ts";

const BEATS_MAX_TOKENS = 1024;

/** A batch shows nothing and writes nothing to the outline: its beats serve the one chapter. */
export type BeatsMode = "interactive" | "batch";

interface MissingBeats {
  lines?: undefined;
  reason: "request-failed" | "cancelled" | "no-key" | "no-beats";
  detail: string;
}

type BeatsReply = { lines: string[] } | MissingBeats;

async function requestChapterBeats(
  ctx: ProjectContext,
  input: BeatsPromptInput,
  signal?: AbortSignal,
): Promise<BeatsReply> {
  const { system, user } = buildChapterBeatsPrompt(input);
  const prompt = { system: appendSceneCraftTips(ctx, system, "beats", input.persona.premise.genre), user };
  const options = { tier: "planning", retryOnTruncate: true, category: "大纲与节拍", signal } as const;
  try {
    const reply = await runCheapTask(ctx, prompt, BEATS_MAX_TOKENS, options);
    if (!reply) return { reason: "no-key", detail: "" };
    const { lines } = splitBeatsReply(reply.text);
    return lines.length > 0 ? { lines } : { reason: "no-beats", detail: "" };
  } catch (error) {
    return { reason: signal?.aborted ? "cancelled" : "request-failed", detail: failureClause(error) };
  }
}

/** The same while the author waits for it. */
function requestWithProgress(ctx: ProjectContext, input: BeatsPromptInput): Promise<BeatsReply> {
  const title = `正在排第${input.chapter.index}章的场景节拍…`;
  return ctx.adapter.interaction.withProgress({ title, cancellable: true }, (_, signal) =>
    requestChapterBeats(ctx, input, signal),
  );
}

/** Shows one version after the other until the author has decided. A request for another that fails shows the last again. */
async function reviewBeats(
  ctx: ProjectContext,
  project: Project,
  chapter: OutlineChapter,
  first: readonly string[],
  label: string,
  another: () => Promise<readonly string[] | undefined>,
): Promise<{ outcome: Exclude<BeatsWritten, "regenerate">; lines: readonly string[] }> {
  for (let lines = first; ; ) {
    const outcome = await writeBeatsToOutline(ctx, project, chapter, lines, { label });
    if (outcome !== "regenerate") return { outcome, lines };
    lines = (await another()) ?? lines;
  }
}

interface EnsuredBeats {
  /** "cancelled" when the author wants no chapter after all. */
  status: "exists" | "generated" | "degraded" | "cancelled";
  /** With the summary that the chapter is to be written from. */
  chapter: OutlineChapter;
}

interface EnsureOptions {
  mode: BeatsMode;
  /** That of the nearest earlier chapter; "" for none. */
  previousText: string;
  /** Of the batch that asks. */
  signal?: AbortSignal;
}

export async function ensureChapterBeats(
  ctx: ProjectContext,
  project: Project,
  chapter: OutlineChapter,
  { mode, previousText, signal }: EnsureOptions,
): Promise<EnsuredBeats> {
  const { notify } = ctx.adapter;
  const settings = getSettings(ctx);
  const hasBeats = ({ summary }: OutlineChapter) => splitChapterSummary(summary).beats.length > 0;
  if (!settings.beatsRollingGenerate || hasBeats(chapter)) return { status: "exists", chapter };
  const planned = await readPlannedChapter(project, chapter);
  if (hasBeats(planned)) return { status: "exists", chapter: planned };

  const { index } = planned;
  const input = buildBeatsPromptInput(project, settings, planned, previousText);
  const reply = await (mode === "batch" ? requestChapterBeats(ctx, input, signal) : requestWithProgress(ctx, input));
  if (!reply.lines) {
    if (mode === "interactive") {
      if (reply.reason === "cancelled") return { status: "cancelled", chapter: planned };
      reportBeatsDegraded(ctx, index, reply);
    }
    return { status: "degraded", chapter: planned };
  }
  const generated = (now: OutlineChapter, lines: readonly string[]): EnsuredBeats => ({
    status: "generated",
    chapter: { ...now, summary: withBeats(now.summary, lines) },
  });
  if (mode === "batch") return generated(planned, reply.lines);

  const { outcome, lines } = await reviewBeats(
    ctx,
    project,
    planned,
    reply.lines,
    `第${index}章 场景节拍`,
    async () => {
      const another = await requestWithProgress(ctx, input);
      if (!another.lines && another.reason !== "cancelled") {
        notify.info("重新生成未得到有效节拍，保留上一版节拍写本章。");
      }
      return another.lines;
    },
  );
  if (outcome === "locate-failed") {
    notify.warn(`第${index}章在大纲里定位失败，节拍未落盘（本章仍按内存中的节拍写作）。`);
  } else if (typeof outcome === "object") {
    notify.warn(`节拍写入大纲失败：${outcome.problem}（本章仍按内存中的节拍写作）。`);
  }
  return generated(await readPlannedChapter(project, planned), lines);
}

function reportBeatsDegraded({ adapter }: ProjectContext, index: number, { reason, detail }: MissingBeats): void {
  if (reason === "request-failed") {
    adapter.notify.warn(`第${index}章节拍生成失败：${detail}（本章按无节拍写作；重新生成本章会重试节拍）。`);
  } else if (reason === "no-beats") {
    adapter.notify.warn(`第${index}章模型未给出有效节拍，本章按无节拍写作（重新生成本章会重试节拍）。`);
  }
}

/** Beats that came along with the prose, which is written by them already. */
export async function commitInlineBeats(
  ctx: ProjectContext,
  project: Project,
  chapter: OutlineChapter,
  lines: readonly string[],
  mode: BeatsMode,
): Promise<void> {
  if (lines.length === 0 || mode === "batch") return;
  const { notify } = ctx.adapter;
  const { index } = chapter;
  const review = { label: `第${index}章 场景节拍（随正文生成）`, canRegenerate: false } as const;
  const outcome = await writeBeatsToOutline(ctx, project, chapter, lines, review);
  if (outcome === "locate-failed") {
    notify.warn(`第${index}章在大纲里定位失败，节拍未落盘（正文已按该节拍写完，仅本次会话可见）。`);
  } else if (typeof outcome === "object") {
    notify.warn(`节拍写入大纲失败：${outcome.problem}（正文已按该节拍写完，节拍仅内存可见）。`);
  }
}

/** New beats for a chapter, in place of the old ones. */
export async function regenChapterBeats(ctx: ProjectContext, args: ChapterArgs): Promise<void> {
  await withProject(ctx, async (project) => {
    const { notify } = ctx.adapter;
    if (!(await requireSynopsis(ctx, project, "重写本章节拍")) || !(await requireRealOutline(ctx, project))) return;
    if (parseOutlineBlocks(project.rawDocs.outline).degraded) {
      notify.warn("大纲缺少三级章节结构（只有卷级 ## 标题），请先让 AI 重新生成大纲后再重写本章节拍。");
      return;
    }
    if (!(await followOutlineText(ctx, project))) return;
    const chosen = await pickOutlineChapter(ctx, project, args, (chapters) => ({
      title: "选择要重写节拍的章",
      choices: chapters.map((candidate) => ({ chapter: candidate, label: chapterLabel(candidate) })),
    }));
    if (!chosen) return;
    const chapter = await readPlannedChapter(project, chosen);
    const { index } = chapter;
    const [previous] = await previousChapterTexts(project, index, 1);
    const input = buildBeatsPromptInput(project, getSettings(ctx), chapter, previous?.text ?? "");
    const request = async () => {
      const reply = await requestWithProgress(ctx, input);
      if (reply.lines) return reply.lines;
      if (reply.reason === "request-failed") notify.warn(`第${index}章节拍生成失败：${reply.detail}`);
      else if (reply.reason === "no-beats") notify.warn(`第${index}章模型未给出有效节拍，大纲未改动。`);
      else if (reply.reason === "cancelled") reportFailure(ctx, { reason: "cancelled" });
      return undefined;
    };
    const first = await request();
    if (!first) return;
    const label = `第${index}章 场景节拍（重新生成）`;
    const { outcome } = await reviewBeats(ctx, project, chapter, first, label, request);
    if (outcome === "accepted") {
      notifyProjectChanged();
      notify.info(`第${index}章节拍已重新生成。`);
    } else if (outcome === "locate-failed") {
      notify.warn(`第${index}章在大纲里定位失败（可能已被删除或合并），节拍未写入；请刷新工作台后重试。`);
    } else if (typeof outcome === "object") {
      notify.warn(`节拍写入大纲失败：${outcome.problem}`);
    }
  });
}
