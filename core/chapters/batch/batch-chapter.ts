/**
 * One chapter of a batch, from its beats to its place in the book. Mostly nobody looks on: what is wrong with a chapter
 * goes into the lists that the author reads afterwards, and whatever was paid for is in a file when this ends.
 */
import type { Project } from "../../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../../src/platform/book/project-docs.ts";
import { saveGeneratedChapter } from "../../../src/platform/book/save-chapter.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { suggestCanonTriggerIfCrowded, warnIfContextOverBudget } from "../../ai/context/budget-warnings.ts";
import { recordCanonInjection } from "../../ai/context/injection-log.ts";
import type { GenerationRequest } from "../../ai/generation/generation-types.ts";
import { condense } from "../../ai/generation/length-control.ts";
import { runGeneration, runGenerationAuto } from "../../ai/generation/run-generation.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { wordCountStatus } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { type ChapterNameDrift, checkChapterNameDrift } from "../../checks/names/name-drift.ts";
import { autoFixChapterLint } from "../../checks/prose/chapter-auto-fix.ts";
import { lintOptionsFromConfig } from "../../checks/prose/lint-options.ts";
import { maybeCheckOutlineDrift } from "../../checks/reports/drift-check.ts";
import type { ExtraTips } from "../../craft/tips/tip-injection.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { failureClause } from "../../text/failure-text.ts";
import { withFirstIndent } from "../../text/paragraph-indent.ts";
import { countWords, truncateWithEllipsis } from "../../text/word-count.ts";
import { ensureChapterBeats } from "../beats/chapter-beats.ts";
import { keepPartialText } from "../broken-stream.ts";
import { findOwnFile } from "../chapter-reference.ts";
import {
  type ChapterRequest,
  chapterLengthControl,
  describeGenerationFailure,
  prepareChapterRequest,
} from "../chapter-request.ts";
import type { ChapterContextInput } from "../context/chapter-context.ts";
import type { ContextOverrides } from "../context/context-input.ts";
import { currentChapter } from "../current-chapter.ts";
import { blockingDegeneration, refusalIn } from "../degeneration-gate.ts";
import { createInlineOutputPipeline } from "../inline/inline-output.ts";
import { stateAtStart } from "../latest-state.ts";
import { forgetNotesDue, keepNotesDue, type ReceivedNotes, settleDueNotes } from "../ledger/due-notes.ts";
import { confirmChapterOverwrite, OVERWRITE_DECLINED } from "../overwrite-guard.ts";
import type { BatchFindings } from "./batch-report.ts";

/** What one run of a batch holds for all its chapters. */
export interface BatchWork {
  ctx: ProjectContext;
  project: Project;
  /** Without a comparison for each chapter. */
  autoAccept: boolean;
  signal: AbortSignal;
  /** Read once: they don't change while it runs. */
  once: Pick<ContextOverrides, "cliches" | "tokenCalibration"> & { materialTips: ExtraTips; names: string[] };
  findings: BatchFindings;
  nameDrifts: ChapterNameDrift[];
  /** What the author was told about the context budget: once is enough. */
  told: { overBudget: boolean; crowded: boolean };
}

const REFUSAL_CHARS = 60;

interface BookSoFar {
  /** What the chapter's file holds: nothing but blanks. */
  baseline: string;
  written: ReadonlySet<number>;
  recent: ChapterContextInput["recentChapters"];
}

/** The chapter at which a run broke off, with its beats: the next run begins there, and they are paid for. */
const brokenOffAt = new WeakMap<Project, OutlineChapter>();

function withPaidBeats(project: Project, planned: OutlineChapter): OutlineChapter {
  const { id, index, summary = "" } = brokenOffAt.get(project) ?? {};
  brokenOffAt.delete(project);
  const isSame = id === planned.id && index === planned.index && summary.startsWith(planned.summary.trim());
  return isSame ? { ...planned, summary } : planned;
}

