/** Whether the first chapter, as its review found it, is a ground to write the second one on. */

import type { Project } from "../../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../../src/platform/platform-adapter.ts";
import { getSettings } from "../../../ai/settings/settings-model.ts";
import { evaluateFirstChapterGate } from "../../../chapters/first-chapter-gate.ts";
import { normalizeSeverity } from "../../../project/review/review-issues.ts";
import type { RankscanWork } from "../rankscan-work.ts";
import { deskBook } from "../references.ts";
import type { TrialResult } from "../stitch-protocol.ts";

export const FIRST_CHAPTER = 1;

type GateMode = NonNullable<TrialResult["gateMode"]>;

export function trialGateMode(ctx: ProjectContext): GateMode {
  return getSettings(ctx).firstChapterGate === "block" ? "block" : "warn";
}

/** A chapter that was tried before isn't offered as if it weren't there, and may have been mended since. */
export async function loadTrialResult(work: RankscanWork): Promise<void> {
  const book = await deskBook(work).catch(() => undefined);
  // A result ends a failure's notice, which the author may not have read yet.
  if (work.panel.stitch.error || !book?.review.some(({ index }) => index === FIRST_CHAPTER)) return;
  work.panel.setTrialResult(judgeTrial(book, FIRST_CHAPTER, trialGateMode(work.ctx)));
}

/** `project` is the book with the review that the author has accepted; without one an older review may be there, of another text. */
export function judgeTrial(
  project: Pick<Project, "review" | "meta"> | undefined,
  chapter: number,
  mode: GateMode,
): TrialResult {
  const entry = project?.review.find(({ index }) => index === chapter);
  if (!project || !entry) {
    const gate = "体检未生成，建议手动跑一次体检再决定是否写第 2 章。";
    return { ok: false, chapter, high: 0, gate, gateMode: "warn" };
  }
  const high = entry.issues.filter(({ severity }) => normalizeSeverity(severity) === "high").length;
  if (high === 0) {
    const gate = "第 1 章无明显高严重度问题，可以继续写第 2 章（是否继续由你决定）。";
    return { ok: true, chapter, high, gate, gateMode: "warn" };
  }
  const { review, meta } = project;
  const next = { targetIndex: chapter + 1, targetWritten: false };
  const { blocked } = evaluateFirstChapterGate({ review, ignoredIssues: meta.ignoredIssues, ...next, mode });
  const consequence = blocked
    ? "已硬拦：批量生成/首次生成第 2 章及以后会被拒绝，直到体检无高严重度问题。"
    : mode === "warn"
      ? "当前为「只提示」：仍可继续写，但开篇问题会带进全书。"
      : "";
  const gate = `体检有 ${high} 条高严重度问题：先改第 1 章，再写第 2 章。${consequence}`;
  return { ok: false, chapter, high, gate, ...((blocked || mode === "warn") && { gateMode: mode }) };
}
