/** From a request to a text that the author has accepted, or that a batch accepts for him. */
import { deletePendingArchive, writePendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { Prompt } from "../../craft/prompt.ts";
import type { LlmUsage } from "../chat-types.ts";
import { cancelledError, emptyReplyError } from "../llm-errors.ts";
import { autoContinue, type ContinuedText } from "./auto-continue.ts";
import type { GenerationFailure, GenerationRequest, GenerationResult } from "./generation-types.ts";
import { controlLength, REGENERATE } from "./length-control.ts";
import { isCutOff, readReply } from "./reply-text.ts";
import { streamGeneration } from "./stream-generation.ts";

/** The most that regenerations add to the temperature: beyond it the prose falls apart. */
const MAX_RETRY_TEMPERATURE_RISE = 0.3;

async function deleteMirror(ctx: ProjectContext, { pendingSlot }: GenerationRequest): Promise<void> {
  if (pendingSlot) await deletePendingArchive(ctx, pendingSlot);
}

interface Draft extends ContinuedText {
  ok: true;
  usage: LlmUsage | undefined;
}

/**
 * The model's whole text, or why there is none. The mirror of a failed request stays, so that what had arrived can be
 * offered when the book is next opened.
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
      await deleteMirror(ctx, request);
      return { ...nothing, reason: "cancelled", error };
    }
    const { text } = readReply(request, partialText, true);
    return { ...nothing, reason: "failed", error, text, merged: text ? request.merge(baseline, text) : baseline };
  }
  const { result } = outcome;
  const reply = readReply(request, result.text, isCutOff(result));
  if (!reply.text) {
    await deleteMirror(ctx, request);
    return { ...nothing, reason: "failed", error: emptyReplyError(), usage: result.usage };
  }
  return { ok: true, ...(await autoContinue(ctx, request, signal, withProgress, reply)), usage: result.usage };
}

/** Writes, shows the author the difference, and writes again as often as he asks for another version. */
export async function runGeneration(
  ctx: ProjectContext,
  request: GenerationRequest,
  signal?: AbortSignal,
): Promise<GenerationResult> {
  const { baseline, retryTemperatureStep = 0 } = request;
  let prompt: Prompt = { system: request.system, user: request.user };
  for (let attempt = 0; ; ) {
    const rise = Math.min(retryTemperatureStep * attempt, MAX_RETRY_TEMPERATURE_RISE);
    const current = { ...request, ...prompt, temperature: request.temperature + rise };
    const draft = await writeDraft(ctx, current, signal, true);
    if (!draft.ok) return draft;

    const text = await controlLength(ctx, current, draft.text, signal);
    if (text === REGENERATE) {
      // As after a diff: the next version may fail, and this one is paid for.
      await writePendingArchive(ctx, request.label, request.merge(baseline, draft.text));
      continue;
    }

    const merged = request.merge(baseline, text);
    const choice = await ctx.adapter.interaction.diffConfirm({
      label: request.label,
      baseline,
      modified: merged,
      holdArchiveOnAccept: Boolean(request.pendingSlot || request.holdArchiveOnAccept),
      ...(request.risk && { risk: request.risk }),
    });
    await deleteMirror(ctx, request);

    const { truncated, usage } = draft;
    const generated = { text, merged, truncated, usage };
    if (choice === "accept") {
      return { ok: true, ...generated, autoContinueRounds: draft.rounds, autoContinueExhausted: draft.exhausted };
    }
    if (choice === "reject") return { ok: false, reason: "rejected", ...generated };
    if (signal?.aborted) return { ok: false, reason: "cancelled", ...generated };
    attempt += 1;
    prompt = (await request.buildRetryPrompt?.({ attempt, lastText: text })) ?? prompt;
  }
}

/** Writes and accepts at once, without a progress card: for batches and whole outlines. */
export async function runGenerationAuto(
  ctx: ProjectContext,
  request: GenerationRequest,
  signal?: AbortSignal,
): Promise<GenerationResult> {
  try {
    const draft = await writeDraft(ctx, request, signal, false);
    if (!draft.ok) return draft;
    const { text, truncated, rounds, exhausted, usage } = draft;
    const generated = { text, merged: request.merge(request.baseline, text), truncated, usage };
    // Half a text that nobody looks at must not pass for a whole one because its continuation was cancelled.
    if (truncated && signal?.aborted) return { ok: false, reason: "cancelled", ...generated, error: cancelledError() };
    return { ok: true, ...generated, autoContinueRounds: rounds, autoContinueExhausted: exhausted };
  } finally {
    await deleteMirror(ctx, request);
  }
}