/** False when the run was cancelled; fails when it has to stop. */
export async function writeBatchChapter(
  work: BatchWork,
  outlined: OutlineChapter,
  { baseline, written, recent }: BookSoFar,
): Promise<boolean> {
  const { ctx, project, autoAccept, signal, once, findings } = work;
  const { notify } = ctx.adapter;
  const settings = getSettings(ctx);
  const planned = withPaidBeats(project, outlined);
  const { index, title } = planned;
  const previousText = recent[0]?.text ?? "";
  await settleDueNotes(ctx, project, planned);
  const lacksBeats = splitChapterSummary(planned.summary).beats.length === 0;
  const beatsInline = settings.beatsRollingGenerate && settings.beatsInline && lacksBeats;
  const beats = beatsInline
    ? { status: "exists", chapter: planned }
    : await ensureChapterBeats(ctx, project, planned, { mode: "batch", previousText, signal });
  if (signal.aborted) return false;
  /** Told once the chapter is saved: after a failure a later run writes it anew. */
  const found = new Set<keyof BatchFindings>();
  if (beats.status === "degraded") found.add("beatsDegraded");
  let { chapter } = beats;

  const pipeline = createInlineOutputPipeline(ctx, project, chapter, {
    beatsInline,
    ledgerInline: settings.ledgerInline,
    canonInline: settings.canonInlinePatch,
    writtenChapters: written,
    recentText: previousText,
    state: await stateAtStart(project, chapter),
  });
  const persona = collectPersonaDocs(project);
  const { materialTips, names, ...overrides } = once;
  const label = `第${index}章 ${title}`;
  const prepared = await prepareChapterRequest(ctx, project, chapter, recent, {
    label,
    pipeline,
    materialTips,
    overrides: { ...overrides, persona, writtenChapters: written },
  });
  warnOnce(work, prepared);
  prepared.trace();

  const finish = async (reply: string) =>
    withFirstIndent(await finishText(work, chapter, prepared, persona, reply, found));
  const slot = `chapter-${index}`;
  let text: string | undefined;
  let failure: unknown;
  const request: GenerationRequest = {
    ...prepared.request,
    baseline: "",
    merge: (_baseline, reply) => reply,
    pendingSlot: slot,
    ...(names.length > 0 && { risk: { names } }),
    ...(!autoAccept && { finishText: finish }),
    save: async ({ merged, usage }) => {
      const refusal = autoAccept ? refusalIn(merged) : undefined;
      if (refusal !== undefined) {
        const reason = `模型拒绝了这次请求：「${truncateWithEllipsis(refusal, REFUSAL_CHARS)}」`;
        prepared.finish("failed", usage, reason);
        brokenOffAt.set(project, beats.chapter);
        failure = new Error(`第${index}章生成失败：${reason}`);
        return true;
      }
      prepared.finish("accepted", usage);
      if (beatsInline && !(await pipeline.commitBeats(chapter, "batch"))) found.add("beatsDegraded");
      const finished = autoAccept ? await finish(merged) : merged;
      try {
        // The author may have moved it, and without an id its number would lead to whatever stands there now.
        const now = currentChapter(project, chapter);
        if (!now) throw new Error("大纲里找不到这一章了");
        chapter = { ...now, summary: chapter.summary };
        const outcome = await saveBatchChapter(work, chapter, baseline, finished, pipeline.receivedNotes());
        if (outcome === "saved") text = finished;
        return outcome !== "declined";
      } catch (error) {
        failure = error;
        const path = await keepPartialText(ctx, project, index, finished, []);
        notify.warn(`第${index}章落盘失败（${failureClause(error)}），已生成内容存档到 ${path}。`);
        return true;
      }
    },
  };
  const result = await (autoAccept ? runGenerationAuto : runGeneration)(ctx, request, signal);
  if (failure !== undefined) throw failure;
  if (!result.ok) {
    prepared.finish(result.reason, result.usage, describeGenerationFailure(result));
    if (result.reason !== "rejected") brokenOffAt.set(project, beats.chapter);
    // A version that he has compared and turned down comes without an error: nobody needs it in a file.
    if (result.error && result.text) {
      const path = await keepPartialText(ctx, project, index, result.text, [slot]);
      notify.warn(`第${index}章生成中断，已生成的 ${result.text.length} 字已存档到 ${path}。`);
    }
    if (result.reason === "cancelled" || signal.aborted) return false;
    if (result.reason === "rejected") throw new Error(`第${index}章被你拒绝。`);
    const reason = result.error ? formatLlmError(result.error) : "未知错误";
    throw new Error(`第${index}章生成失败：${reason}`);
  }
  if (text === undefined) return true;

  if (result.truncated) found.add("truncated");
  if (result.truncated && result.autoContinueExhausted) found.add("truncatedExhausted");
  for (const list of found) findings[list].push(chapter.index);
  void recordCanonInjection(project.fs, project.root, chapter, prepared.context.canonInjection);
  const isBooked = await pipeline.commitLedger(chapter, text);
  await pipeline.commitCanonPatch(chapter);
  if (isBooked) await forgetNotesDue(project, chapter);
  await maybeCheckOutlineDrift(ctx, project, chapter.index);
  const drift = await checkChapterNameDrift(ctx, project, chapter, text, { warn: false, canonical: names });
  if (drift) work.nameDrifts.push(drift);
  return true;
}

