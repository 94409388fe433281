/** From a request to a text that the author has accepted, or that a batch accepts for him. */
import {
  dropPendingArchive,
  keepPendingArchive,
  writePendingArchive,
} from "../../../src/platform/book/ai-output-files.ts";
import type { DiffChoice } from "../../../src/platform/interaction.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { Prompt } from "../../craft/prompt.ts";
import type { LlmUsage } from "../chat-types.ts";
import { cancelledError, emptyReplyError } from "../llm-errors.ts";
import { reportFailure } from "../task-reports.ts";
import { saveAcceptedText } from "./accepted-text.ts";
import { autoContinue, type ContinuedText } from "./auto-continue.ts";
import type { AcceptedText, GenerationFailure, GenerationRequest, GenerationResult } from "./generation-types.ts";
import { controlLength, REGENERATE } from "./length-control.ts";
import { isCutOff, readReply } from "./reply-text.ts";
import { streamGeneration, streamSlot } from "./stream-generation.ts";

/** The most that regenerations add to the temperature: beyond it the prose falls apart. */
const MAX_RETRY_TEMPERATURE_RISE = 0.3;
/** The services refuse a request that wants more. */
const MAX_TEMPERATURE = 2;

/** The copy of the streamed text. What the author was shown, or a batch goes on working with, has one by the label. */
function deleteStreamCopy(ctx: ProjectContext, request: GenerationRequest): Promise<void> {
  return dropPendingArchive(ctx, streamSlot(request));
}

async function savedBy(ctx: ProjectContext, request: GenerationRequest, accepted: AcceptedText): Promise<boolean> {
  const { save, label } = request;
  return save ? saveAcceptedText(ctx, label, accepted.merged, () => save(accepted)) : false;
}

interface Draft extends ContinuedText {
  ok: true;
  usage: LlmUsage | undefined;
}

/**
 * The model's whole text, or why there is none. The pending copy of a failed request stays, so that what had arrived can
 * be offered when the book is next opened.
 */
async function writeDraft(
  ctx: ProjectContext,
  request: GenerationRequest,
  signal: AbortSignal | undefined,
  withProgress: boolean,
): Promise<Draft | GenerationFailure> {
  const { baseline } = request;
  const nothing = { ok: false, text: "", merged: baseline, truncated: false } as const;
  const outcome = await streamGeneration(ctx, request, signal, withProgress);
  if (outcome.error) {
    const { error, partialText } = outcome;
    if (error.kind === "aborted") {
      await deleteStreamCopy(ctx, request);
      return { ...nothing, reason: "cancelled", error };
    }
    const { text, truncated } = readReply(request, partialText, true);
    // What broke off was only what follows the text.
    if (text && !truncated) return { ok: true, text, truncated, rounds: 0, exhausted: false, usage: undefined };
    return { ...nothing, reason: "failed", error, text, merged: text ? request.merge(baseline, text) : baseline };
  }
  const { result } = outcome;
  const reply = readReply(request, result.text, isCutOff(result));
  if (!reply.text) {
    await deleteStreamCopy(ctx, request);
    return { ...nothing, reason: "failed", error: emptyReplyError(result), usage: result.usage };
  }
  return { ok: true, ...(await autoContinue(ctx, request, signal, withProgress, reply)), usage: result.usage };
}

/** Every request of one task has the same pending copy while it streams. */
function taskOf(request: GenerationRequest): GenerationRequest {
  return { ...request, pendingSlot: streamSlot(request) };
}

/**
 * Writes, shows the author the difference, and writes again as often as he asks for another version. When nothing comes of
 * that one, he sees the last again: the open comparison waits for something, and the version is paid for.
 */
