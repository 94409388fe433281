/** Has a model write the changes to a long document, going on where a reply broke off for as long as the author wants. */
import { dropPendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { type ContinueUntilCompleteOptions, continueUntilComplete } from "../../ai/generation/ask-to-continue.ts";
import type { GenerationRequest } from "../../ai/generation/generation-types.ts";
import { generateWithoutConfirm } from "../../ai/generation/one-shot.ts";
import { streamSlot } from "../../ai/generation/stream-generation.ts";
import { reportGenerateOnlyFailure } from "../../ai/task-reports.ts";

/**
 * The whole reply, or nothing when there is none to work with; the author then knows why. The reply keeps its pending copy
 * over the questions that follow: whoever has brought it to safety calls `dropPatchCopy`.
 */
export async function generatePatch(
  ctx: ProjectContext,
  project: Project,
  wanted: GenerationRequest,
  options: ContinueUntilCompleteOptions,
): Promise<string | undefined> {
  const request = { ...wanted, pendingSlot: streamSlot(wanted) };
  const result = await generateWithoutConfirm(ctx, request);
  if (!result.ok) {
    if (result.error.kind === "aborted") await dropPatchCopy(ctx, wanted);
    reportGenerateOnlyFailure(ctx, result);
    return undefined;
  }
  const text = await continueUntilComplete(ctx, project, request, result, options);
  // What there was is in a file of its own then.
  if (text === undefined) await dropPatchCopy(ctx, wanted);
  return text;
}

export function dropPatchCopy(ctx: ProjectContext, request: GenerationRequest): Promise<void> {
  return dropPendingArchive(ctx, streamSlot(request));
}
