/**
 * A new book begins with a guess why it should sell. When a successful book that the guess names has been taken apart, the
 * author is asked whether that bears it out; one line of the development pack changes, and nothing else.
 */

import type { Project } from "../../../src/platform/book/project.ts";
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { parseTeardownReport } from "../../project/review/teardown-report.ts";
import { devPackPath, markTopicReason, readDevPack, TOPIC_REASON_STATUS_LABELS } from "../development-pack.ts";

interface TopicBackfillRequest {
  bookTitle: string;
  /** The teardown supports the guess. */
  verified: boolean;
  /** Goes into the marked line; may be "". */
  evidence: string;
  /** What kind of teardown it was, for the question. */
  sourceLabel: string;
}

const WEAK_VERDICT = "弱对标";

export function reportVerdictEvidence(reportText: string): Pick<TopicBackfillRequest, "verified" | "evidence"> {
  const report = parseTeardownReport(reportText);
  if (!report) return { verified: true, evidence: "拆书报告已落盘" };
  const verdict = report.verdict.trim();
  const scores = report.dimensions
    .map(({ name, score }) => ({ name, score: Number.parseFloat(score.split("/", 1)[0] ?? "") }))
    .filter(({ score }) => Number.isFinite(score));
  const best = scores.find(({ score }) => score === Math.max(...scores.map((other) => other.score)));
  const parts = [verdict && `判定「${verdict}」`, best && `最高维度「${best.name}」${best.score}/10`];
  return { verified: !verdict.startsWith(WEAK_VERDICT), evidence: parts.filter(Boolean).join("，") };
}

export async function backfillTopicReason(
  ctx: ProjectContext,
  project: Project | undefined,
  { bookTitle, verified, evidence, sourceLabel }: TopicBackfillRequest,
): Promise<void> {
  if (!project) return;
  const { notify, interaction } = ctx.adapter;
  const pack = await readDevPack(project);
  const mark = (text: string) => markTopicReason(text, { verified, bookTitle, evidence });
  const marked = mark(pack);
  if (!marked || !pack.includes(`《${bookTitle}》`)) return;
  const label = TOPIC_REASON_STATUS_LABELS[marked.status];
  const question = `《${bookTitle}》拆完了（${sourceLabel}）。要把选题里「能爆的原因」标成「${label}」吗？只会改这一行，其余内容不动。`;
  const answer = await interaction.confirm(question, ["回填到选题", "先不改"]).catch(() => null);
  if (answer === null) return;
  if (answer !== "回填到选题") {
    notify.info("已跳过回填，选题开发包保持不变。");
    return;
  }
  try {
    await updateTextFile(project.fs, devPackPath(project.root), (text) => {
      const next = mark(text);
      if (!next) throw new Error("选题开发包刚才改过，这一行已经不是待验证的了。");
      return next.markdown;
    });
    notifyProjectChanged();
    notify.info(`选题「能爆的原因」已标为${label}（只改了那一行）。`);
  } catch (error) {
    notify.error(`回填失败：${formatLlmError(error)}`);
  }
}
