/** Changes to a document of the book that a model proposes: shown as a diff, checked, and only then written. */
import { dropPendingArchive, handOnPendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { DiffChoice } from "../../../src/platform/interaction.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { DocKind } from "../../../src/platform/project-layout.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { askWhetherToKeep, type Keeps, keepAll, questionOnEntries } from "../../project/canon/rest-question.ts";
import { writeLedgerSnapshot } from "../../project/ledgers/ledger-tracking-file.ts";
import { stripCodeFence } from "../../text/code-fence.ts";
import { normalizeNewlines } from "../../text/lines.ts";
import { bringsNoChange } from "../../text/reply-frame.ts";
import { getSettings } from "../settings/settings-model.ts";
import { rejectToRawFile, reportFailure, reportNothingToChange, reportTruncated } from "../task-reports.ts";
import { keepPaidText } from "./accepted-text.ts";
import type { AcceptedText } from "./generation-types.ts";
import { runGeneration } from "./run-generation.ts";

/** Output cap of whatever generates a whole ledger. */
export const CANON_MAX_TOKENS = 16_384;

/** Keeps a reply that is no such document out of the book. */
export interface DocumentGate {
  /** Problems, the worst first. A reply that is still cut off may have lost what the document held before. */
  validate(text: string, reply: { before: string; truncated: boolean }): string[];
  isEmpty(text: string): boolean;
  emptyReason: string;
  /** Tells the author about the problem and where the reply went. */
  message(problem: string, path: string): string;
  /** Keeps the reply as the model wrote it, not the document made from it. */
  rawOriginal?: boolean;
}

export interface ExtractionFlowOptions {
  kind: DocKind;
  label: string;
  /** The document's text now. */
  current: string;
  buildPrompt(): Prompt;
  /**
   * Makes the document from the generated text, which no longer stands in a code fence. What is only a part of it goes
   * into the document as it is now: the author may have saved it since the request. `keeps` tells what he wants to become of
   * what the text leaves out.
   */
  normalize?: (text: string, now: string, keeps?: Keeps<string[]>) => string;
  maxTokens?: number;
  /** Asked before anything is sent. */
  confirmOverwrite?: string;
  gate?: DocumentGate;
  /** The request shows the model what the document holds: it may well answer that there is nothing to change. */
  mayBeUpToDate?: true;
  /** Prefix of the file that keeps a refused reply. */
  rawName: string;
  successMessage: string;
}

/** True when the document is up to date; in every other case the author has been told why not. */
export async function runExtractionFlow(
  ctx: ProjectContext,
  project: Project,
  options: ExtractionFlowOptions,
): Promise<boolean> {
  const { kind, label, current, normalize = (text: string) => text, gate, rawName } = options;
  const { interaction, notify } = ctx.adapter;
  if (options.confirmOverwrite) {
    const choices = ["继续覆盖", "取消"] as const;
    const answer = await interaction.confirm(options.confirmOverwrite, choices, { level: "warn", modal: true });
    if (answer !== "继续覆盖") return false;
  }
  const problemIn = (truncated: boolean) => gate && problemWith(gate, truncated);
  const refuse = (problem: string, { merged, text }: AcceptedText) =>
    rejectToRawFile(
      ctx,
      project,
      rawName,
      gate?.rawOriginal ? text : merged,
      (path) => gate?.message(problem, path) ?? path,
    );
  /** By the text: whether the entries stay that it leaves out. */
  const answers = new Map<string, Keeps<string[]>>();
  const make = (text: string, now: string, keeps = answers.get(text) ?? keepAll) =>
    normalize(stripCodeFence(text), now, keeps);
  let isRefused = false;
  /** The last reply found nothing to change. */
  let isUpToDate = false;
  const result = await runGeneration(ctx, {
    ...options.buildPrompt(),
    label,
    temperature: getSettings(ctx).temperaturePlanning,
    tier: "planning",
    baseline: current,
    merge: (before, text) => make(text, before),
    finishText: async (text, truncated) => {
      const isSound = problemIn(truncated)?.(make(text, current), current) === undefined;
      const ask = () => askWhetherToKeep<string[]>(ctx, (keeps) => make(text, current, keeps), questionOnEntries);
      answers.set(text, (isSound ? await ask() : undefined) ?? keepAll);
      return text;
    },
    maxTokens: options.maxTokens,
    // Compared, such a reply would strike out all that the document holds.
    setAside: async (written) => {
      isUpToDate = options.mayBeUpToDate === true && !gate?.isEmpty(current) && bringsNoChange(written.text);
      if (isUpToDate) {
        reportNothingToChange(ctx, label);
        return true;
      }
      const problem = problemIn(written.truncated)?.(written.merged, current);
      if (problem === undefined) return false;
      await refuse(problem, written);
      return true;
    },
    save: async (written) => {
      const { text, truncated } = written;
      const review = {
        kind,
        label,
        original: current,
        isSeen: true,
        canRegenerate: false as const,
        gate: problemIn(truncated),
      };
      const answer = await reviewDocument(ctx, project, review, (now) => make(text, now));
      if (typeof answer === "string") return answer === "accept";
      await refuse(answer.problem, written);
      isRefused = true;
      return true;
    },
  });
  if (!result.ok && result.isSetAside) return isUpToDate;
  if (!result.ok || !result.saved) {
    reportFailure(ctx, result.ok ? { reason: "rejected" } : result);
    return false;
  }
  if (isRefused) return false;
  // From here on only what the author changes by hand counts as an edit of the ledger.
  if (kind === "foreshadowing") await writeLedgerSnapshot(project, { ledgerText: project.rawDocs.foreshadowing });
  notifyProjectChanged();
  notify.info(options.successMessage);
  reportTruncated(ctx, result);
  return true;
}

function problemWith({ validate, isEmpty, emptyReason }: DocumentGate, truncated: boolean) {
  return (text: string, before: string): string | undefined =>
    validate(text, { before, truncated })[0] ?? (isEmpty(text) ? emptyReason : undefined);
}

export interface DocumentReview {
  kind: DocKind;
  /** Title of the comparison; names the pending copy. */
  label: string;
  /** All that the model wrote, and the label of its pending copy; else what `make` makes of an empty document, and `label`. */
  reply?: { text: string; copy: string };
  /** Asked before the text is written: what is wrong with it. */
  gate?: ((next: string, before: string) => string | undefined) | undefined;
  canRegenerate?: false;
  /** The document that the text was written for: the author hears when it is another one by now. */
  original?: string;
  /** He has chosen just this text beside the `original` already. */
  isSeen?: boolean;
  /** He asked for another version: he sees it, even when it changes nothing. */
  showUnchanged?: boolean;
  /** The text costs nothing and can be made again: after a failure there is none to rescue. */
  isFree?: true;
}

/**
 * Shows the author what `make` does to a document and writes it once he has accepted. Documents keep no versions, so this
 * writes over nothing but the text that he compared with: what he saved since, while a model wrote or the comparison was
 * open, he sees in a further one. What `isSeen` is written without a question while the file still holds the `original`; a
 * document that stays as it is counts as accepted. After a problem the pending copy stays, until `rejectToRawFile` has the text
 * in a file of its own.
 */
export async function reviewDocument(
  ctx: ProjectContext,
  project: Project,
  { kind, label, reply, gate, canRegenerate, original, isSeen = false, showUnchanged, isFree }: DocumentReview,
  make: (current: string) => string,
): Promise<DiffChoice | { problem: string }> {
  let seen = isSeen ? original : undefined;
  /** What he has accepted, after the first comparison. */
  let accepted: string | undefined;
  for (let isAsked = false; ; isAsked = true) {
    let current = "";
    let next = "";
    let problem: string | undefined;
    const update = () =>
      updateProjectDoc(project, kind, (now) => {
        current = now;
        next = make(now);
        if (next === now || seen === undefined || !isSameText(now, seen)) return now;
        problem = gate?.(next, now);
        return problem === undefined ? next : now;
      });
    // Until he has accepted a text, all that the model wrote is at stake.
    const paid = () => accepted ?? reply?.text ?? make("");
    const copy = accepted === undefined && reply ? reply.copy : label;
    await (isFree ? update() : keepPaidText(ctx, copy, paid, update));
    if (problem !== undefined) return { problem };
    const isWritten = seen !== undefined && isSameText(current, seen);
    if (isWritten || (next === current && (isAsked || !showUnchanged))) {
      if (isAsked) await dropPendingArchive(ctx, label);
      return "accept";
    }
    handOnPendingArchive(ctx, label);
    const known = seen ?? original;
    if (known !== undefined && !isSameText(current, known)) {
      ctx.adapter.notify.info(`「${label}」：原文在这期间有新的改动，请对照最新内容再确认。`);
    }
    const choice = await ctx.adapter.interaction.diffConfirm({
      label,
      baseline: current,
      modified: next,
      holdArchiveOnAccept: true,
      ...(canRegenerate === false && { canRegenerate }),
    });
    if (choice !== "accept") return choice;
    seen = current;
    accepted = next;
  }
}

function isSameText(a: string, b: string): boolean {
  return normalizeNewlines(a).trim() === normalizeNewlines(b).trim();
}
