/** What every request of one planning task draws on. Read once: a book may be planned in forty volumes. */
import { findChapter, writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { plannedTotalWithWarn } from "../../ai/command-kit.ts";
import { buildChapterCanonTrigger, type CanonTrigger } from "../../ai/context/canon-trigger.ts";
import type { GenerationRequest, GenerationResult } from "../../ai/generation/generation-types.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { getSettings, type Settings } from "../../ai/settings/settings-model.ts";
import { traceWriteAssist, updateGenerationTrace } from "../../chapters/trace/generation-traces.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { writtenChaptersSection } from "../../craft/prompts/outline-prompts.ts";
import { fandomInjectionBudget } from "../../project/bible/fandom-budget.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { expectationVolumeLines } from "../../project/ledgers/expectations.ts";
import { type RecapEntry, toldChapters } from "../../project/ledgers/recap.ts";
import { hotspotInjectionText } from "../../project/notes/hotspots-file.ts";
import { mostFrequent } from "../../project/outline/chapter-header.ts";
import { type Fidelity, outlineChapters } from "../../project/outline/outline-model.ts";
import { tidyReply, withoutBold } from "../../text/generated-document.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { cutToTail, truncateWithEllipsis } from "../../text/word-count.ts";
import type { LocatedVolume } from "./locate-volume.ts";
import { buildCanonPersona, completePlanPrompt } from "./planning-canon.ts";
import { buildWrittenDigest, deadAfter, deadLines } from "./written-digest.ts";

export interface PlanMaterial {
  ctx: ProjectContext;
  project: Project;
  settings: Settings;
  trigger: CanonTrigger | undefined;
  plannedTotal: number;
  hotspots: string;
  /** The chapters that have a text. */
  written: ReadonlySet<number>;
}

/** Where the costs of planning are booked: a volume's title may hold any word, so the label can't tell. */
export const PLANNING_CATEGORY = "大纲与节拍";

/** As much of each written chapter as there is room for, at last the titles alone. */
const WRITTEN_EXCERPT_LENGTHS = [100, 40, 0];
const WRITTEN_CHAPTERS_TOKENS = 4000;
const ENDING_LENGTH = 300;

export async function gatherPlanMaterial(ctx: ProjectContext, project: Project): Promise<PlanMaterial> {
  const settings = getSettings(ctx);
  const written = await writtenChapterIndexes(project, { strict: true });
  const planned = plannedTotalWithWarn(project.premise, (message) => ctx.adapter.notify.warn(message));
  return {
    ctx,
    project,
    settings,
    trigger: buildChapterCanonTrigger(settings, project),
    // Planned back to its old length, a book that has outgrown it would lose its last chapters out of the outline.
    plannedTotal: Math.max(planned, ...written),
    hotspots: await hotspotInjectionText(project),
    written,
  };
}

/**
 * The documents that planning requests stand on. People of the source work whom `highlightText` names stay when its
 * archive is cut. A plan has no style, so the style sample stays out.
 */
export function planPersona({ project, settings, trigger }: PlanMaterial, highlightText = ""): PersonaDocs {
  const { premise, synopsis, characters, world, fandom } = project;
  const fandomBudget = fandomInjectionBudget(settings.contextTokenBudget);
  const canon = buildCanonPersona({ characters, world, fandom, trigger, highlightText, fandomBudget });
  return { premise, synopsis, ...canon, style: "" };
}

export function chapterFormat({ settings }: PlanMaterial): "rolling" | "beats" {
  return settings.beatsRollingGenerate ? "rolling" : "beats";
}

/** Who has no beats planned right before a chapter is written has them in the outline, or nowhere. */
export function fidelityToPlan({ settings }: PlanMaterial, fidelity: Fidelity | undefined): Fidelity | undefined {
  return fidelity === "detail" && !settings.beatsRollingGenerate ? "ready" : fidelity;
}

/**
 * How far the volume's chapters `first` to `last` are to be worked out: like most of it. Where it stands by its aims alone, and
 * the author is about to write the first of them that has no text, the aims have done their part.
 */
export function fidelityOfVolume(
  material: PlanMaterial,
  { chapters, start }: Pick<LocatedVolume, "chapters" | "start">,
  first: number,
  last: number,
): Fidelity | undefined {
  const { written, settings } = material;
  const usual = mostFrequent(chapters.map(({ fidelity }) => fidelity));
  const unwritten = chapters.find(({ index }) => index >= first && !written.has(index));
  const next = unwritten?.index ?? start + chapters.length;
  const frontier = Math.max(0, ...written) + settings.outlineFrontierWindow;
  const isNear = next <= Math.min(last, frontier);
  return fidelityToPlan(material, usual === "purpose" && isNear ? "detail" : usual);
}

/** What is written up to that chapter. Chapters from `listedFrom` on are told elsewhere in the request. */
export async function writtenDigestUpTo(
  { project, written }: Pick<PlanMaterial, "project" | "written">,
  upToChapter: number,
  listedFrom = Number.POSITIVE_INFINITY,
): Promise<string> {
  const { volumeSummaries } = project;
  const told = toldChapters(project, written);
  const last = Math.max(0, ...[...written].filter((index) => index <= upToChapter));
  const isLastTold = last === 0 || told.some(({ index }) => index === last);
  const recap = [
    ...told.filter(({ index }) => index < listedFrom),
    ...(isLastTold ? [] : [await endingAsRecap(project, last)]),
  ];
  return buildWrittenDigest({ recap, volumeSummaries, written, upToChapter, dead: deadAfter(project, upToChapter) });
}

/** Of an imported chapter nothing is known but its text. A plan that goes on from it has to know how it ends. */
async function endingAsRecap(project: Project, index: number): Promise<RecapEntry> {
  const chapter = outlineChapters(project.outline).find((candidate) => candidate.index === index);
  const text = (await findChapter(project, chapter ?? { index }))?.content.trim() ?? "";
  const ending = cutToTail(text, ENDING_LENGTH);
  return {
    index,
    title: chapter?.title ?? "",
    summary: `（结尾原文）${ending.length < text.length ? "……" : ""}${ending}`,
    weight: 2,
  };
}

/**
 * Those of the chapters that have a text, with what happens in them. A new list that doesn't know them would give their texts
 * other titles, and tell another story over them. "" also when they are too many for one request.
 */
export function writtenChapterLines({ project, written }: PlanMaterial, first: number, last: number): string {
  const told = new Map(toldChapters(project, written).map(({ index, summary }) => [index, collapseBlanks(summary)]));
  const chapters = outlineChapters(project.outline).filter(
    ({ index }) => index >= first && index <= last && written.has(index),
  );
  for (const length of WRITTEN_EXCERPT_LENGTHS) {
    const lines = chapters.map(({ index, title }) => {
      const excerpt = length && truncateWithEllipsis(told.get(index) ?? "", length);
      return `- 第${index}章 ${title}${excerpt && `：${excerpt}`}`;
    });
    const text = lines.join("\n");
    if (estimateTokens(text) <= WRITTEN_CHAPTERS_TOKENS) return text;
  }
  return "";
}

/** The same for a new list of the chapters `first` to `last`: it has to know those of them that have a text one by one. */
export async function writtenTextFor(
  material: PlanMaterial,
  first: number,
  last: number,
  upToChapter = first - 1,
): Promise<string> {
  const listed = writtenChapterLines(material, first, last);
  const digest = await writtenDigestUpTo(material, upToChapter, listed ? first : undefined);
  if (!listed) return digest;
  // Who dies in the listed chapters is still alive in the digest, and a line of the list may have no room for it.
  const lastListed = Math.max(...[...material.written].filter((index) => index <= last));
  const dead = deadAfter(material.project, lastListed).filter(({ deathChapter }) => deathChapter > upToChapter);
  const section = [writtenChaptersSection(listed), ...deadLines(dead)].join("\n");
  return [digest, section].filter(Boolean).join("\n\n");
}

/** What readers wait for when that chapter begins; nothing unless the author has it sent along. */
export function expectationLinesFor({ project, settings }: PlanMaterial, currentChapter: number): string {
  if (!settings.expectationInjection) return "";
  return expectationVolumeLines(project.expectations.entries, { currentChapter }).join("\n").trim();
}

interface PlanTrace {
  /** "outline", or "volume:" and the volume's number from 1. */
  key: string;
  title: string;
  writtenText?: string;
  expectationText?: string;
}

/** Opens a trace: the author can look up what the request was made of, and what became of it. */
export function tracedPrompt({ ctx, project, trigger }: PlanMaterial, prompt: Prompt, trace: PlanTrace): Prompt {
  const complete = completePlanPrompt(ctx, project, trigger, prompt);
  traceWriteAssist(project.root, { writtenText: "", ...trace, ...complete });
  return complete;
}

export function closeTrace({ project }: PlanMaterial, key: string, result: GenerationResult): void {
  const status = result.ok ? "accepted" : result.reason;
  const error = !result.ok && result.error ? `生成失败：${formatLlmError(result.error)}` : undefined;
  updateGenerationTrace(project.root, key, status, result.usage, error);
}

/** The part that all planning requests have in common: a new text of the planning model, over nothing. */
export function planningRequest(
  { settings }: PlanMaterial,
  prompt: Prompt,
  label: string,
): GenerationRequest & { maxTokens: number } {
  return {
    ...prompt,
    label,
    category: PLANNING_CATEGORY,
    temperature: settings.temperaturePlanning,
    tier: "planning",
    maxTokens: settings.maxOutputTokens,
    baseline: "",
    merge: (_baseline, text) => text,
  };
}

/** A plan as the author compares it: without stars, and without what the model says above it. */
export function readablePlan(reply: string): string {
  const text = withoutBold(tidyReply(reply)).replace(/：[ \t]+/g, "：");
  return text.slice(Math.max(0, text.search(/^#/m))).trim();
}