export async function runGeneration(
  ctx: ProjectContext,
  wanted: GenerationRequest,
  signal?: AbortSignal,
): Promise<GenerationResult> {
  const request = taskOf(wanted);
  const { label, baseline, retryTemperatureStep = 0 } = request;
  let prompt: Prompt = { system: request.system, user: request.user };
  /** The copy by the label holds a version that no comparison has shown. */
  let isUnseen = false;
  let version: AcceptedText | undefined;
  /** What the model sends beside the text belongs to one version: none may take over another's. */
  const startAfresh = request.remember?.();
  let returnToVersion: (() => void) | undefined;
  for (let attempt = 0; ; ) {
    startAfresh?.();
    const rise = Math.min(retryTemperatureStep * attempt, MAX_RETRY_TEMPERATURE_RISE);
    const current = { ...request, ...prompt, temperature: Math.min(MAX_TEMPERATURE, request.temperature + rise) };
    const draft = await writeDraft(ctx, current, signal, true);
    if (draft.ok) {
      const settled = await controlLength(ctx, current, draft, signal);
      if (settled === REGENERATE) {
        // As after a diff: the next version may fail, and this one is paid for.
        await writePendingArchive(ctx, label, request.merge(baseline, draft.text));
        await deleteStreamCopy(ctx, request);
        isUnseen = true;
        continue;
      }
      const { truncated } = settled;
      const text = (await request.finishText?.(settled.text, truncated)) ?? settled.text;
      const { usage, rounds: autoContinueRounds, exhausted } = draft;
      const autoContinueExhausted = exhausted && truncated;
      const merged = request.merge(baseline, text);
      const written = { text, merged, truncated, usage, autoContinueRounds, autoContinueExhausted };
      if (await request.setAside?.(written)) {
        await deleteStreamCopy(ctx, request);
        if (!version) return { ok: false, reason: "rejected", isSetAside: true, text, merged, truncated, usage };
        returnToVersion?.();
      } else {
        version = written;
        returnToVersion = request.remember?.();
      }
    } else {
      if (isUnseen) keepPendingArchive(ctx, label);
      // With half a text the caller may go on.
      if (!version || draft.text || signal?.aborted) return draft;
      returnToVersion?.();
      reportFailure(ctx, draft);
    }

    const { choice, revisedPrompt } = await askToAccept(ctx, request, version, attempt + 1, signal);
    isUnseen = false;

    if (choice === "accept") return { ok: true, ...version, saved: await savedBy(ctx, request, version) };
    const { text, merged, truncated, usage } = version;
    const generated = { text, merged, truncated, usage };
    if (choice === "reject") return { ok: false, reason: "rejected", ...generated };
    if (signal?.aborted) return { ok: false, reason: "cancelled", ...generated };
    attempt += 1;
    prompt = revisedPrompt ?? prompt;
  }
}

/** Shows the difference. Who asks for another version and then takes that back sees this one again, and pays nothing. */
async function askToAccept(
  ctx: ProjectContext,
  request: GenerationRequest,
  { text, merged }: AcceptedText,
  attempt: number,
  signal: AbortSignal | undefined,
): Promise<{ choice: DiffChoice; revisedPrompt?: Prompt | undefined }> {
  const { label, baseline, save, risk, buildRetryPrompt } = request;
  for (;;) {
    const choice = await ctx.adapter.interaction.diffConfirm({
      label,
      baseline,
      modified: merged,
      ...(save && { holdArchiveOnAccept: true }),
      ...(risk && { risk }),
    });
    await deleteStreamCopy(ctx, request);
    if (choice !== "regenerate" || signal?.aborted) return { choice };
    const revisedPrompt = await buildRetryPrompt?.({ attempt, lastText: text });
    if (revisedPrompt !== "cancelled") return { choice, revisedPrompt };
  }
}

/**
 * Writes and accepts at once, without a progress card: for batches and whole outlines. What had arrived before a failure
 * keeps its pending copy.
 */
export async function runGenerationAuto(
  ctx: ProjectContext,
  wanted: GenerationRequest,
  signal?: AbortSignal,
): Promise<GenerationResult> {
  const request = taskOf(wanted);
  const draft = await writeDraft(ctx, request, signal, false);
  if (!draft.ok) return draft;
  const { text, truncated, rounds, exhausted, usage } = draft;
  const generated = { text, merged: request.merge(request.baseline, text), truncated, usage };
  // Half a text that nobody looks at must not pass for a whole one because its continuation was cancelled.
  const isBrokenOff = truncated && signal?.aborted;
  // Saving may take further requests, and the phone ends the page whenever it likes.
  if (request.save && !isBrokenOff) await writePendingArchive(ctx, request.label, generated.merged);
  await deleteStreamCopy(ctx, request);
  if (isBrokenOff) return { ok: false, reason: "cancelled", ...generated, error: cancelledError() };
  const accepted = { ...generated, autoContinueRounds: rounds, autoContinueExhausted: exhausted };
  return { ok: true, ...accepted, saved: await savedBy(ctx, request, accepted) };
}
