/**
 * Writes one chapter of the outline from beginning to end: what speaks against it, its beats, its request, the author's
 * decision, its place in the book, and the notes for later chapters. Takes no lock: the command that runs it holds it.
 */
import {
  askChapterIdConflict,
  type ChapterFile,
  nearestBefore,
  writtenChapterIndexes,
} from "../../src/platform/book/chapter-store.ts";
import type { Project } from "../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../src/platform/book/project-docs.ts";
import { saveGeneratedChapter } from "../../src/platform/book/save-chapter.ts";
import { notifyProjectChanged } from "../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { readStoredMap } from "../../src/platform/stored-collections.ts";
import type { BatchController } from "../ai/batch/batch-controller.ts";
import { refusesBatch } from "../ai/batch/batch-refusal.ts";
import {
  INSTRUCTION_MAX,
  normalizeInspiration,
  reportFailure,
  reportTruncated,
  requireRealOutline,
  requireSynopsis,
  withProject,
} from "../ai/command-kit.ts";
import { recordCanonInjection } from "../ai/context/injection-log.ts";
import type { AcceptedText, GenerationRequest } from "../ai/generation/generation-types.ts";
import { runGeneration } from "../ai/generation/run-generation.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import { BEATS_COST_NOTE, COST_NOTICE_KV_KEY, confirmFirstGenerationCost } from "../ai/usage/cost-notice.ts";
import { canonNameForms } from "../checks/names/known-names.ts";
import { checkChapterNameDrift } from "../checks/names/name-drift.ts";
import { loadMaterialTips } from "../craft/tips/material-tips.ts";
import { hasFandomArchive, parseFandomArchive } from "../project/bible/fandom-archive.ts";
import { pickInboxIdeas } from "../project/notes/inbox-file.ts";
import { confirmOutlineContract } from "../project/outline/contract-gate.ts";
import type { OutlineChapter } from "../project/outline/outline-model.ts";
import { splitChapterSummary } from "../project/outline/scene-beats.ts";
import { chaptersInStep } from "../project/restructure/follow-outline-text.ts";
import { withFirstIndent } from "../text/paragraph-indent.ts";
import { saveForModel } from "../text/unsaved-places.ts";
import { countWords, cutToLength } from "../text/word-count.ts";
import { ensureChapterBeats } from "./beats/chapter-beats.ts";
import { takeUpAgain } from "./broken-stream.ts";
import { findOwnFile } from "./chapter-reference.ts";
import {
  type ChapterRequest,
  chapterLengthControl,
  estimateChapterCost,
  prepareChapterRequest,
  warnOfContextBudget,
} from "./chapter-request.ts";
import { assembleChapterContext } from "./context/chapter-context.ts";
import { buildChapterAssembleInput } from "./context/context-input.ts";
import { recentChapterWindow } from "./context-limits.ts";
import { currentChapter } from "./current-chapter.ts";
import { confirmDegenerationGate, openForMending } from "./degeneration-gate.ts";
import { passesFirstChapterGate } from "./first-chapter-gate.ts";
import { createInlineOutputPipeline, type InlineOutputPipeline } from "./inline/inline-output.ts";
import { stateAtStart } from "./latest-state.ts";
import { forgetNotesDue, keepNotesDue, settleDueNotes } from "./ledger/due-notes.ts";
import { confirmChapterOverwrite, OVERWRITE_DECLINED } from "./overwrite-guard.ts";
import {
  type ChapterArgs,
  type ChapterMenu,
  chapterLabel,
  pickOutlineChapter,
  type UnsavedChapters,
} from "./pick-chapter.ts";
import { renderChapterRetryFeedback } from "./prompts/retry-feedback.ts";

/** Books whose author knows that their archive has no red lines. */
const FANDOM_REDLINE_HINT_KEY = "fandom.redlineHinted";
const CONDENSE_NOTE =
  "若正文超出字数红线，会自动再跑一轮整章精简（多一次请求，费用另计）；想先问再花可在设置把「交互超长处置」改回「询问」。";
const COST_DECLINED = "已取消本次生成，没有发出请求，也不产生费用。";

export interface GenerateChapterArgs extends ChapterArgs {
  inspiration?: string | undefined;
  /** The caller has offered the author's ideas already. */
  skipInboxPrompt?: true;
}

