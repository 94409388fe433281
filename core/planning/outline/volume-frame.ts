/** What requests about one volume of an existing outline tell of it, and the notes they take from its chapters. */

import { renderActStructure, renderVolumeRecipe } from "../../craft/plot/recipe-sections.ts";
import type { ChapterBeat } from "../../craft/prompts/outline-prompt-sections.ts";
import type { VolumeFrame } from "../../craft/prompts/outline-prompts.ts";
import { usableDevPack } from "../../market/development-pack.ts";
import { formatFidelityLines } from "../../project/outline/chapter-header.ts";
import { planLine } from "../../project/outline/outline-excerpt.ts";
import { type OutlineChapter, outlineChapters } from "../../project/outline/outline-model.ts";
import { numberRuns } from "../../text/number-format.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { leastDropped } from "../../text/token-budget.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";
import { feedbackWeights, volumeRecipe } from "./book-recipes.ts";
import type { LocatedVolume } from "./locate-volume.ts";
import { type PlanMaterial, planPersona } from "./plan-material.ts";

const EXCERPT_LENGTH = 40;
/** Enough for a hundred chapters. An imported book is one volume of thousands. */
const PRIOR_CHAPTERS_TOKENS = 6000;

export function volumeFrame(material: PlanMaterial, located: LocatedVolume): VolumeFrame {
  const { project, plannedTotal, hotspots } = material;
  const { volumeIndex, volumeTitle, note, start, volumes, phasePlan } = located;
  const highlights = [note.brief, note.canonProgress ?? "", note.inspiration].filter((text) => text.trim());
  return {
    bookTitle: project.meta.title,
    persona: planPersona(material, highlights.join("\n")),
    volumeNo: volumeIndex + 1,
    volumeTitle,
    brief: note.brief,
    phase: note.phase,
    canonProgress: note.canonProgress,
    volumeInspiration: note.inspiration,
    start,
    // An imported book is often longer than anybody ever planned it.
    plannedTotal: Math.max(plannedTotal, outlineChapters(project.outline).length),
    previousVolumes: volumes.slice(0, volumeIndex),
    followingVolumes: volumes.slice(volumeIndex + 1),
    foreshadowing: project.foreshadow,
    phasePlan,
    hotspots,
  };
}

/** The plot engine's sections; `count` is absent while the model decides how many chapters there will be. */
export async function volumeStructure(
  { project }: PlanMaterial,
  { volumeIndex, volumes }: LocatedVolume,
  count?: number,
): Promise<{ recipe: string; actStructure: string }> {
  const { genre } = project.premise;
  const recipe = volumeRecipe(volumeIndex + 1, volumes.length, genre, await feedbackWeights(project));
  return {
    recipe: recipe ? renderVolumeRecipe(recipe, count, genre) : "",
    actStructure: renderActStructure(undefined, genre),
  };
}

/** Only the first volume holds the chapters that the development pack worked out. */
export async function openingBeats(
  { ctx, project }: PlanMaterial,
  { volumeIndex }: LocatedVolume,
): Promise<ChapterBeat[] | undefined> {
  return volumeIndex === 0 ? (await usableDevPack(ctx, project))?.first12Beats : undefined;
}

/** The chapters before a range, for a list that goes on from the last one's hook. Counted within the volume. */
export function priorChapterLines(chapters: readonly OutlineChapter[]): string {
  const lines = chapters.map((chapter, at) => {
    const { title, summary, hook = "" } = chapter;
    // Below its aim a chapter may have nothing but a clue.
    const text = planLine(chapter) || collapseBlanks(summary);
    const excerpt = text && `：${truncateWithEllipsis(text, EXCERPT_LENGTH)}`;
    const ending = at === chapters.length - 1 && hook ? `（章末钩子：${collapseBlanks(hook)}）` : "";
    return `- 第${at + 1}章 ${title}${excerpt}${ending}`;
  });
  const latest = (dropped: number) => lines.slice(dropped).join("\n");
  const dropped = leastDropped(lines.length, PRIOR_CHAPTERS_TOKENS, latest);
  return dropped ? `（第 1~${dropped} 章略）\n${latest(dropped)}` : latest(0);
}

/** The volume's chapters whole, for a revision: what it isn't told it would leave out, or put into another order. */
export function currentChaptersText(chapters: readonly OutlineChapter[], written: ReadonlySet<number>): string {
  const plans = chapters.map((chapter) => {
    const lines = [...formatFidelityLines(chapter), chapter.summary].filter(Boolean);
    return [`第${chapter.index}章 ${chapter.title}`, ...(lines.length ? lines : ["（无梗概）"])].join("\n");
  });
  const done = numberRuns(chapters.map(({ index }) => index).filter((index) => written.has(index)));
  if (done.length > 0)
    plans.push(`第 ${done.join("、")} 章已经写成正文：次序和标题照旧；修改要求没点名的，情节也照旧。`);
  return plans.join("\n\n");
}
