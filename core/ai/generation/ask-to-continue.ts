/** Asks the author, round after round, whether to pay for the rest of a reply that was cut off. */
import type { BookFolder } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { formatLlmError } from "../llm-errors.ts";
import { keepInRawFile } from "./accepted-text.ts";
import { buildContinuationRequest, joinContinuation } from "./continuation.ts";
import type { GenerationRequest } from "./generation-types.ts";
import { generateWithoutConfirm } from "./one-shot.ts";
import type { ReplyText } from "./reply-text.ts";
import { streamSlot } from "./stream-generation.ts";

const CONTINUE = "接着写";

export async function askToContinue(
  ctx: ProjectContext,
  label: string,
  message = `${label} 达到了单次输出上限，内容可能没写完。`,
  declineLabel = "就这样",
): Promise<boolean> {
  const answer = await ctx.adapter.interaction.confirm(message, [CONTINUE, declineLabel], { level: "warn" });
  return answer === CONTINUE;
}

export interface ContinueUntilCompleteOptions {
  askMessage?: string;
  declineLabel?: string;
  /** Prefix of the file that keeps the text when it stays incomplete. */
  rawName: string;
  abortMessage(path: string): string;
  failureMessage(path: string, reason: string): string;
}

/** The whole text, or nothing when the author declined or a round failed; what there was is then in a file. */
export async function continueUntilComplete(
  ctx: ProjectContext,
  project: BookFolder,
  request: GenerationRequest,
  start: ReplyText,
  options: ContinueUntilCompleteOptions,
): Promise<string | undefined> {
  const keep = async (message: (path: string) => string) => {
    ctx.adapter.notify.warn(message(await keepInRawFile(ctx, project, options.rawName, text, streamSlot(request))));
    return undefined;
  };
  let { text, truncated } = start;
  while (truncated) {
    if (!(await askToContinue(ctx, request.label, options.askMessage, options.declineLabel))) {
      return keep(options.abortMessage);
    }
    const next = await generateWithoutConfirm(ctx, buildContinuationRequest(request, text));
    if (!next.ok) return keep((path) => options.failureMessage(path, formatLlmError(next.error)));
    text = joinContinuation(text, next.text);
    truncated = next.truncated;
  }
  return text;
}