/** The number of the chapter that was saved; nothing when none was. */
export async function generateChapter(
  ctx: ProjectContext,
  batch: BatchController,
  args: GenerateChapterArgs = {},
  unsavedChapters: UnsavedChapters = () => [],
): Promise<number | undefined> {
  if (refusesBatch(ctx, () => batch.isRunning(), "单独生成本章")) return undefined;
  return withProject(ctx, async (project) => {
    if (!(await requireSynopsis(ctx, project, "生成本章正文")) || !(await requireRealOutline(ctx, project))) {
      return undefined;
    }
    const files = await chaptersInStep(ctx, project);
    if (!files) return undefined;
    const chosen = await pickOutlineChapter(ctx, project, args, (chapters) => writingMenu(files, chapters));
    if (!chosen) return undefined;
    const isNamed = args.chapterId || args.chapterIndex;
    const unsaved = isNamed ? undefined : unsavedFor(chosen, files, unsavedChapters(project));
    if (unsaved === undefined) return writeOutlineChapter(ctx, project, chosen, files, args);
    ctx.adapter.notify.warn(saveForModel(unsaved));
    return undefined;
  });
}

/** The chapter itself, or the one from whose end it goes on, when its latest text is in no file yet. */
function unsavedFor(
  { index }: OutlineChapter,
  files: readonly ChapterFile[],
  unsaved: readonly number[],
): number | undefined {
  const written = files.filter(({ content }) => content.trim() !== "").map((file) => file.index);
  const before = Math.max(...[...written, ...unsaved].filter((other) => other < index));
  return [index, before].find((wanted) => unsaved.includes(wanted));
}

/** What is missing comes first. */
function writingMenu(files: readonly ChapterFile[], chapters: readonly OutlineChapter[]): ChapterMenu {
  const ids = new Set(files.map(({ id }) => id).filter(Boolean));
  const indexes = new Set(files.map(({ index }) => index));
  const isWritten = ({ id, index }: OutlineChapter) => (id !== undefined && ids.has(id)) || indexes.has(index);
  const missing = chapters.filter((chapter) => !isWritten(chapter));
  return {
    title:
      missing.length > 0
        ? `选择要生成的章节（${missing.length} 章未写，已置顶）`
        : "选择要生成的章节（全部已有正文，选择将重新生成）",
    choices: [
      ...missing.map((chapter) => ({ chapter, label: `○ ${chapterLabel(chapter)}` })),
      ...chapters.filter(isWritten).map((chapter) => ({
        chapter,
        label: `✓ 第${chapter.index}章 ${chapter.title}（已有正文，选择将重新生成）`,
      })),
    ],
  };
}

