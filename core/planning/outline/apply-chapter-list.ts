/** Has a volume's chapters planned and puts them into the outline, where every other volume keeps its lines. */
import { writePendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import { writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { runGenerationAuto } from "../../ai/generation/run-generation.ts";
import { rejectToRawFile, reportFailure } from "../../ai/task-reports.ts";
import { updateGenerationTrace } from "../../chapters/trace/generation-traces.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { toldChapters } from "../../project/ledgers/recap.ts";
import { haveSamePlan, inheritIds, planOf, titleOf } from "../../project/outline/chapter-identity.ts";
import { readOmissions } from "../../project/outline/omitted-chapters.ts";
import { chapterRevisions } from "../../project/outline/omitted-lines.ts";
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
import { revisedBlock } from "../../project/outline/outline-revision.ts";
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

/** A reply that arrived isn't in the outline yet, and one that was stopped may get there. */
const TRACE_STATUS = { committed: "accepted", declined: "rejected", failed: "failed" } as const;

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
    updateGenerationTrace(project.root, traceKey, TRACE_STATUS.failed);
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
  const outcome = await reviewChapterList(material, located, task, plan, { planned: planned.length, total });
  updateGenerationTrace(project.root, traceKey, TRACE_STATUS[outcome.kind]);
  return outcome;
}

interface CurrentOutline {
  blocks: OutlineBlocks;
  present: ChapterListEntry[];
  /** Of the volume. */
  old: OutlineChapter[];
  written: ReadonlySet<number>;
}

/** As it is now: while the model wrote, the author may have saved another chapter's summary, or its first text. */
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
  return { blocks, present, old, written: await writtenChapterIndexes(project, { strict: true }) };
}

/** What the reply makes of the volume, with the outline that it is for. */
async function readChapters(
  { ctx, project }: PlanMaterial,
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
  const listFor = ({ old }: CurrentOutline) => [{ old: old.slice(from, range?.last), now }];
  const revisionOf = ({ written }: CurrentOutline) => ({ ...omissions, instruction, written });
  const revision = revisionOf(before);
  if (unclearLists(listFor(before), revision).length > 0) return { chapters: [], outline: before, isUnclear: true };
  const keepsOpen = await keepsOpenChapters(ctx, listFor(before), revision);
  // He may have taken his time.
  const outline = await currentOutline(project, located);
  return { chapters: revisedChapters(listFor(outline), revisionOf(outline), { keepsOpen }).flat(), outline };
}

/** Some models begin with the chapters that they are to go on from. */
function withoutPrevious(listed: readonly OutlineChapter[], previous: readonly OutlineChapter[]): OutlineChapter[] {
  // Another 夜渡 with a plan of its own is a new one.
  const isCopy = (chapter: OutlineChapter, before: OutlineChapter) => {
    const [plan, oldPlan] = [planOf(chapter), planOf(before)];
    if (!titleOf(chapter) || titleOf(chapter) !== titleOf(before)) return plan !== "" && plan === oldPlan;
    return !plan || !oldPlan || haveSamePlan(chapter, before);
  };
  const copies = listed.findIndex((chapter) => !previous.some((before) => isCopy(chapter, before)));
  // The titles of the last ones, in their order, are those chapters in whatever words.
  const titles = listed.map(titleOf);
  const last = previous.slice(-listed.length).map(titleOf);
  const told = last.findIndex(
    (_, at) => at < last.length - 1 && last.slice(at).every((title, place) => title && title === titles[place]),
  );
  return listed.slice(Math.max(0, copies, told < 0 ? 0 : last.length - told));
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
  { blocks, present, written }: CurrentOutline,
  { volumeIndex, start }: LocatedVolume,
  { range, note, instruction }: ChapterListTask,
  planned: readonly ListedChapter[],
): Promise<SplicedOutline> {
  const { ctx, project } = material;
  const volume = volumeBlockAt(blocks, volumeIndex);
  const from = (range?.first ?? 1) - 1;
  const old = volume.chapters.slice(from, range?.last);
  // For a revision he says himself what is to change.
  const keptPlans =
    instruction === undefined ? knownByPlanAlone({ project, written }, old, start + from) : new Set<ChapterBlock>();
  volume.chapters.splice(
    from,
    old.length,
    ...chapterBlocks(blocks, planned, old, { instruction, keptPlans, first: start + from }),
  );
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
  { project, written }: Pick<PlanMaterial, "project" | "written">,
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
  {
    instruction,
    keptPlans,
    first,
  }: { instruction: string | undefined; keptPlans: ReadonlySet<ChapterBlock>; first: number },
): ChapterBlock[] {
  const chapters = old.map((block, at) => ({ ...readChapter(block, first + at), block }));
  const present = inheritIds([{ old: chapters, now: planned }], { byPlace: true, used: chapterIdsInOrder(blocks) });
  const listed = planned.filter(({ isUntouched }) => !isUntouched);
  const revisionOf = chapterRevisions(chapters, listed, instruction ?? "");
  return planned.map((revised) => {
    const before = present.get(revised);
    if (!before) return revisedBlock(undefined, revised);
    if (revised.isUntouched) return before.block;
    if (keptPlans.has(before.block)) {
      return { ...newChapterBlock(revised.title, revised.id), body: before.block.body };
    }
    const chapter = instruction === undefined ? revised : withOmittedPlan(revised, before, revisionOf(before));
    return revisedBlock(before.block, { ...chapter, id: revised.id });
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
    doneNotice: () =>
      notify.info(
        plan.finalRaw === plan.baselineRaw ? "AI 本次未做任何改动，大纲保持不变。" : doneNotice(planned, total),
      ),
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
