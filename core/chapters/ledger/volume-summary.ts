/** Condenses the recaps of a finished volume, so that later chapters need not carry them all. */
import { writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { saveVolumeSummary } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { runCheapTask } from "../../ai/generation/cheap-task.ts";
import { isCutOff } from "../../ai/generation/reply-text.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { pickRecapEntries, toldChapters } from "../../project/ledgers/recap.ts";
import {
  isVolumeFullyRecapped,
  isVolumeSummaryStale,
  stripVolumePrefix,
} from "../../project/ledgers/volume-summaries.ts";
import { type OutlineVolume, volumeOfChapter } from "../../project/outline/outline-model.ts";
import { failureText } from "../../text/failure-text.ts";
import { generatedText } from "../../text/generated-prose.ts";
import { wholeSentences } from "../../text/sentences.ts";
import { buildVolumeSummaryPrompt } from "./ledger-prompts.ts";

const VOLUME_SUMMARY_REPLY_TOKENS = 1024;

/** After a chapter: once all of its volume is written, and nothing speaks for the volume as it is. */
export async function maybeGenerateVolumeSummary(
  ctx: ProjectContext,
  project: Project,
  { index }: { index: number },
  written: ReadonlySet<number>,
): Promise<void> {
  const volume = volumeOfChapter(project.outline, index);
  if (!volume || !isVolumeFullyRecapped(volume, written)) return;
  // Of an imported volume only the new chapters may be known: a summary of these would pass for one of all.
  const told = new Set(toldChapters(project, written).map((entry) => entry.index));
  const known = volume.chapters.filter((chapter) => told.has(chapter.index)).length;
  if (known * 2 < volume.chapters.length) return;
  const number = project.outline.volumes.indexOf(volume) + 1;
  const summary = project.volumeSummaries.find(({ volumeIndex }) => volumeIndex === number);
  if (!summary || isVolumeSummaryStale(summary, volume)) await summarizeVolume(ctx, project, number, volume, written);
}

/** On the author's wish, whatever summary there is; `number` counts from 1. */
export async function generateVolumeSummary(ctx: ProjectContext, project: Project, number: number): Promise<void> {
  const volume = project.outline.volumes[number - 1];
  if (volume?.chapters.length) {
    await summarizeVolume(ctx, project, number, volume, await writtenChapterIndexes(project));
  } else ctx.adapter.notify.warn(`大纲里找不到第 ${number} 卷，无法生成卷摘要。`);
}

async function summarizeVolume(
  ctx: ProjectContext,
  project: Project,
  number: number,
  volume: OutlineVolume,
  written: ReadonlySet<number>,
): Promise<void> {
  const { notify } = ctx.adapter;
  const { title } = volume;
  const chapters = new Set(volume.chapters.map(({ index }) => index));
  const [fromChapter, toChapter] = [volume.chapters[0]?.index ?? 0, volume.chapters.at(-1)?.index ?? 0];
  // Of plans alone no summary is made.
  if (!toldChapters(project).some(({ index }) => chapters.has(index))) {
    const isWritten = volume.chapters.every(({ index }) => written.has(index));
    const advice = isWritten
      ? "：正文是导入或手写的。先提取「故事内时间线」，卷摘要会照它来写。"
      : "，先写完或回填章节提要再生成卷摘要。";
    notify.warn(`「${title}」还没有任何前情提要${advice}（检查中心的「补登记」会回填。）`);
    return;
  }
  // An imported book is one volume, with more recaps than any request can hold.
  const told = toldChapters(project, written).filter(({ index }) => chapters.has(index));
  const recapEntries = pickRecapEntries(told, toChapter + 1, getSettings(ctx).contextTokenBudget);
  const shown = new Set(recapEntries.map(({ index }) => index));
  const untold = [...chapters].filter((index) => !shown.has(index));
  try {
    const range = { fromChapter, toChapter, untold };
    const prompt = buildVolumeSummaryPrompt({ volumeIndex: number, title, ...range, recapEntries });
    const options = { retryOnTruncate: true, category: "卷摘要" } as const;
    const reply = await runCheapTask(ctx, prompt, VOLUME_SUMMARY_REPLY_TOKENS, options);
    if (!reply) return;
    const text = generatedText(reply.text);
    const summary = isCutOff(reply) ? wholeSentences(text) : text;
    if (!summary) notify.warn(`「${title}」卷摘要生成失败：模型没有返回内容。`);
    else {
      const entry = { volumeIndex: number, title: stripVolumePrefix(title), fromChapter, toChapter, summary };
      await saveVolumeSummary(project, entry);
    }
  } catch (error) {
    notify.warn(`卷摘要生成失败：${failureText(error, "未知错误")}`);
  }
}
