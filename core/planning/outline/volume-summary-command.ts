/** Has one volume summed up, for the prompts of later volumes. */

import { writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { withProject } from "../../ai/command-kit.ts";
import { generateVolumeSummary } from "../../chapters/ledger/volume-summary.ts";
import { isVolumeFullyRecapped, isVolumeSummaryStale } from "../../project/ledgers/volume-summaries.ts";
import type { OutlineVolume } from "../../project/outline/outline-model.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";

export async function generateVolumeSummaryCommand(
  ctx: ProjectContext,
  /** From 1; asked for unless given. */
  args: { volumeIndex?: number | undefined } = {},
): Promise<void> {
  await withProject(ctx, async (project) => {
    const { notify } = ctx.adapter;
    const count = project.outline.volumes.length;
    if (!count) {
      notify.info("还没有大纲，先生成大纲后再生成卷摘要。");
      return;
    }
    if (!(await followOutlineText(ctx, project))) return;
    const volume = args.volumeIndex ?? (await pickVolume(ctx, project));
    if (volume === undefined) return;
    if (!Number.isInteger(volume) || volume < 1 || volume > count) {
      notify.warn("找不到该卷（可能已被删除或合并），请刷新工作台后重试。");
      return;
    }
    const { title } = project.outline.volumes[volume - 1] as OutlineVolume;
    const summaryNow = () => project.volumeSummaries.find(({ volumeIndex }) => volumeIndex === volume);
    const before = summaryNow();
    await ctx.adapter.interaction.withProgress({ title: `正在生成「${title}」的卷摘要…` }, () =>
      generateVolumeSummary(ctx, project, volume),
    );
    notifyProjectChanged();
    // Otherwise he has been told why there is none.
    if (summaryNow() !== before) notify.info(`「${title}」的卷摘要已生成，写后面各卷时会带上它。`);
  });
}

async function pickVolume(ctx: ProjectContext, project: Project): Promise<number | undefined> {
  const written = await writtenChapterIndexes(project);
  const labels = project.outline.volumes.map((volume, at) => {
    const summary = project.volumeSummaries.find(({ volumeIndex }) => volumeIndex === at + 1);
    const first = volume.chapters[0]?.index ?? "?";
    const last = volume.chapters.at(-1)?.index ?? "?";
    const state = isVolumeFullyRecapped(volume, written) ? "已写完" : "未写完";
    const summaryState = summary && !isVolumeSummaryStale(summary, volume) ? "已有摘要（将重生成）" : "无摘要";
    return `${volume.title || `第${at + 1}卷`}（第${first}~${last}章 · ${state} · ${summaryState}）`;
  });
  const choice = await ctx.adapter.interaction.pick(labels, "选择要生成卷摘要的卷");
  return choice === undefined ? undefined : labels.indexOf(choice) + 1;
}
