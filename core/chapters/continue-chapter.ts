/**
 * Writes on from the end of a chapter that is there, part after part while the model is cut off, and saves the whole once
 * the author has had enough. Takes no lock: the command that runs it holds it.
 */
import { writePendingArchive } from "../../src/platform/book/ai-output-files.ts";
import {
  askChapterIdConflict,
  type ChapterFile,
  findChapter,
  previousChapterTexts,
} from "../../src/platform/book/chapter-store.ts";
import type { Project } from "../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../src/platform/book/project-docs.ts";
import { saveChapter } from "../../src/platform/book/save-chapter.ts";
import { notifyProjectChanged } from "../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { reportFailure, withProject } from "../ai/command-kit.ts";
import { recordCanonInjection } from "../ai/context/injection-log.ts";
import { saveAcceptedText } from "../ai/generation/accepted-text.ts";
import { askToContinue } from "../ai/generation/ask-to-continue.ts";
import { buildContinuationRequest, joinContinuation } from "../ai/generation/continuation.ts";
import type { AcceptedText, GenerationRequest } from "../ai/generation/generation-types.ts";
import { runGeneration } from "../ai/generation/run-generation.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import { confirmFirstGenerationCost } from "../ai/usage/cost-notice.ts";
import { canonNameForms } from "../checks/names/known-names.ts";
import { checkChapterNameDrift } from "../checks/names/name-drift.ts";
import { cutOffEnding } from "../checks/prose/degeneration.ts";
import { loadMaterialTips } from "../craft/tips/material-tips.ts";
import type { OutlineChapter } from "../project/outline/outline-model.ts";
import { followOutlineText } from "../project/restructure/follow-outline-text.ts";
import { withFirstIndent, withLayoutOf } from "../text/paragraph-indent.ts";
import { withoutRepeatedStart } from "../text/repeated-start.ts";
import { tailByTokens } from "../text/token-budget.ts";
import { trimEndOf } from "../text/trim-end.ts";
import { takeUpAgain } from "./broken-stream.ts";
import { findOutlineChapter, findOwnFile, sanitizeChapterRef } from "./chapter-reference.ts";
import { chapterLengthControl, prepareChapterRequest, warnOfContextBudget } from "./chapter-request.ts";
import { CONTINUATION_TAIL_TOKENS, recentChapterWindow } from "./context-limits.ts";
import { currentChapter } from "./current-chapter.ts";
import { confirmDegenerationGate, openForMending } from "./degeneration-gate.ts";
import { runChapterLedger } from "./ledger/chapter-ledger.ts";
import { forgetNotesDue, keepNotesDue, settleDueNotes } from "./ledger/due-notes.ts";
import { confirmChapterOverwrite } from "./overwrite-guard.ts";
import type { ChapterArgs } from "./pick-chapter.ts";

export async function continueChapter(ctx: ProjectContext, { chapterId, chapterIndex }: ChapterArgs): Promise<void> {
  await withProject(ctx, async (project) => {
    if (!(await followOutlineText(ctx, project))) return;
    const { id, index } = sanitizeChapterRef(chapterId, chapterIndex) ?? {};
    // A text is written: where there is an id, the number must not lead to another chapter.
    const planned = findOutlineChapter(project, id ? { id } : { index });
    const options = { fresh: true };
    const file = await (planned
      ? findOwnFile(project, planned, options)
      : findChapter(project, { index: id ? undefined : index }, options));
    if (file) await continueFile(ctx, project, file, planned);
    else ctx.adapter.notify.warn("请指定要续写的章节（chapterId 或 chapterIndex）。");
  });
}