async function writeOutlineChapter(
  ctx: ProjectContext,
  project: Project,
  chosen: OutlineChapter,
  files: readonly ChapterFile[],
  args: GenerateChapterArgs,
): Promise<number | undefined> {
  const { notify, interaction } = ctx.adapter;
  await hintMissingFandomRedline(ctx, project);
  const existing = await findOwnFile(project, chosen, { fresh: true, listed: files });
  const baseline = existing?.content ?? "";
  const inspiration =
    normalizeInspiration(args.inspiration) ??
    (args.skipInboxPrompt ? undefined : normalizeInspiration(await pickInboxIdeas(ctx, project)));

  await settleDueNotes(ctx, project, chosen);
  const target = { targetIndex: chosen.index, targetWritten: existing !== undefined };
  if (!(await passesFirstChapterGate(ctx, project, target))) return undefined;

  const settings = getSettings(ctx);
  const withText = files.filter(({ content }) => content.trim() !== "");
  const recent = nearestBefore(withText, chosen.index, recentChapterWindow(settings));
  const previousText = recent[0]?.text ?? "";
  const condenseNote = settings.interactiveOverLength === "autoCondense" ? CONDENSE_NOTE : "";
  const plan = await settlePlan(ctx, project, chosen, { recent, inspiration, condenseNote });
  if (!plan) return undefined;

  const { chapter, beatsInline } = plan;
  const { index, title } = chapter;
  const writtenChapters = await writtenChapterIndexes(project);
  const pipeline = createInlineOutputPipeline(ctx, project, chapter, {
    beatsInline,
    ledgerInline: settings.ledgerInline,
    canonInline: settings.canonInlinePatch,
    writtenChapters,
    recentText: previousText,
    state: await stateAtStart(project, chapter),
  });
  const persona = collectPersonaDocs(project);
  const label = `第${index}章 ${title}`;
  const prepared = await prepareChapterRequest(ctx, project, chapter, recent, {
    label,
    inspiration,
    pipeline,
    overrides: { persona, writtenChapters },
    materialTips: await loadMaterialTips(ctx, project),
  });
  warnOfContextBudget(ctx, prepared);
  if (!(await confirmFirstGenerationCost(ctx, prepared.cost, label, condenseNote))) {
    notify.info(COST_DECLINED);
    return undefined;
  }
  prepared.trace();

  const names = canonNameForms(project);
  const saved: SavedChapter = {};
  const request: GenerationRequest = {
    ...prepared.request,
    baseline,
    merge: (_baseline, text) => withFirstIndent(text),
    pendingSlot: `chapter-${index}`,
    costNote: prepared.costNote,
    ...(names.length > 0 && { risk: { names } }),
    retryTemperatureStep: 0.1,
    buildRetryPrompt: askForDirection(ctx, index, prepared, settings.retryFeedbackSlim),
    ...chapterLengthControl(ctx, chapter, prepared, persona),
    save: async (accepted) => {
      prepared.finish("accepted", accepted.usage);
      return putIntoPlace(ctx, project, { chapter, baseline, beatsInline, pipeline }, accepted, saved);
    },
  };
  const result = await runGeneration(ctx, request);
  const accepted = result.ok
    ? result
    : await takeUpAgain(ctx, project, { chapter, baseline, prepared, request }, result);
  if (!accepted || !saved.chapter) return undefined;

  const { chapter: written } = saved;
  const text = accepted.merged;
  void recordCanonInjection(project.fs, project.root, written, prepared.context.canonInjection);
  await checkChapterNameDrift(ctx, project, written, text);
  const isBooked = await interaction.withProgress({ title: `正在给第${written.index}章记账…` }, () =>
    pipeline.commitLedger(written, text),
  );
  await pipeline.commitCanonPatch(written);
  if (isBooked) await forgetNotesDue(project, written);
  notifyProjectChanged();
  notify.info(`第${written.index}章已生成（${countWords(text)} 字）。`);
  reportTruncated(ctx, accepted);
  return written.index;
}

/** The chapter with its beats, unless they come with the prose. Nothing when the author or the outline is against it. */
async function settlePlan(
  ctx: ProjectContext,
  project: Project,
  chosen: OutlineChapter,
  {
    recent,
    inspiration,
    condenseNote,
  }: { recent: { index: number; text: string }[]; inspiration: string | undefined; condenseNote: string },
): Promise<{ chapter: OutlineChapter; beatsInline: boolean } | undefined> {
  const { notify, kv } = ctx.adapter;
  const settings = getSettings(ctx);
  const lacksBeats = settings.beatsRollingGenerate && splitChapterSummary(chosen.summary).beats.length === 0;
  const beatsInline = lacksBeats && settings.beatsInline;
  if (lacksBeats && !beatsInline && !kv.get(COST_NOTICE_KV_KEY)) {
    // The beats cost something, too: the author hears of it before they are asked for.
    const input = await buildChapterAssembleInput(ctx, project, settings, chosen, recent, { inspiration });
    const { system, user } = assembleChapterContext(input);
    const notes = [BEATS_COST_NOTE, condenseNote].filter(Boolean).join("\n");
    const estimate = estimateChapterCost(settings, system, user);
    if (!(await confirmFirstGenerationCost(ctx, estimate, `第${chosen.index}章 ${chosen.title}`, notes))) {
      notify.info(COST_DECLINED);
      return undefined;
    }
  }

  const beats = beatsInline
    ? { chapter: chosen, status: undefined }
    : await ensureChapterBeats(ctx, project, chosen, { mode: "interactive", previousText: recent[0]?.text ?? "" });
  if (beats.status === "cancelled") {
    reportFailure(ctx, { reason: "cancelled" });
    return undefined;
  }
  // Writing the beats may have given the chapter its id, and the author may have moved it while he looked at them.
  const now = currentChapter(project, beats.chapter);
  if (!now) {
    notify.warn("找不到该章节（可能已被删除或合并），请刷新工作台后重试。");
    return undefined;
  }
  const chapter = { ...now, summary: beats.chapter.summary };
  const expectBeats = settings.beatsRollingGenerate && !beatsInline;
  return (await confirmOutlineContract(ctx, project, chapter, settings, { expectBeats }))
    ? { chapter, beatsInline }
    : undefined;
}

