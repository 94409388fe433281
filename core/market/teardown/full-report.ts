/** The full report on a benchmark book, from the request to everything that the author keeps of it. */

import { readUndecidedText } from "../../../src/platform/book/ai-output-files.ts";
import { benchmarkDir, writeTeardownReport } from "../../../src/platform/book/benchmark-books.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { CHAPTER_NOTES_FILE, SAMPLE_PICKS_FILE, TEARDOWN_REPORT_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { textTokenBudget } from "../../ai/context/text-budget.ts";
import { saveAcceptedText } from "../../ai/generation/accepted-text.ts";
import { generateChecked } from "../../ai/generation/checked-reply.ts";
import { offerVersions } from "../../ai/generation/offer-versions.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { buildTeardownReviewPrompt } from "../../craft/prompts/teardown.ts";
import { withPlainFields } from "../../project/review/report-reply.ts";
import { mergePreviewIntoReport, parseTeardownPreview } from "../../project/review/teardown-preview.ts";
import { describeQuoteCheck, type QuoteCheck, verifyReportQuotes } from "../../project/review/teardown-quotes.ts";
import {
  parseTeardownReport,
  renderChapterNotes,
  validateTeardownReport,
} from "../../project/review/teardown-report.ts";
import { chapterNumberIn, ensureTitleHeading } from "../../project/review/teardown-text.ts";
import { generatedDocument } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { estimateTokens, headByTokens } from "../../text/token-budget.ts";
import {
  type BenchmarkBook,
  buildSamplePicks,
  type PickedChapter,
  pickedChapterNames,
  renderPickedChapter,
  renderPickedChapters,
  sentChapterWords,
} from "./benchmark-chapters.ts";
import { benchmarkFilePath, writeBenchmarkFile } from "./benchmark-files.ts";
import { compareWithFile } from "./compare-with-file.ts";
import { offerOpeningTemplate } from "./opening-template.ts";
import { compactChapterList, fitSamplePicks, serializeSamplePicks } from "./sample-plan.ts";
import { backfillTopicReason, reportVerdictEvidence } from "./topic-backfill.ts";

/**
 * The request, the comparison, the saving and the search for an undecided report all use this one
 * label. Were they to differ, a report kept under one would not be found under another.
 */
const LABEL = "AI 拆书分析";
const TEARDOWN_REPORT_MAX_TOKENS = 6144;
const REPORT_MIN_TEXT_TOKENS = 2000;

/**
 * A report with what was learned while it was made: the check of its quotes needs the chapters'
 * text, and the set of indexes later marks the picks in the saved plan.
 */
interface GeneratedReport {
  text: string;
  quotes: QuoteCheck;
  /** Chapters that the request had room for. */
  kept: ReadonlySet<number>;
}

/**
 * Takes a waiting report or generates one, lets the author compare it with the present file, and
 * writes when he accepts. The steps before acceptance leave the report file as it is.
 */
export async function runFullTeardown(
  ctx: ProjectContext,
  project: Project,
  book: BenchmarkBook,
  previewMarkdown: string,
): Promise<void> {
  const { notify } = ctx.adapter;
  const path = joinPath(benchmarkDir(project, book.name), TEARDOWN_REPORT_FILE);
  // A report that can't be read is not an empty one: this ends before anything is paid for.
  await readTextForUpdate(project.fs, path);
  // Looked up before the first request, so that a report already paid for is shown instead of a
  // second one being bought.
  let undecided = await undecidedReport(ctx, book);
  if (undecided) notify.info("上次拆出的报告还没写进素材箱，先看这一份；想重拆就点「重新生成」。");
  const decision = await offerVersions(
    async () => {
      // The waiting report serves for the first version alone. It is cleared at once, so that
      // asking for another version really generates.
      const report = undecided ?? (await generateTeardownReport(ctx, project, book, previewMarkdown));
      undecided = undefined;
      // The warning comes before the comparison opens, so the author knows of unverified quotes
      // while he decides.
      if (report && report.quotes.unverified.length > 0) notify.warn(describeQuoteCheck(report.quotes));
      return report;
    },
    ({ text }) => compareWithFile(ctx, path, { label: LABEL, modified: text, holdArchiveOnAccept: true }),
  );
  // Without a decision nothing is written and nothing is said; the message about giving up is for
  // an author who did choose.
  if (decision?.choice === "accept") await keepReport(ctx, project, book, decision.version);
  else if (decision) notify.info("已放弃本次拆书结果，报告保持不变。");
}

/** A report on these chapters that is paid for, and that the page closed on or the device had no room for. */
async function undecidedReport(
  ctx: ProjectContext,
  { name, chapters, picks }: BenchmarkBook,
): Promise<GeneratedReport | undefined> {
  const text = await readUndecidedText(ctx, LABEL);
  const report = parseTeardownReport(text);
  // Further down, a report may well compare its book with this one.
  const [title = ""] = splitLines(text.trimStart());
  // The first line must name this book, since the text was found by its label, which is the same
  // for all books.
  if (!report || !title.includes(`《${name}》`)) return undefined;
  // Chapter numbers go back to indexes: number 3 becomes 2. A title without a number becomes -1,
  // which no pick has, so the comparison of sizes below turns the report down.
  const read = report.chapterNotes.map(({ title }) => (chapterNumberIn(title) ?? 0) - 1);
  const kept = picks.filter(({ index }) => read.includes(index));
  // Each chapter in the report must be among the present picks. Notes on indexes 0, 1 and 5 with
  // picks 0 and 1 give 3 against 2, so the report isn't offered. The set keeps two notes on one
  // chapter from counting twice.
  if (new Set(read).size !== kept.length) return undefined;
  // Quotes are checked against the full chapters here, whereas a fresh report is checked against
  // the text that was sent.
  const quotes = verifyReportQuotes(report, renderPickedChapters(chapters, kept));
  return { text, quotes, kept: new Set(kept.map(({ index }) => index)) };
}

