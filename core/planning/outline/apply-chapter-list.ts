/** Has a volume's chapters planned and puts them into the outline, where every other volume keeps its lines. */
import { writePendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { runGenerationAuto } from "../../ai/generation/run-generation.ts";
import { rejectToRawFile, reportFailure } from "../../ai/task-reports.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { toldChapters } from "../../project/ledgers/recap.ts";
import { formatFidelityLines, replaceChapterSummary } from "../../project/outline/chapter-header.ts";
import { hasSameSigns, inheritIds, isKnownAgain, titleOf } from "../../project/outline/chapter-identity.ts";
import { readOmissions } from "../../project/outline/omitted-chapters.ts";
import { keepsOpenChapters, unclearListNotice } from "../../project/outline/open-chapters-question.ts";
import {
  type ChapterBlock,
  type ChapterListEntry,
  chapterIdsInOrder,
  chapterIndexList,
  newChapterBlock,
  type OutlineBlocks,
  readChapter,
  volumeBlockAt,
} from "../../project/outline/outline-blocks.ts";
import { parseOutline } from "../../project/outline/outline-document.ts";
import type { Fidelity, OutlineChapter, VolumeNote } from "../../project/outline/outline-model.ts";
import { revisedChapters, unclearLists } from "../../project/outline/revised-chapters.ts";
import { setVolumeNote } from "../../project/outline/structure-ops.ts";
import { parseVolumeChapterList } from "../../project/outline/volume-plan.ts";
import { type PreparedOutline, prepareSaveOutline } from "../../project/restructure/outline-commit.ts";
import { failureText } from "../../text/failure-text.ts";
import { reviewOutlinePlan } from "./commit-outline.ts";
import { type OutlineChange, syncOutlineForeshadowFromBeats } from "./foreshadow-sync.ts";
import { type LocatedVolume, readSettledOutline } from "./locate-volume.ts";
import { autoOutlineRecheck } from "./outline-recheck.ts";
import { closeTrace, type PlanMaterial, planningRequest, tracedPrompt } from "./plan-material.ts";
import { type PlannedChapter, plannedChapter, withOmittedPlan } from "./planned-chapter.ts";
import { notifyDiversityWarnings } from "./volume-diversity.ts";

interface ChapterListTask {
  label: string;
  /** Names the file of a reply that was of no use. */
  rawName: string;
  prompt: Prompt;
  category?: string;
  writtenText?: string;
  expectationText?: string;
  /** For chapters that come back without one. */
  fidelity: Fidelity | undefined;
  /** The chapters to replace, by their places in the volume from 1; all of them unless given. */
  range?: { first: number; last: number };
  /** By which the reply changes the present chapters: what it doesn't say of one stays. */
  instruction?: string;
  /** What the accepted list brings along for the volume's note. */
  note?: Partial<Pick<VolumeNote, "brief" | "inspiration">>;
  cancelNotice: string;
  doneNotice(planned: number, total: number): string;
}

interface ListedChapter extends PlannedChapter {
  /** Of the chapter that it is; "" for a new one. */
  id: string;
  /** The reply says nothing of it: its lines are the author's. */
  isUntouched: boolean;
}

/** `declined`: the author has seen it and changed his mind. `failed`: it never came to that, and he may try again. */
export type ChapterListOutcome = { kind: "committed"; chapters: number } | { kind: "declined" } | { kind: "failed" };

export async function applyVolumeChapterList(
  material: PlanMaterial,
  located: LocatedVolume,
  task: ChapterListTask,
): Promise<ChapterListOutcome> {
  const { ctx, project } = material;
  const { interaction, notify } = ctx.adapter;
  const { label, rawName, range } = task;
  const { volumeTitle, volumeIndex } = located;

  const traceKey = `volume:${volumeIndex + 1}`;
  const { writtenText = "", expectationText = "" } = task;
  const prompt = tracedPrompt(material, task.prompt, { key: traceKey, title: label, writtenText, expectationText });
  const request = { ...planningRequest(material, prompt, label), ...(task.category && { category: task.category }) };
  const result = await interaction.withProgress({ title: label, cancellable: true }, (_, signal) =>
    runGenerationAuto(ctx, request, signal),
  );
  closeTrace(material, traceKey, result);
  // Who stops a reply that only goes on behind the output limit still sees what is there: it is paid for.
  const isStopped = !result.ok && result.reason === "cancelled" && result.text !== "";
  if (!result.ok && !isStopped) {
    reportFailure(ctx, result);
    return { kind: "failed" };
  }
  // In a long book it takes a while until the comparison shows, which then has a copy of its own by this name.
  await writePendingArchive(ctx, label, result.text);
  const keepRaw = async (message: (path: string) => string): Promise<ChapterListOutcome> => {
    await rejectToRawFile(ctx, project, rawName, result.text, message, label);
    return { kind: "failed" };
  };
  if (result.truncated) notify.warn("本卷输出被截断，章节列表可能不完整。请在 diff 中确认后再决定是否接受。");

  let planned: ListedChapter[];
  let prepared: SplicedOutline;
  try {
    const { chapters, outline, isUnclear } = await readChapters(material, located, task, result.text);
    if (isUnclear) return keepRaw((path) => unclearListNotice([volumeTitle], path));
    const present = new Set(outline.old);
    planned = chapters.map((chapter) => ({
      ...plannedChapter(chapter, task.fidelity),
      id: chapter.id ?? "",
      isUntouched: present.has(chapter),
    }));
    if (!planned.length) {
      return keepRaw((path) => `AI 输出的本卷章节列表不符合约定格式，未写入；原样保存到 ${path}。`);
    }
    const first = located.start + (range?.first ?? 1) - 1;
    const numbered = planned.map((chapter, at) => ({ ...chapter, index: first + at }));
    notifyDiversityWarnings(ctx, { volumes: [{ title: volumeTitle, chapters: numbered }] });
    prepared = await spliceChapters(material, outline, located, task, planned);
  } catch (error) {
    notify.error(`无法规划大纲联动：${failureText(error, "未知错误")}`);
    return keepRaw((path) => `本次排出的章节原样保存到 ${path}。`);
  }
  const { plan, replaced, total, isLastVolume } = prepared;
  // Chapters behind the book's last one move nothing and leave no file behind.
  if (replaced !== planned.length && !(isLastVolume && replaced === 0)) {
    const scope = range ? `第 ${range.first}~${range.last} 章` : "本卷";
    const change = `${scope}的章数由 ${replaced} 变为 ${planned.length}（本卷合计 ${total} 章）`;
    notify.warn(
      isLastVolume
        ? `${change}。这是最后一卷，后续卷不受影响；不再出现的章节文件保留在 chapters/ 原位（孤儿），已写正文不会丢。`
        : `${change}，其后各卷的章序会顺移、文件将批量改名（正文按稳定 id 跟随，不会丢）。`,
    );
  }
  return reviewChapterList(material, located, task, plan, { planned: planned.length, total });
}

interface CurrentOutline {
  blocks: OutlineBlocks;
  present: ChapterListEntry[];
  /** Of the volume. */
  old: OutlineChapter[];
}

/** As it is now: while the model wrote, the author may have saved another chapter's summary. */
async function currentOutline(
  project: Project,
  { expected, volumeIndex, start }: LocatedVolume,
): Promise<CurrentOutline> {
  const blocks = await readSettledOutline(project);
  const present = chapterIndexList(blocks);
  if (present.length !== expected.length || present.some(({ title }, at) => title !== expected[at]?.title)) {
    throw new Error("大纲在本次操作期间被外部修改，请重新执行。");
  }
  const old = volumeBlockAt(blocks, volumeIndex).chapters.map((block, at) => readChapter(block, start + at));
  return { blocks, present, old };
}

/** What the reply makes of the volume, with the outline that it is for. */
async function readChapters(
  { ctx, project, written }: PlanMaterial,
  located: LocatedVolume,
  { instruction, range }: ChapterListTask,
  reply: string,
): Promise<{ chapters: OutlineChapter[]; outline: CurrentOutline; isUnclear?: boolean }> {
  const { volumeTitle } = located;
  const before = await currentOutline(project, located);
  const omissions = readOmissions(
    reply,
    before.old.map(({ title }) => title),
  );
  const { text, removed } = omissions;
  const listed = parseVolumeChapterList(volumeTitle, text, { keepsNumbers: true });
  const from = (range?.first ?? 1) - 1;
  const now = withoutPrevious(listed, before.old.slice(0, from));
  // Where none can be read beside such words, the changes are in a form that nobody knows.
  if (now.length === 0 && removed.length === 0) return { chapters: [], outline: before };
  const revision = { ...omissions, instruction, written };
  const listFor = ({ old }: CurrentOutline) => [{ old: old.slice(from, range?.last), now }];
  if (unclearLists(listFor(before), revision).length > 0) return { chapters: [], outline: before, isUnclear: true };
  const keepsOpen = await keepsOpenChapters(ctx, listFor(before), revision);
  // He may have taken his time.
  const outline = await currentOutline(project, located);
  return { chapters: revisedChapters(listFor(outline), revision, { keepsOpen }).flat(), outline };
}

/** Some models begin with the chapters that they are to go on from. */
function withoutPrevious(listed: readonly OutlineChapter[], previous: readonly OutlineChapter[]): OutlineChapter[] {
  // 第9章 behind others without titles is none of them.
  const isSame = (chapter: OutlineChapter, before: OutlineChapter) =>
    titleOf(chapter) ? isKnownAgain(chapter, before) : hasSameSigns(chapter, before);
  const isNew = (chapter: OutlineChapter) => !previous.some((before) => isSame(chapter, before));
  return listed.slice(Math.max(0, listed.findIndex(isNew)));
}

interface SplicedOutline {
  plan: PreparedOutline;
  /** How many chapters the new ones take the place of. */
  replaced: number;
  total: number;
  isLastVolume: boolean;
}

async function spliceChapters(
  material: PlanMaterial,
  { blocks, present }: CurrentOutline,
  { volumeIndex, start }: LocatedVolume,
  { range, note, instruction }: ChapterListTask,
  planned: readonly ListedChapter[],
): Promise<SplicedOutline> {
  const { ctx, project } = material;
  const volume = volumeBlockAt(blocks, volumeIndex);
  const from = (range?.first ?? 1) - 1;
  const old = volume.chapters.slice(from, range?.last);
  const isRevision = instruction !== undefined;
  // For a revision he says himself what is to change.
  const keptPlans = isRevision ? new Set<ChapterBlock>() : knownByPlanAlone(material, old, start + from);
  volume.chapters.splice(from, old.length, ...chapterBlocks(blocks, planned, old, { isRevision, keptPlans }));
  if (note) setVolumeNote(blocks, volumeIndex, note);
  return {
    plan: await prepareSaveOutline(ctx, project, blocks, present),
    replaced: old.length,
    total: volume.chapters.length,
    isLastVolume: volumeIndex === blocks.volumes.length - 1,
  };
}

/**
 * Written chapters without a recap and without an event: the request tells no more of them than their plan, and whatever a reply
 * makes of that is invented. `first` is the number of the first of the chapters.
 */
function knownByPlanAlone(
  { project, written }: PlanMaterial,
  chapters: readonly ChapterBlock[],
  first: number,
): Set<ChapterBlock> {
  const told = new Set(toldChapters(project).map(({ index }) => index));
  const isPlanned = (block: ChapterBlock) => {
    const { summary, purpose } = readChapter(block);
    return Boolean(summary || purpose);
  };
  return new Set(chapters.filter((block, at) => written.has(first + at) && !told.has(first + at) && isPlanned(block)));
}

/** Written texts follow the ids. */
function chapterBlocks(
  blocks: OutlineBlocks,
  planned: readonly ListedChapter[],
  old: readonly ChapterBlock[],
  { isRevision, keptPlans }: { isRevision: boolean; keptPlans: ReadonlySet<ChapterBlock> },
): ChapterBlock[] {
  const present = inheritIds([{ old: old.map((block) => ({ ...readChapter(block), block })), now: planned }], {
    byPlace: true,
    used: chapterIdsInOrder(blocks),
  });
  return planned.map((revised) => {
    const before = present.get(revised);
    if (before && revised.isUntouched) return before.block;
    const block = newChapterBlock(revised.title, revised.id);
    if (before && keptPlans.has(before.block)) return { ...block, body: before.block.body };
    const chapter = before && isRevision ? withOmittedPlan(revised, before) : revised;
    return { ...block, body: replaceChapterSummary(formatFidelityLines(chapter), chapter.summary) };
  });
}

async function reviewChapterList(
  { ctx, project }: PlanMaterial,
  { volumeIndex }: LocatedVolume,
  { label, cancelNotice, doneNotice }: ChapterListTask,
  plan: PreparedOutline,
  { planned, total }: { planned: number; total: number },
): Promise<ChapterListOutcome> {
  const { notify } = ctx.adapter;
  const outline = parseOutline(plan.finalRaw);
  let isDeclined = false;
  const hooks = {
    syncForeshadow: (change: OutlineChange) =>
      syncOutlineForeshadowFromBeats(ctx, project, outline.volumes[volumeIndex]?.chapters ?? [], change),
    doneNotice: () => notify.info(doneNotice(planned, total)),
    recheck: () => autoOutlineRecheck(ctx, project, outline),
    cancelNotice: () => {
      isDeclined = true;
      notify.info("已取消结构影响确认，大纲保持不变。");
    },
  };
  const { choice, committed } = await reviewOutlinePlan(ctx, label, plan, hooks, { regenerate: false });
  if (committed) return { kind: "committed", chapters: planned };
  if (choice !== "accept") notify.info(cancelNotice);
  return { kind: choice !== "accept" || isDeclined ? "declined" : "failed" };
}
