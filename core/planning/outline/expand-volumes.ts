/** Lists the chapters of a planned book, one volume after the other. What is finished is kept beside the book meanwhile. */
import { writePendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import type { ProgressReporter } from "../../../src/platform/interaction.ts";
import { runGenerationAuto } from "../../ai/generation/run-generation.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { rejectToRawFile } from "../../ai/task-reports.ts";
import type { PlotWeights } from "../../craft/plot/plot-types.ts";
import { renderActStructure, renderVolumeRecipe } from "../../craft/plot/recipe-sections.ts";
import type { ChapterBeat, VolumePhase } from "../../craft/prompts/outline-prompt-sections.ts";
import { buildOutlineVolumePrompt } from "../../craft/prompts/outline-prompts.ts";
import type { VolumeContext } from "../../craft/prompts/outline-volume-context.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { collectOutlineForeshadow, reconcileLedgerWithOutline } from "../../project/ledgers/foreshadow-edits.ts";
import { type ForeshadowEntry, parseForeshadowLedger } from "../../project/ledgers/foreshadow-ledger.ts";
import { defaultFidelity } from "../../project/outline/chapter-header.ts";
import { serializeOutline } from "../../project/outline/outline-document.ts";
import {
  type Fidelity,
  type Outline,
  type OutlineVolume,
  outlineChapters,
} from "../../project/outline/outline-model.ts";
import { parseVolumeChapterList } from "../../project/outline/volume-plan.ts";
import { volumeRecipe } from "./book-recipes.ts";
import { ledgerToPlanOn } from "./foreshadow-sync.ts";
import { contextChapter, volumePhasePlan } from "./locate-volume.ts";
import {
  chapterFormat,
  closeTrace,
  expectationLinesFor,
  fidelityToPlan,
  type PlanMaterial,
  planningRequest,
  tracedPrompt,
  writtenChapterLines,
  writtenTextFor,
} from "./plan-material.ts";
import { planVolumeSequence, shouldPlanVolumeSequence } from "./plan-volume-sequence.ts";
import { plannedChapter } from "./planned-chapter.ts";
import { renderVolumeSequenceLines, sequenceChapterTotal } from "./volume-sequence.ts";
import { deadAfter, deadSection } from "./written-digest.ts";

interface ExpansionInput {
  /** Its volumes have their notes, and no chapters yet. */
  outline: Outline;
  /** Chapters planned for each volume. */
  counts: readonly number[];
  persona: PersonaDocs;
  weights: PlotWeights;
  openingBeats: readonly ChapterBeat[] | undefined;
  inspiration: string | undefined;
  /** Names the copy of what is finished. */
  copyLabel: string;
}

type Expansion =
  | { kind: "done"; truncated: boolean }
  | { kind: "cancelled" }
  /** `expanded`: the volumes that have their chapters. */
  | { kind: "failed"; reason: string; expanded: number };

const MAX_DEVIATION = 0.2;

interface VolumeSizing {
  count: number;
  sequence?: string[];
}

/** Fills in the outline's chapters. */
export async function expandVolumes(
  material: PlanMaterial,
  input: ExpansionInput,
  progress: ProgressReporter,
  signal: AbortSignal,
): Promise<Expansion> {
  const { ctx, project } = material;
  const { outline, copyLabel } = input;
  const { volumes } = outline;
  const phasePlan = volumePhasePlan(volumes);
  const ledger = ledgerToPlanOn(project, material.written, () => true);
  /** Grows with every volume: what a chapter is about is taken out of its summary once. */
  const previous: VolumeContext[] = [];
  let truncated = false;
  let start = 1;
  /** The last written chapter that a volume was told of. One that grew must not hide those behind it from the next. */
  let told = 0;
  for (const [at, volume] of volumes.entries()) {
    progress.report(`第 ${at + 1}/${volumes.length} 卷：${volume.title}`);
    const fail = (reason: string): Expansion => ({
      kind: "failed",
      reason: `展开「${volume.title}」失败：${reason}`,
      expanded: at,
    });
    const untold = Math.min(start, told + 1);
    const sizing = await sizeVolume(material, input, at, untold);
    if (signal.aborted) return { kind: "cancelled" };
    told = at === volumes.length - 1 ? Number.POSITIVE_INFINITY : untold + sizing.count - 1;
    const writtenText = await writtenTextFor(material, untold, told, start - 1);
    const fidelity = fidelityToPlan(material, material.settings.outlineFidelity ? defaultFidelity(at) : undefined);
    // Later volumes pay off what the earlier ones plant, under the same names.
    const clues = collectOutlineForeshadow(outlineChapters(outline));
    const foreshadowing = parseForeshadowLedger(reconcileLedgerWithOutline(ledger, clues, () => false).text);
    const request = { at, start, fidelity, sizing, previous, phasePlan, foreshadowing, writtenText };
    const result = await requestChapters(material, input, request, signal);
    if (!result.ok) {
      return result.reason === "cancelled" ? { kind: "cancelled" } : fail(formatLlmError(result.error));
    }
    truncated ||= result.truncated;
    const planned = parseVolumeChapterList(volume.title, result.text);
    if (!planned.length) {
      const message = (path: string) =>
        `展开「${volume.title}」没解析出任何章节，原文已保存到 ${path}；旧大纲保持不变。`;
      await rejectToRawFile(ctx, project, "outline-volume", result.text, message);
      return fail("没解析出任何章节");
    }
    volume.chapters = planned.map((chapter, place) => ({
      index: start + place,
      ...plannedChapter(chapter, fidelity),
    }));
    start += planned.length;
    previous.push({
      volumeNo: at + 1,
      title: volume.title,
      brief: volume.note?.brief ?? "",
      chapters: volume.chapters.map((chapter) => contextChapter(chapter.index, chapter.title, () => chapter)),
    });
    await writePendingArchive(ctx, copyLabel, serializeOutline(outline));
  }
  return { kind: "done", truncated };
}

function recipeText(
  material: PlanMaterial,
  { outline, weights }: ExpansionInput,
  { at, count }: { at: number; count: number },
): string {
  const { genre } = material.project.premise;
  const recipe = material.settings.plotDiversityEngine
    ? volumeRecipe(at + 1, outline.volumes.length, genre, weights)
    : undefined;
  return recipe ? renderVolumeRecipe(recipe, count, genre) : "";
}

/** The volume's length, and the units that it is to have where the author confirmed some. */
async function sizeVolume(
  material: PlanMaterial,
  input: ExpansionInput,
  at: number,
  firstWritten: number,
): Promise<VolumeSizing> {
  const { ctx, project, settings } = material;
  const { volumes } = input.outline;
  const count = input.counts[at] ?? 1;
  const volume = volumes[at] as OutlineVolume;
  if (!shouldPlanVolumeSequence({ config: settings, chapterCount: count })) return { count };
  const lastWritten = Math.max(0, ...[...material.written].filter((index) => index < firstWritten + count));
  const sequence = await planVolumeSequence(material, {
    bookTitle: project.meta.title,
    genre: project.premise.genre,
    synopsis: project.synopsis,
    volumeNo: at + 1,
    volumeTitle: volume.title,
    brief: volume.note?.brief ?? "",
    chapterCount: count,
    recipe: recipeText(material, input, { at, count }),
    previousVolumes: volumes
      .slice(0, at)
      .map(({ title, note }, place) => ({ volumeNo: place + 1, title, brief: note?.brief ?? "" })),
    nextBrief: volumes[at + 1]?.note?.brief,
    volumeInspiration: volume.note?.inspiration,
    writtenChapters: writtenChapterLines(material, firstWritten, firstWritten + count - 1),
    deadText: deadSection(deadAfter(project, lastWritten)),
  });
  if (!sequence) return { count };
  const total = sequenceChapterTotal(sequence);
  if (total !== undefined && Math.abs(total - count) > MAX_DEVIATION * count) {
    ctx.adapter.notify.warn(
      `「${volume.title}」单元章数合计 ${total} 章，与计划的 ${count} 章相差较多；本卷按单元合计展开，可在大纲里手动加减章。`,
    );
  }
  return { count: total ?? count, sequence: renderVolumeSequenceLines(sequence) };
}

interface ChapterRequest {
  at: number;
  start: number;
  fidelity: Fidelity | undefined;
  sizing: VolumeSizing;
  previous: readonly VolumeContext[];
  phasePlan: readonly VolumePhase[];
  foreshadowing: readonly ForeshadowEntry[];
  writtenText: string;
}

async function requestChapters(
  material: PlanMaterial,
  input: ExpansionInput,
  { at, start, fidelity, sizing, previous, phasePlan, foreshadowing, writtenText }: ChapterRequest,
  signal: AbortSignal,
) {
  const { ctx, project, settings, plannedTotal, hotspots } = material;
  const { title, note } = input.outline.volumes[at] as OutlineVolume;
  const { genre } = project.premise;
  const expectationText = expectationLinesFor(material, start);
  const built = buildOutlineVolumePrompt({
    bookTitle: project.meta.title,
    persona: input.persona,
    volumeNo: at + 1,
    volumeTitle: title,
    brief: note?.brief ?? "",
    phase: note?.phase,
    canonProgress: note?.canonProgress,
    volumeInspiration: note?.inspiration,
    start,
    count: sizing.count,
    plannedTotal,
    previousVolumes: previous,
    followingVolumes: [],
    foreshadowing,
    phasePlan,
    hotspots,
    format: chapterFormat(material),
    fidelity,
    recipe: recipeText(material, input, { at, count: sizing.count }),
    sequence: sizing.sequence,
    actStructure: settings.plotDiversityEngine ? renderActStructure(sizing.count, genre) : "",
    openingBeats: at === 0 ? input.openingBeats : undefined,
    targetWords: settings.targetWordsPerChapter,
    writtenDigest: writtenText,
    expectations: expectationText,
    inspiration: input.inspiration,
  });
  const trace = { key: `volume:${at + 1}`, title: `第${at + 1}卷 ${title}`, writtenText, expectationText };
  const prompt = tracedPrompt(material, built, trace);
  const result = await runGenerationAuto(ctx, planningRequest(material, prompt, `生成大纲 · ${title}`), signal);
  closeTrace(material, trace.key, result);
  return result;
}
