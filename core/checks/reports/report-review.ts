/** One road for the reports in which a model judges the opening, the outline or the story line. */

import type { Project } from "../../../src/platform/book/project.ts";
import { readProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { DOC_FILES, type DocKind } from "../../../src/platform/project-layout.ts";
import { saveAcceptedText } from "../../ai/generation/accepted-text.ts";
import { generateChecked } from "../../ai/generation/checked-reply.ts";
import { offerVersions } from "../../ai/generation/offer-versions.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { validateContractReview } from "../../project/review/contract-report.ts";
import { validateOutlineReview, validateSynopsisReview } from "../../project/review/plan-reports.ts";
import { withPlainFields } from "../../project/review/report-reply.ts";
import { stripCodeFence } from "../../text/code-fence.ts";
import { generatedDocument } from "../../text/generated-document.ts";
import { sectionTitles } from "../../text/markdown-sections.ts";
import { saveReport } from "./report-files.ts";

const REPORT_MAX_TOKENS = 4096;

interface ReviewReport {
  kind: DocKind;
  /** What the author asked for. */
  name: string;
  title: string;
  /** Of a reply that has a title of its own already. */
  titled: RegExp;
  validate(text: string): string[];
}

export const CONTRACT_REPORT: ReviewReport = {
  kind: "contractReview",
  name: "签约评估",
  title: "签约评估报告",
  titled: /^#/,
  validate: validateContractReview,
};
export const OUTLINE_REPORT: ReviewReport = {
  kind: "outlineReview",
  name: "大纲评审",
  title: "大纲评审报告",
  titled: /^# /,
  validate: validateOutlineReview,
};
export const SYNOPSIS_REPORT: ReviewReport = {
  kind: "synopsisReview",
  name: "主线评审",
  title: "主线评审报告",
  titled: /^# /,
  validate: validateSynopsisReview,
};

/** What keeps a text from being such a report: nothing else may reach the file, and nothing else is acted upon. */
export function reportProblem(report: ReviewReport, text: string): string | undefined {
  return sectionTitles(text) ? report.validate(text)[0] : "未输出任何约定小节";
}

/**
 * Has the report written, shows it against the one that the book has, and saves it. `buildPrompt` answers nothing when
 * there is nothing to judge, and has told the author so. Takes no lock.
 */
export async function reviewWithReport(
  ctx: ProjectContext,
  project: Project,
  report: ReviewReport,
  buildPrompt: () => Promise<Prompt | undefined>,
  finish: (text: string) => string = (text) => text,
): Promise<void> {
  const { kind, name } = report;
  await offerReport(ctx, project, { kind, name, label: `AI ${name}` }, async () => {
    const prompt = await buildPrompt();
    const text = prompt && (await generateReport(ctx, project, report, prompt));
    return text && finish(text);
  });
}

/** Shows a report, and further versions of it, against the one that the book has, and saves the one that is accepted. */
export async function offerReport(
  ctx: ProjectContext,
  project: Project,
  { kind, name, label, result = name }: { kind: DocKind; name: string; label: string; result?: string },
  create: () => Promise<string | undefined>,
): Promise<void> {
  const { notify, interaction } = ctx.adapter;
  const baseline = await readProjectDoc(project, kind);
  const decision = await offerVersions(create, (modified) =>
    interaction.diffConfirm({ label, baseline, modified, holdArchiveOnAccept: true }),
  );
  if (!decision) return;
  if (decision.choice === "reject") {
    notify.info(`已放弃本次${result}结果，报告保持不变。`);
    return;
  }
  await saveAcceptedText(ctx, label, decision.version, async () => {
    await saveReport(project, kind, decision.version);
    return true;
  });
  notifyProjectChanged();
  const archived = baseline.trim() ? "旧报告已归档到 .novel/report-archive/。" : "";
  notify.info(`${name}完成，已写入 ${DOC_FILES[kind]}，检查中心可查看。${archived}`);
}

function generateReport(
  ctx: ProjectContext,
  project: Project,
  report: ReviewReport,
  prompt: Prompt,
): Promise<string | undefined> {
  const { kind, name, title, titled } = report;
  const request = {
    ...prompt,
    label: `AI ${name}`,
    temperature: getSettings(ctx).temperaturePlanning,
    tier: "planning",
    maxTokens: REPORT_MAX_TOKENS,
    autoContinue: true,
  } as const;
  return generateChecked(ctx, project, request, {
    read(reply) {
      const document = withPlainFields(generatedDocument(reply));
      const isTitled = /^# /.test(document) || titled.test(stripCodeFence(reply));
      const content = isTitled ? document : `# ${title}\n\n${document}`;
      const problem = reportProblem(report, content);
      return problem === undefined ? { content } : { problem };
    },
    rawName: DOC_FILES[kind].replace(/\.md$/, ""),
    refusal: (reason) => `${name}结果${reason}，未写入报告`,
  });
}

interface PlanReviewRules<Review> {
  /** What is judged, as the texts call it. */
  subject: "大纲" | "主线";
  /** The verdict after which nothing is revised. */
  best: string | undefined;
  parse(text: string): Review | undefined;
  /** Takes the lock itself. */
  reviewNow(): Promise<unknown> | undefined;
}

/** The review of a plan when there is something to revise by it; in every other case the author knows why not. */
export async function reviewToReviseBy<Review extends { verdict: string }>(
  ctx: ProjectContext,
  project: Project,
  report: ReviewReport,
  { subject, best, parse, reviewNow }: PlanReviewRules<Review>,
): Promise<Review | undefined> {
  const { notify, interaction } = ctx.adapter;
  const text = await readProjectDoc(project, report.kind);
  if (!text.trim()) {
    const message = `还没有${report.title}（${DOC_FILES[report.kind]}）。请先跑一次${report.name}。`;
    const start = `立即评审${subject}`;
    if ((await interaction.confirm(message, [start], { level: "warn" })) === start) await reviewNow();
    return undefined;
  }
  const review = reportProblem(report, text) === undefined ? parse(text) : undefined;
  if (!review) notify.warn(`${report.title}缺失或不完整，请先重新评审${subject}（检查中心「评审${subject}…」）。`);
  else if (review.verdict === best) notify.info(`${report.name}判定「${best}」，无需修订。`);
  else return review;
  return undefined;
}
