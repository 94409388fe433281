/** Plans the chapters of one volume anew, or goes on from where they end. All other volumes stay as they are. */

import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { INSPIRATION_MAX } from "../../ai/author-text.ts";
import { requireFilledPremise, requireSynopsis, withProject } from "../../ai/command-kit.ts";
import { buildOutlineVolumePrompt } from "../../craft/prompts/outline-prompts.ts";
import type { VolumeContext } from "../../craft/prompts/outline-volume-context.ts";
import { type ForeshadowEntry, parseForeshadowLedger } from "../../project/ledgers/foreshadow-ledger.ts";
import { isPlaceholderOutline } from "../../project/outline/outline-model.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import { cutToLength } from "../../text/word-count.ts";
import { recordRangeExpand, recordVolumeReroll } from "../plot-engine/experiment-log-file.ts";
import { applyVolumeChapterList } from "./apply-chapter-list.ts";
import { ledgerToPlanOn } from "./foreshadow-sync.ts";
import { type LocatedVolume, locateOutlineVolume, type VolumeArgs } from "./locate-volume.ts";
import {
  chapterFormat,
  expectationLinesFor,
  fidelityOfVolume,
  gatherPlanMaterial,
  type PlanMaterial,
  writtenTextFor,
} from "./plan-material.ts";
import { mayPlanOverTexts } from "./unplanned-chapters.ts";
import { openingBeats, priorChapterLines, volumeFrame, volumeStructure } from "./volume-frame.ts";

const DEFAULT_RANGE = 8;
const MAX_RANGE = 20;

interface RegenerateVolumeArgs extends VolumeArgs {
  /** An empty text takes the volume's inspiration away. */
  inspiration?: string | undefined;
}

interface ExtendRangeArgs extends VolumeArgs {
  /** Place within the volume, from 1; behind its last chapter unless given. */
  from?: number | undefined;
  rangeCount?: number | undefined;
}

/** What the operation works on, once everything that it needs is there. */
export async function openVolume(
  ctx: ProjectContext,
  project: Project,
  action: string,
  args: VolumeArgs,
): Promise<{ located: LocatedVolume; material: PlanMaterial } | undefined> {
  if (!(await requireFilledPremise(ctx, project, action))) return undefined;
  if (!(await requireSynopsis(ctx, project, action))) return undefined;
  if (!(await followOutlineText(ctx, project))) return undefined;
  const located = await locateOutlineVolume(ctx, project, args);
  return located && { located, material: await gatherPlanMaterial(ctx, project) };
}

export async function regenerateOutlineVolume(ctx: ProjectContext, args: RegenerateVolumeArgs = {}): Promise<void> {
  await withProject(ctx, async (project) => {
    const opened = await openVolume(ctx, project, "重生成本卷", args);
    if (!opened) return;
    const { located, material } = opened;
    const { volumeTitle, chapters, start } = located;
    if (!(await mayPlanOverTexts(ctx, project, chapters, "volume"))) return;
    const inspiration = args.inspiration === undefined ? undefined : cutToLength(args.inspiration, INSPIRATION_MAX);
    const end = start + chapters.length - 1;
    const fidelity = fidelityOfVolume(material, located, start, end);
    const writtenText = await writtenTextFor(material, start, end, end);
    const expectationText = expectationLinesFor(material, start);
    const frame = volumeFrame(material, located);
    const prompt = buildOutlineVolumePrompt({
      ...frame,
      ...(await volumeStructure(material, located)),
      foreshadowing: cluesToPlanOn(material, start, end),
      volumeInspiration: inspiration ?? frame.volumeInspiration,
      format: chapterFormat(material),
      fidelity,
      openingBeats: await openingBeats(material, located),
      targetWords: material.settings.targetWordsPerChapter,
      writtenDigest: writtenText,
      expectations: expectationText,
    });
    const outcome = await applyVolumeChapterList(material, located, {
      label: `重生成本卷 · ${volumeTitle}`,
      rawName: "outline-volume",
      prompt,
      writtenText,
      expectationText,
      fidelity,
      ...(inspiration !== undefined && { note: { inspiration } }),
      cancelNotice: "已放弃本次重生成，大纲保持不变。",
      doneNotice: (count) => `「${volumeTitle}」已重生成：${count} 章。`,
    });
    if (outcome.kind === "committed") await recordVolumeReroll(ctx, project, volumeTitle);
  });
}

