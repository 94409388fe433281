/** A reply that broke off in the middle: what had arrived is paid for, and mostly worth going on with. */
import { dropPendingArchive } from "../../src/platform/book/ai-output-files.ts";
import type { Project } from "../../src/platform/book/project.ts";
import { isNativeBuild } from "../../src/platform/native-build.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { keepInRawFile } from "../ai/generation/accepted-text.ts";
import { askToContinue } from "../ai/generation/ask-to-continue.ts";
import { buildContinuationRequest } from "../ai/generation/continuation.ts";
import type { GenerationFailure, GenerationRequest, GenerationSuccess } from "../ai/generation/generation-types.ts";
import { runGeneration } from "../ai/generation/run-generation.ts";
import { sendChapterDraft } from "../ai/host-registry.ts";
import { formatLlmError } from "../ai/llm-errors.ts";
import { reportFailure } from "../ai/task-reports.ts";
import type { OutlineChapter } from "../project/outline/outline-model.ts";
import { type ChapterRequest, describeGenerationFailure } from "./chapter-request.ts";

const NETWORK_QUESTION = "生成因网络错误中断，已生成的部分内容可以保留。要基于已生成的部分接着写吗？";
/** A browser's store opens in no file manager. */
const wayBack = () => (isNativeBuild() ? "可从该文件取回" : "导出项目备份后可从中取回");

type NetworkRecovery =
  | { action: "abandoned" }
  | { action: "recovered"; recovery: GenerationSuccess }
  | { action: "recovery-failed"; recovery: GenerationFailure; label: string };

/** What the provider refused, it mostly refuses again: he is told why before he pays for that. */
function continueQuestion(error: GenerationFailure["error"]): string {
  if (!error || error.kind === "network") return NETWORK_QUESTION;
  return `${formatLlmError(error)}。已生成的部分内容可以保留。要基于已生成的部分接着写吗？`;
}

/** The continuation puts the whole text into its place, as the request itself would have. */
async function recoverFromNetworkFailure(
  ctx: ProjectContext,
  request: GenerationRequest,
  failed: GenerationFailure,
): Promise<NetworkRecovery> {
  if (!(await askToContinue(ctx, request.label, continueQuestion(failed.error), "放弃")))
    return { action: "abandoned" };
  const continuation = buildContinuationRequest(request, failed.merged);
  const recovery = await runGeneration(ctx, continuation);
  if (recovery.ok) return { action: "recovered", recovery };
  return { action: "recovery-failed", recovery, label: continuation.label };
}

interface BrokenRequest {
  chapter: Pick<OutlineChapter, "id" | "index">;
  /** The chapter's text before. */
  baseline: string;
  prepared: ChapterRequest;
  request: GenerationRequest;
  beforeRecovery?: () => void;
}

/**
 * After a request whose text the author did not accept: says so, or goes on from where it broke off. Answers the accepted
 * text; whatever else had arrived is in a file then.
 */
export async function takeUpAgain(
  ctx: ProjectContext,
  project: Project,
  { chapter: { id = "", index }, baseline, prepared, request, beforeRecovery }: BrokenRequest,
  result: GenerationFailure,
): Promise<GenerationSuccess | undefined> {
  const { notify } = ctx.adapter;
  prepared.finish(result.reason, result.usage, describeGenerationFailure(result));
  if (result.reason !== "failed" || !result.text) {
    reportFailure(ctx, result);
    return undefined;
  }
  beforeRecovery?.();
  const recovered = await recoverFromNetworkFailure(ctx, request, result);
  if (recovered.action === "recovered") {
    // A version before the broken one, which he had turned down, would be offered when the book is next opened.
    if (recovered.recovery.saved) await dropPendingArchive(ctx, request.label);
    return recovered.recovery;
  }
  if (recovered.action === "abandoned") {
    const path = await keepPartialText(ctx, project, index, result.text, [request.pendingSlot]);
    notify.warn(`已生成的 ${result.text.length} 字已存档到 ${path}，${wayBack()}。`);
    reportFailure(ctx, result);
    return undefined;
  }
  const { recovery, label } = recovered;
  if (recovery.merged !== baseline) {
    const path = await keepPartialText(ctx, project, index, recovery.merged, [request.pendingSlot, label]);
    // He wanted to go on with it, and a file is far away on a phone. What he has seen whole and turned down he doesn't want.
    const isWanted = recovery.reason !== "rejected";
    const isOpen = isWanted && (await sendChapterDraft({ id, index, current: recovery.merged, baseline }));
    const where = isOpen ? "也放进了本章的编辑框：保存后可以接着「续写本章」" : wayBack();
    notify.warn(`已生成的部分已存档到 ${path}，${where}。`);
  }
  prepared.finish(recovery.reason, recovery.usage, describeGenerationFailure(recovery));
  reportFailure(ctx, recovery);
  return undefined;
}

/** Keeps the text as a file of its own, in the place of its pending copies, and answers where. */
export async function keepPartialText(
  ctx: ProjectContext,
  project: Project,
  index: number,
  text: string,
  copies: readonly (string | undefined)[],
): Promise<string> {
  const path = await keepInRawFile(ctx, project, `chapter-${index}`, text, `第${index}章`);
  for (const label of copies) if (label) await dropPendingArchive(ctx, label);
  return path;
}
