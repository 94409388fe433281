/**
 * Holds the first volume of a book against what its development pack promised. It only reads; what becomes of the report is
 * the author's choice.
 */

import { currentChapters, listChapters } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { MATERIALS_DIR, PAYOFF_REPORT_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { readDevPack } from "../development-pack.ts";
import { askPlanner, type RedoInput, type StepResult } from "../topic/calls/planning-call.ts";
import { plannerReply } from "../topic/planner-reply.ts";
import { buildPayoffCheckPrompt } from "../topic/prompts/payoff-prompts.ts";
import { buildChapterEvidence } from "./chapter-evidence.ts";
import { type PayoffReview, parsePayoffReview, validatePayoffReview } from "./payoff-reply.ts";
import { renderPayoffReport } from "./payoff-report.ts";
import { type PayoffPrecheck, type PayoffSources, payoffPrecheck } from "./precheck.ts";
import { extractDevPackPromises, selectPromises } from "./promises.ts";

export function payoffReportPath(root: string): string {
  return joinPath(root, MATERIALS_DIR, PAYOFF_REPORT_FILE);
}

/** Reads the chapters of the first volume and no others. */
export async function loadPayoffSources(project: Project): Promise<PayoffSources> {
  const volume = project.outline.volumes[0];
  const planned = (volume?.chapters ?? []).map(({ index, title }) => ({ index, title }));
  const indexes = new Set(planned.map(({ index }) => index));
  const [markdown, chapters] = await Promise.all([
    readDevPack(project),
    indexes.size ? listChapters(project, { indexes }) : [],
  ]);
  const written = currentChapters(project, chapters).filter(
    ({ index, content }) => indexes.has(index) && content.trim(),
  );
  return {
    markdown,
    volumeTitle: volume?.title.trim() || "第一卷",
    planned,
    written: written.map(({ index, title, content }) => ({ index, title, text: content })),
  };
}

interface PayoffCheckInput extends RedoInput {
  project: Project;
  title: string;
  /** YYYY-MM-DD. */
  date: string;
}

interface PayoffCheck {
  sources: PayoffSources;
  precheck: PayoffPrecheck;
  review: PayoffReview;
  warnings: string[];
  /** For `payoffReportPath`. */
  report: string;
  truncated: boolean;
}

export async function runPayoffCheck(
  ctx: ProjectContext,
  { project, title, date, signal, isThere }: PayoffCheckInput,
): Promise<StepResult<PayoffCheck>> {
  const sources = await loadPayoffSources(project);
  const precheck = payoffPrecheck(sources);
  if (!precheck.canCheck) return { ok: false, error: precheck.reason, text: "" };
  const lastWritten = Math.max(...sources.written.map(({ index }) => index));
  const promises = selectPromises(extractDevPackPromises(sources.markdown), lastWritten);
  if (promises.length === 0) {
    const error = "开发包里没有能在已写章节范围内核对的承诺：先补开发包或写完第一卷。";
    return { ok: false, error, text: "" };
  }
  const evidence = buildChapterEvidence(sources.written);
  const prompt = buildPayoffCheckPrompt({ title, promises, precheck, evidence: evidence.text });
  const call = { ...prompt, step: "承诺兑现核对", temperature: 0.2, maxTokens: 4096, isThere };
  const reply = await askPlanner(ctx, call, signal);
  if (!reply.ok) return reply;
  const review = parsePayoffReview(plannerReply(reply.text));
  const warnings = validatePayoffReview(review);
  if (evidence.skipped) {
    warnings.push(`正文太长：中间 ${evidence.skipped} 章的节选被略过，结论只覆盖首尾章节。`);
  }
  const report = renderPayoffReport({ title, date, precheck, review });
  return { ok: true, sources, precheck, review, warnings, report, truncated: reply.truncated };
}