export async function extendOutlineRange(ctx: ProjectContext, args: ExtendRangeArgs = {}): Promise<void> {
  await withProject(ctx, async (project) => {
    const opened = await openVolume(ctx, project, "续排章节", args);
    if (!opened) return;
    const { located, material } = opened;
    const { volumeTitle, chapters, start } = located;
    // A new book's only chapter says where to write a summary: it makes way.
    const present = isPlaceholderOutline(project.outline) ? 0 : chapters.length;
    const first = clamp(args.from ?? present + 1, 1, present + 1);
    const count = clamp(args.rangeCount ?? DEFAULT_RANGE, 1, MAX_RANGE);
    const last = first + count - 1;
    if (first <= present && last > present) {
      const question = `本卷现有 ${present} 章，本次要排第 ${first}~${last} 章：其中第 ${first}~${present} 章会被重排、并新增 ${last - present} 章。继续？`;
      const choices = ["继续续排", "取消"] as const;
      const answer = await ctx.adapter.interaction.confirm(question, choices, { level: "warn", modal: true });
      if (answer !== "继续续排") {
        ctx.adapter.notify.info("已取消续排，大纲保持不变。");
        return;
      }
    }
    const from = start + first - 1;
    const fidelity = fidelityOfVolume(material, located, from, start + last - 1);
    /** Of the chapters that make way. */
    const end = start + Math.min(last, present) - 1;
    const writtenText = await writtenTextFor(material, from, end);
    const expectationText = expectationLinesFor(material, from);
    const frame = volumeFrame(material, located);
    const prompt = buildOutlineVolumePrompt({
      ...frame,
      ...(await volumeStructure(material, located, count)),
      foreshadowing: cluesToPlanOn(material, from, end),
      followingVolumes: movedOn(frame.followingVolumes, Math.max(0, last - present)),
      start: from,
      count,
      rangeEnd: start + last - 1,
      priorChapters: priorChapterLines(chapters.slice(0, first - 1)),
      format: chapterFormat(material),
      fidelity,
      targetWords: material.settings.targetWordsPerChapter,
      writtenDigest: writtenText,
      expectations: expectationText,
    });
    const outcome = await applyVolumeChapterList(material, located, {
      label: `续排 · ${volumeTitle}`,
      rawName: "outline-volume-range",
      prompt,
      writtenText,
      expectationText,
      fidelity,
      range: { first, last },
      cancelNotice: "已放弃本次续排，大纲保持不变。",
      doneNotice: (planned, total) =>
        `「${volumeTitle}」已续排第 ${first}~${first + planned - 1} 章：本次 ${planned} 章，本卷现有 ${total} 章。`,
    });
    if (outcome.kind === "committed") await recordRangeExpand(ctx, project, volumeTitle, outcome.chapters);
  });
}

/** `first` and `last`, counted through the book: the present chapters that are planned anew. */
function cluesToPlanOn({ project, written }: PlanMaterial, first: number, last: number): ForeshadowEntry[] {
  return parseForeshadowLedger(ledgerToPlanOn(project, written, (chapter) => chapter >= first && chapter <= last));
}

/** By the numbers that their chapters will have: the new ones take those that they have now. */
function movedOn(volumes: readonly VolumeContext[], added: number): VolumeContext[] {
  return volumes.map((volume) => ({
    ...volume,
    chapters: volume.chapters.map((chapter) => ({
      index: chapter.index + added,
      title: chapter.title,
      get oneLine() {
        return chapter.oneLine;
      },
    })),
  }));
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, Math.floor(value)));
}
