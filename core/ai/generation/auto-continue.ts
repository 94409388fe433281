/** Goes on by itself when a reply was cut off at the output limit, as often as the author allows. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { getSettings } from "../settings/settings-model.ts";
import { buildContinuationRequest, joinContinuation, runContinuationRounds } from "./continuation.ts";
import type { GenerationRequest } from "./generation-types.ts";
import { arrivedPart, type ReplyText } from "./reply-text.ts";
import { streamGeneration } from "./stream-generation.ts";

export interface ContinuedText extends ReplyText {
  rounds: number;
  /** Every allowed round was used, and the text is still cut off. */
  exhausted: boolean;
  /** The author has stopped it: he doesn't want the text any longer than it is. */
  stopped?: boolean;
}

/** A round that fails ends it: the text so far stays, with what had arrived of that round, and marked as cut off. */
export async function autoContinue(
  ctx: ProjectContext,
  request: GenerationRequest,
  signal: AbortSignal | undefined,
  withProgress: boolean,
  start: ReplyText,
): Promise<ContinuedText> {
  const { autoContinueOnTruncate, autoContinueMaxRounds } = getSettings(ctx);
  const maxRounds = autoContinueOnTruncate ? autoContinueMaxRounds : 0;
  let brokenOff = "";
  let stopped = false;
  const nextPart = async (textSoFar: string): Promise<ReplyText | undefined> => {
    const next = buildContinuationRequest(request, textSoFar);
    const outcome = await streamGeneration(ctx, next, signal, withProgress);
    const part = arrivedPart(next, outcome);
    if (outcome.result || !part.truncated) return part;
    stopped = outcome.error.kind === "aborted";
    brokenOff = part.text;
    return undefined;
  };
  const continued = await runContinuationRounds(start, nextPart, maxRounds);
  continued.text = joinContinuation(continued.text, brokenOff);
  return { ...continued, exhausted: continued.truncated && maxRounds > 0 && continued.rounds >= maxRounds, stopped };
}