/** The chapter as the outline had it when its text was saved. */
interface SavedChapter {
  chapter?: OutlineChapter;
}

interface WrittenFrom {
  chapter: OutlineChapter;
  /** The chapter's text when the model began. */
  baseline: string;
  beatsInline: boolean;
  pipeline: InlineOutputPipeline;
}

/** From the author's yes to the chapter's file. False when something spoke against it after all. */
async function putIntoPlace(
  ctx: ProjectContext,
  project: Project,
  { chapter, baseline, beatsInline, pipeline }: WrittenFrom,
  { merged }: AcceptedText,
  saved: SavedChapter,
): Promise<boolean> {
  const { notify } = ctx.adapter;
  if (beatsInline && !(await pipeline.commitBeats(chapter, "interactive"))) {
    notify.warn(`第${chapter.index}章未随正文输出有效节拍，本章按无节拍写作（重新生成本章会重试节拍）。`);
  }
  const now = currentChapter(project, chapter);
  if (!now) {
    notify.warn(`「${chapter.title}」已经不在大纲里，本次没有写入。生成稿仍保留在存档中，下次打开项目可取回或删除。`);
    return false;
  }
  const { id, index, title } = now;
  if (!(await confirmChapterOverwrite(ctx, project, now, baseline))) {
    notify.info(OVERWRITE_DECLINED);
    return false;
  }
  if (!(await confirmDegenerationGate(ctx, index, merged))) {
    const draft = { id: id ?? "", index, current: merged, baseline };
    const otherwise = "已按退化检查暂停写入。本次生成稿仍在存档中，可先改掉硬伤再重生成或从存档取回。";
    return openForMending(ctx, draft, otherwise);
  }
  await keepNotesDue(project, now, baseline, pipeline.receivedNotes());
  await saveGeneratedChapter(project, index, title, merged, {
    ...(id && { id }),
    onIdConflict: (conflict) => askChapterIdConflict(ctx, conflict),
  });
  saved.chapter = now;
  return true;
}

/** Asks the author, before each further version, what was wrong with the last. Every opinion counts from then on. */
function askForDirection(
  ctx: ProjectContext,
  index: number,
  { request }: ChapterRequest,
  retryFeedbackSlim: boolean,
): GenerationRequest["buildRetryPrompt"] {
  const opinions: string[] = [];
  return async ({ attempt, lastText }) => {
    const answer = await ctx.adapter.interaction.input(
      `第${index}章重写方向（留空则直接换一版）`,
      "",
      "例如：开头太温提前冲突 / 对话太多加动作戏",
    );
    if (answer === undefined) return "cancelled";
    const opinion = cutToLength(answer.trim(), INSTRUCTION_MAX);
    if (!opinion) return undefined;
    opinions.push(opinion);
    const slim = retryFeedbackSlim && attempt >= 2;
    const feedback = renderChapterRetryFeedback({ opinions, lastDraft: lastText, slim });
    return { system: request.system, user: `${request.user}\n\n${feedback}` };
  };
}

/** Once for each book of fan fiction whose archive says nothing of what must never be contradicted. */
async function hintMissingFandomRedline(ctx: ProjectContext, project: Project): Promise<void> {
  const { kv, notify } = ctx.adapter;
  const { fandom, root } = project;
  if (!hasFandomArchive(fandom) || parseFandomArchive(fandom).redline.trim()) return;
  const hinted = readStoredMap(kv, FANDOM_REDLINE_HINT_KEY);
  if (hinted.has(root)) return;
  await kv.set(FANDOM_REDLINE_HINT_KEY, Object.fromEntries(hinted.set(root, true)));
  notify.info(
    "原作档案还没有「原作红线」小节——重新生成一次原作档案即可补齐；红线会在写正文时贴底注入，专治原作人物 OOC。",
  );
}