async function continueFile(
  ctx: ProjectContext,
  project: Project,
  file: ChapterFile,
  planned: OutlineChapter | undefined,
): Promise<void> {
  const { notify, interaction } = ctx.adapter;
  const { title, content: existing } = file;
  const settings = getSettings(ctx);
  const chapter: OutlineChapter = planned ?? { index: file.index, title, summary: "", ...(file.id && { id: file.id }) };
  const { index } = chapter;
  await settleDueNotes(ctx, project, chapter);
  const recent = await previousChapterTexts(project, index, recentChapterWindow(settings));
  const isBegun = existing.trim() !== "";
  const persona = collectPersonaDocs(project);
  const label = `续写 ${title}`;
  const prepared = await prepareChapterRequest(ctx, project, chapter, recent, {
    label,
    mode: "continue",
    overrides: { persona },
    // Where there is nothing yet, the chapter before is what is continued.
    previousTail: isBegun ? undefined : "",
    continuationTail: tailByTokens(isBegun ? existing : (recent[0]?.text ?? ""), CONTINUATION_TAIL_TOKENS),
    materialTips: await loadMaterialTips(ctx, project),
  });
  warnOfContextBudget(ctx, prepared);
  if (!(await confirmFirstGenerationCost(ctx, prepared.cost, label))) {
    notify.info("已取消本次续写，没有发出请求，也不产生费用。");
    return;
  }
  prepared.trace();

  const names = canonNameForms(project);
  let saved: { chapter: OutlineChapter; text: string } | undefined;
  let passes = 0;
  const putIntoPlace = async (written: string): Promise<boolean> => {
    const now = planned ? currentChapter(project, planned) : chapter;
    if (!now) {
      notify.warn(`「${title}」已经不在大纲里，本次没有写入。已确认的续写稿仍保留在存档中，下次打开项目可取回或删除。`);
      return false;
    }
    if (!(await confirmChapterOverwrite(ctx, project, { id: file.id, index: now.index }, existing))) {
      notify.info("已放弃写入，你的改动保持不变；已确认的续写稿仍保留在存档中，下次打开项目可取回或删除。");
      return false;
    }
    if (!(await confirmDegenerationGate(ctx, now.index, written))) {
      const draft = { id: now.id ?? "", index: now.index, current: written, baseline: existing };
      const otherwise = "已按退化检查暂停写入。已确认的续写稿仍在存档中，可先改掉硬伤再写入。";
      return openForMending(ctx, draft, otherwise);
    }
    await keepNotesDue(project, now, existing);
    await saveChapter(project, now, written, {
      ...(planned?.id && { id: planned.id }),
      onIdConflict: (conflict) => askChapterIdConflict(ctx, conflict),
      reason: "ai",
      countAs: "ai",
    });
    saved = { chapter: now, text: written };
    return true;
  };
  const request: GenerationRequest = {
    ...prepared.request,
    baseline: existing,
    merge: joinBehind,
    mergePart: (textSoFar, part) => joinPart(existing, textSoFar, part),
    pendingSlot: `continue-${index}`,
    costNote: prepared.costNote,
    ...(names.length > 0 && { risk: { names } }),
    ...chapterLengthControl(ctx, chapter, prepared, persona),
    // A reply that only says the end again leaves nothing to compare, and nothing to take notes of.
    setAside: async ({ merged }) => {
      if (merged !== existing) return false;
      notify.info("这次续写没有写出新的内容，本章保持不变。");
      return true;
    },
    save: async (accepted) => {
      prepared.finish("accepted", accepted.usage);
      passes += 1;
      const { text, rounds } = await writeOn(ctx, request, accepted);
      passes += rounds;
      // Who asked for the first part doesn't know of the others: a device that refuses the whole must not cost these.
      await writePendingArchive(ctx, label, text);
      return saveAcceptedText(ctx, label, text, () => putIntoPlace(`${text.trimEnd()}\n`));
    },
  };
  const result = await runGeneration(ctx, request);
  if (!result.ok && result.isSetAside) prepared.finish("rejected", result.usage);
  else if (!result.ok) {
    const beforeRecovery = () => {
      passes = 1;
    };
    await takeUpAgain(ctx, project, { chapter, baseline: existing, prepared, request, beforeRecovery }, result);
  }
  if (!saved) return;

  const { chapter: written, text } = saved;
  void recordCanonInjection(project.fs, project.root, written, prepared.context.canonInjection);
  await checkChapterNameDrift(ctx, project, written, text);
  notify.info(`已续写 ${passes} 轮，共新增 ${text.length - existing.length} 字。`);
  const isBooked = await interaction.withProgress({ title: `正在给第${written.index}章记账…` }, () =>
    runChapterLedger(ctx, project, written, text),
  );
  if (isBooked) await forgetNotesDue(project, written);
  notifyProjectChanged();
}

const BLANK_LINE_RE = /\n\r?\n/;

/**
 * Without a line break at its end: a part that was cut off may go on in the middle of a sentence. Where blank lines part
 * the paragraphs, one stands here, too, or the new text would run on in the last paragraph.
 */
function joinBehind(text: string, written: string): string {
  // An indent that he has begun would stay as a line of blanks.
  const trimmed = trimEndOf(text, " \t　");
  const existing = trimmed === "" || trimmed.endsWith("\n") ? trimmed : text;
  const rest = withoutRepeatedStart(existing, written);
  if (!rest.trim()) return text;
  if (goesOnWithin(existing, rest, rest !== written)) {
    return existing.trimEnd() + withLayoutOf(existing, rest).trimStart();
  }
  const next = withLayoutOf(existing, withFirstIndent(rest.replace(/^\s*\n/, "")));
  if (existing === "") return next;
  if (!existing.endsWith("\n")) return `${existing}\n\n${next}`;
  const isSpaced = BLANK_LINE_RE.test(existing) || BLANK_LINE_RE.test(next);
  return isSpaced && !/\n\r?\n$/.test(existing) ? `${existing}\n${next}` : existing + next;
}

/** A last line without any marks is a verse, a heading, or stands between two scenes, unless the model goes on with it. */
function goesOnWithin(existing: string, next: string, wasBegunAgain: boolean): boolean {
  const cutOff = cutOffEnding(existing);
  if (cutOff?.end !== existing.trimEnd().length) return false;
  const isTakenUp = /^[，、。；！？]/.test(next) || (wasBegunAgain && !/^\s/.test(next));
  return isTakenUp || /[，、；。！？!?…“「]/.test(existing.slice(cutOff.start, cutOff.end));
}

/** A later part is set as the first one is. Where it goes on within a paragraph, that has its indent. */
function joinPart(existing: string, textSoFar: string, part: string): string {
  const next = withLayoutOf(existing, part);
  const beginsParagraph = textSoFar.endsWith("\n") || part.startsWith("\n");
  return joinContinuation(textSoFar, beginsParagraph ? next : next.trimStart());
}

/** Part after part while the text is cut off and the author wants more. What he has accepted stays when one fails. */
async function writeOn(
  ctx: ProjectContext,
  request: GenerationRequest,
  accepted: AcceptedText,
): Promise<{ text: string; rounds: number }> {
  let { merged: text, truncated } = accepted;
  let rounds = 0;
  while (truncated && (await askToContinue(ctx, request.label))) {
    const next = await runGeneration(ctx, {
      ...buildContinuationRequest(request, text),
      // The copy of the text before holds this part from now on.
      save: async ({ merged }) => {
        await writePendingArchive(ctx, request.label, merged);
        return true;
      },
    });
    if (!next.ok) {
      reportFailure(ctx, next);
      break;
    }
    ({ merged: text, truncated } = next);
    rounds += 1;
  }
  return { text, rounds };
}
