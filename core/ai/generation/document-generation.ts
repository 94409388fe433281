/** Generates one document of the book: shown as a diff, checked, and only then written. */
import { deletePendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { DocKind } from "../../../src/platform/project-layout.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { writeLedgerSnapshot } from "../../project/ledgers/ledger-tracking-file.ts";
import { stripCodeFence } from "../../text/code-fence.ts";
import { normalizeNewlines } from "../../text/lines.ts";
import { getSettings } from "../settings/settings-model.ts";
import { rejectToRawFile, reportFailure, reportTruncated } from "../task-reports.ts";
import { runGeneration } from "./run-generation.ts";

/** Output cap of whatever generates a whole ledger. */
export const CANON_MAX_TOKENS = 16_384;

/** Keeps a reply that is no such document out of the book. */
export interface DocumentGate {
  /** Problems, the worst first. */
  validate(text: string): string[];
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
  /** Makes the document from the generated text, which no longer stands in a code fence. */
  normalize?: (text: string) => string;
  maxTokens?: number;
  /** Asked before anything is sent. */
  confirmOverwrite?: string;
  gate?: DocumentGate;
  /** Prefix of the file that keeps a refused reply. */
  rawName: string;
  successMessage: string;
}

/** True when the document was written; in every other case the author has been told why not. */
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
  const result = await runGeneration(ctx, {
    ...options.buildPrompt(),
    label,
    temperature: getSettings(ctx).temperaturePlanning,
    tier: "planning",
    baseline: current,
    merge: (_current, text) => normalize(stripCodeFence(text)),
    maxTokens: options.maxTokens,
    holdArchiveOnAccept: true,
  });
  if (!result.ok) {
    reportFailure(ctx, result);
    return false;
  }
  const { merged, text } = result;
  const problem = gate && (gate.validate(merged)[0] ?? (gate.isEmpty(merged) ? gate.emptyReason : undefined));
  if (gate && problem !== undefined) {
    const refused = gate.rawOriginal ? text : merged;
    await rejectToRawFile(ctx, project, rawName, refused, (path) => gate.message(problem, path));
    await deletePendingArchive(ctx, label);
    return false;
  }
  if (!(await replaceDocument(ctx, project, options, merged))) {
    reportFailure(ctx, { reason: "rejected" });
    return false;
  }
  await deletePendingArchive(ctx, label);
  // From here on only what the author changes by hand counts as an edit of the ledger.
  if (kind === "foreshadowing") await writeLedgerSnapshot(project, { ledgerText: merged });
  notifyProjectChanged();
  notify.info(options.successMessage);
  reportTruncated(ctx, result);
  return true;
}

/**
 * Writes over the text that the author compared with. What he saved since, while the model wrote or the comparison was
 * open, he has to see in a comparison of its own: documents keep no versions. False when he then declines.
 */
async function replaceDocument(
  ctx: ProjectContext,
  project: Project,
  { kind, label, current }: ExtractionFlowOptions,
  modified: string,
): Promise<boolean> {
  for (let seen = current; ; ) {
    let baseline = "";
    await updateProjectDoc(project, kind, (now) => {
      baseline = now;
      return isSameText(now, seen) ? modified : now;
    });
    if (isSameText(baseline, seen)) return true;
    const review = { label, baseline, modified, holdArchiveOnAccept: true };
    if ((await ctx.adapter.interaction.diffConfirm(review)) !== "accept") return false;
    seen = baseline;
  }
}

function isSameText(a: string, b: string): boolean {
  return normalizeNewlines(a).trim() === normalizeNewlines(b).trim();
}