async function generateTeardownReport(
  ctx: ProjectContext,
  project: Project,
  { name, chapters, picks: planned }: BenchmarkBook,
  previewMarkdown: string,
): Promise<GeneratedReport | undefined> {
  const { notify } = ctx.adapter;
  const chapterList = compactChapterList(chapters);
  // Built twice: with all planned chapters to work out the budget, then with those that fit. The
  // range and the word counts follow the picks and text passed in, so the final prompt speaks of
  // what it really holds.
  const promptFor = (picks: readonly PickedChapter[], chaptersText: string) =>
    buildTeardownReviewPrompt({
      bookTitle: name,
      rangeLabel: `全书 ${chapters.length} 章，实拆 ${picks.length} 章`,
      chapterList,
      chaptersText,
      chapterWords: sentChapterWords(chapters, picks, chaptersText),
      previewText: previewMarkdown,
    });
  const all = renderPickedChapters(chapters, planned);
  const budget = textTokenBudget(ctx, promptFor(planned, all), all, REPORT_MIN_TEXT_TOKENS);
  // Tokens are estimated on the rendered chapter, heading included, as the request will carry it.
  // Whole chapters go first, and the author is told which.
  const { kept: picks, dropped } = fitSamplePicks(
    planned.map((pick) => ({ ...pick, tokens: estimateTokens(renderPickedChapter(chapters, pick)) })),
    budget,
  );
  if (dropped.length > 0) notify.warn(`评估范围超出上下文预算，已放弃选中章：${pickedChapterNames(dropped)}。`);
  const whole = renderPickedChapters(chapters, picks);
  // The second limit is needed because openings are never dropped: when they alone exceed the
  // budget, the text is cut at its end.
  const sent = headByTokens(whole, budget);
  // Both lengths are in characters, not in tokens or counted words.
  if (sent.length < whole.length) {
    notify.warn(`选中章正文仍超出上下文预算，本次只评估了前 ${sent.length}/${whole.length} 字。`);
  }

  const request = {
    ...promptFor(picks, sent),
    label: LABEL,
    temperature: getSettings(ctx).temperaturePlanning,
    tier: "planning",
    maxTokens: TEARDOWN_REPORT_MAX_TOKENS,
    autoContinue: true,
  } as const;
  return generateChecked(ctx, project, request, {
    read(reply) {
      // The title goes on before the merge and the validation, so both work on the text that will
      // be saved. It also carries the book's name, by which undecidedReport knows the report
      // again.
      const titled = ensureTitleHeading(withPlainFields(generatedDocument(reply)), `拆书报告：《${name}》`);
      const preview = parseTeardownPreview(previewMarkdown);
      const text = preview ? mergePreviewIntoReport(titled, preview) : titled;
      // Word counts come from the cut text, so the reply is measured by what the model could read.
      // The first problem is enough to refuse it.
      const [problem] = validateTeardownReport(text, { chapterWords: sentChapterWords(chapters, picks, sent) });
      if (problem !== undefined) return { problem };
      // A quote from beyond the cut must not pass as verified, hence the sent text and not the
      // whole chapters.
      const quotes = verifyReportQuotes(parseTeardownReport(text), sent);
      return { content: { text, quotes, kept: new Set(picks.map(({ index }) => index)) } };
    },
    rawName: "teardown-review",
    // The reason stands in the middle of the sentence, so it has to be a fragment without closing
    // punctuation.
    refusal: (reason) => `拆书结果${reason}，未写入报告`,
  });
}

async function keepReport(
  ctx: ProjectContext,
  project: Project,
  { name, chapters, picks }: BenchmarkBook,
  { text, quotes, kept }: GeneratedReport,
): Promise<void> {
  // The report comes first; notes and plan are written once it is saved, and both can be derived
  // again from it and the picks.
  await saveAcceptedText(ctx, LABEL, text, async () => {
    await writeTeardownReport(project, name, text);
    return true;
  });
  // If the text can't be parsed, no notes are written, and the line about them drops out of the
  // message below.
  const report = parseTeardownReport(text);
  const notes =
    report && (await writeBenchmarkFile(project, name, CHAPTER_NOTES_FILE, renderChapterNotes(report, name)));
  // The plan lists all picks, also those that found no room. Of ten picks of which eight fitted,
  // ten are saved, two of them with kept as false.
  const plan = buildSamplePicks(name, chapters, picks, kept, "full");
  await writeBenchmarkFile(project, name, SAMPLE_PICKS_FILE, serializeSamplePicks(plan));
  // Called after the report, the notes and the plan are written, so that whoever reloads on it
  // finds them all.
  notifyProjectChanged();
  const reportPath = benchmarkFilePath(name, TEARDOWN_REPORT_FILE);
  const lines = [`拆书完成，已写入 ${reportPath}。`, notes && `逐章速记：${notes}`, describeQuoteCheck(quotes)];
  ctx.adapter.notify.info(lines.filter(Boolean).join("\n"));
  // The follow-up steps come last: whatever the author answers there, the report and its
  // companions are already on disk.
  await backfillTopicReason(ctx, project, { bookTitle: name, sourceLabel: "深度拆书", ...reportVerdictEvidence(text) });
  await offerOpeningTemplate(ctx, project, name, text);
}