function warnOnce({ ctx, told }: BatchWork, { context, extraTokens }: ChapterRequest): void {
  if (told.overBudget) return;
  told.overBudget = warnIfContextOverBudget(ctx, context, extraTokens);
  if (told.overBudget || told.crowded) return;
  told.crowded = true;
  suggestCanonTriggerIfCrowded(ctx, context, extraTokens);
}

/** Mends slips and brings the chapter into its word band, as far as the author has that done for him. */
async function finishText(
  { ctx, signal }: BatchWork,
  chapter: OutlineChapter,
  prepared: ChapterRequest,
  persona: PersonaDocs,
  reply: string,
  found: Set<keyof BatchFindings>,
): Promise<string> {
  const settings = getSettings(ctx);
  // An earlier version, which the author turned down, may have had other faults.
  for (const list of ["lintAutoFixed", "underLength", "condensed", "overLength"] as const) found.delete(list);
  let text = reply;
  if (settings.batchLintAutoFix) {
    const lintOptions = lintOptionsFromConfig(ctx);
    // For one paragraph the story bible goes along as it did for the chapter, not whole.
    const { charactersText: characters, worldText: world, fandomText: fandom } = prepared.context.injected;
    const shown = { ...persona, characters, world, fandom };
    const repaired = await autoFixChapterLint(ctx, { chapter, text, lintOptions, persona: shown, signal });
    text = repaired.text;
    if (repaired.notes.length > 0) found.add("lintAutoFixed");
  }
  const { lengthControl } = chapterLengthControl(ctx, chapter, prepared, persona);
  if (!lengthControl) return text;
  const status = wordCountStatus(countWords(text), lengthControl.targetWords, lengthControl.tolerancePercent);
  if (status === "short") found.add("underLength");
  if (status !== "over") return text;
  if (settings.batchOverLength === "autoCondense") {
    const condensed = await condense(ctx, lengthControl, text, signal, false);
    if (condensed.kind === "fits") {
      found.add("condensed");
      return condensed.text;
    }
  }
  found.add("overLength");
  return text;
}

/** "kept" when the author gave the chapter a text of his own meanwhile, which stays. */
async function saveBatchChapter(
  work: BatchWork,
  chapter: OutlineChapter,
  baseline: string,
  text: string,
  notes: ReceivedNotes,
): Promise<"saved" | "kept" | "declined"> {
  const { ctx, project, findings } = work;
  const { notify } = ctx.adapter;
  const { id, index, title } = chapter;
  if (!work.autoAccept) {
    if (!(await confirmChapterOverwrite(ctx, project, chapter, baseline))) {
      notify.info(OVERWRITE_DECLINED);
      return "declined";
    }
  } else if ((await findOwnFile(project, chapter, { fresh: true }))?.content.trim()) {
    const path = await keepPartialText(ctx, project, index, text, []);
    notify.warn(`第${index}章在生成期间有了正文，你写的保持不变；生成稿已存档到 ${path}。`);
    return "kept";
  }
  await keepNotesDue(project, chapter, baseline, notes);
  await saveGeneratedChapter(project, index, title, text, {
    ...(id && { id }),
    onIdConflict: async () => {
      findings.idConflicts.push(index);
      return "trash";
    },
  });
  const blocking = blockingDegeneration(index, text, project.meta.ignoredIssues).length;
  if (blocking > 0) notify.warn(`第${index}章命中 ${blocking} 处退化硬伤（已照常落盘，可在检查中心定位）。`);
  return "saved";
}
