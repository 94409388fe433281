/** A chapter's plan in "outline.md" as it is now, and new beats on their way into it. */

import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { saveAcceptedText } from "../../ai/generation/accepted-text.ts";
import { replaceChapterSummary, splitChapterFidelity } from "../../project/outline/chapter-header.ts";
import { chapterIndexList, findChapterBlock } from "../../project/outline/outline-blocks.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { foreshadowMarkerLines, splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { prepareSaveOutline, readOutlineBlocks } from "../../project/restructure/outline-commit.ts";
import { failureClause } from "../../text/failure-text.ts";

/** The chapter with what the file says of it: the author may have worked on it since the book was loaded. */
export async function readPlannedChapter(project: Project, chapter: OutlineChapter): Promise<OutlineChapter> {
  const blocks = await readOutlineBlocks(project).catch(() => undefined);
  const block = blocks && findChapterBlock(blocks, chapter);
  if (!block) return chapter;
  const { body, ...header } = splitChapterFidelity(block.body);
  return { ...chapter, ...header, summary: body.join("\n").trim() };
}

/** The summary with these beats in the place of its own. */
export function withBeats(summary: string, lines: readonly string[]): string {
  const { prose, beats } = splitChapterSummary(summary);
  const rest = beats.length > 0 ? [prose.trim(), ...foreshadowMarkerLines(summary)] : [summary.trim()];
  return [...rest, ...lines].filter(Boolean).join("\n");
}

export type BeatsWritten = "accepted" | "rejected" | "regenerate" | "locate-failed" | { problem: string };

/** Shows the author the outline with the chapter's new beats, and writes them once he accepts. */
export async function writeBeatsToOutline(
  ctx: ProjectContext,
  project: Project,
  chapter: OutlineChapter,
  lines: readonly string[],
  { label, canRegenerate }: { label: string; canRegenerate?: false },
): Promise<BeatsWritten> {
  try {
    const blocks = await readOutlineBlocks(project);
    const startedFrom = chapterIndexList(blocks);
    const block = findChapterBlock(blocks, chapter);
    if (!block) return "locate-failed";
    // What the author wrote into the summary while a model planned the beats stays.
    const summary = splitChapterFidelity(block.body).body.join("\n");
    block.body = replaceChapterSummary(block.body, withBeats(summary, lines));
    const plan = await prepareSaveOutline(ctx, project, blocks, startedFrom);
    const choice = await ctx.adapter.interaction.diffConfirm({
      label,
      baseline: plan.baselineRaw,
      modified: plan.finalRaw,
      written: lines.join("\n"),
      holdArchiveOnAccept: true,
      ...(canRegenerate === false && { canRegenerate }),
    });
    if (choice === "regenerate") return "regenerate";
    if (choice !== "accept") return "rejected";
    const commit = async () => (await plan.commit()) !== undefined;
    const isWritten = await saveAcceptedText(ctx, label, lines.join("\n"), commit);
    return isWritten ? "accepted" : "rejected";
  } catch (error) {
    return { problem: failureClause(error) };
  }
}
