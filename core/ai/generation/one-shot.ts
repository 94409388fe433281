/** Text from a model without a diff: for drafts that the caller shows or works on itself. */
import { dropPendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { emptyReplyError } from "../llm-errors.ts";
import { autoContinue } from "./auto-continue.ts";
import type { GenerationRequest, OneShotResult } from "./generation-types.ts";
import { isCutOff, readReply } from "./reply-text.ts";
import { streamGeneration, streamSlot } from "./stream-generation.ts";

/**
 * Without a pending slot of its own, the request has a pending copy only while it runs, and leaves it when it fails. The
 * copy of a slot stays in every case: the caller deletes it.
 */
export async function generateWithoutConfirm(
  ctx: ProjectContext,
  request: GenerationRequest,
  signal?: AbortSignal,
  withProgress = true,
): Promise<OneShotResult> {
  const pendingSlot = streamSlot(request);
  const result = await generateOnce(ctx, { ...request, pendingSlot }, signal, withProgress);
  const isLeft = !result.ok && result.error.kind !== "aborted";
  if (!request.pendingSlot && !isLeft) await dropPendingArchive(ctx, pendingSlot);
  return result;
}

async function generateOnce(
  ctx: ProjectContext,
  request: GenerationRequest,
  signal: AbortSignal | undefined,
  withProgress: boolean,
): Promise<OneShotResult> {
  const outcome = await streamGeneration(ctx, request, signal, withProgress);
  if (outcome.error) {
    const { error, partialText } = outcome;
    return { ok: false, text: "", truncated: false, error, ...(error.kind !== "aborted" && { partialText }) };
  }
  const { result } = outcome;
  const reply = readReply(request, result.text, isCutOff(result));
  if (!reply.text) return { ok: false, text: "", truncated: false, error: emptyReplyError(result) };
  const { text, truncated } = request.autoContinue
    ? await autoContinue(ctx, request, signal, withProgress, reply)
    : reply;
  return { ok: true, text, truncated, webSearchUsed: result.webSearchUsed };
}

/** The same for a request that stands by itself, with no document behind it. */
export function generateOnlyOneShot(
  ctx: ProjectContext,
  request: Omit<GenerationRequest, "baseline" | "merge">,
  signal?: AbortSignal,
  withProgress = true,
): Promise<OneShotResult> {
  const standalone = { ...request, baseline: "", merge: (_baseline: string, text: string) => text };
  return generateWithoutConfirm(ctx, standalone, signal, withProgress);
}
