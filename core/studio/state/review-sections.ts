/** What the reviews by a model say of the chapters and plans, as far as it still holds. */
import type { Project } from "../../../src/platform/book/project.ts";
import { staleReviewIssueLabel } from "../../checks/dismissed-issues.ts";
import { knownNames } from "../../checks/names/known-names.ts";
import { parseContractReview, validateContractReview } from "../../project/review/contract-report.ts";
import {
  parseOutlineReview,
  parseSynopsisReview,
  validateOutlineReview,
  validateSynopsisReview,
} from "../../project/review/plan-reports.ts";
import { createQuoteSearch } from "../../project/review/quote-search.ts";
import { scoreOutOfTen } from "../../project/review/report-reader.ts";
import {
  isLocalRuleIssue,
  localRuleReplacement,
  normalizeSeverity,
  reviewIssueId,
} from "../../project/review/review-issues.ts";
import { pauseWhenDue } from "../../text/long-work.ts";
import type {
  ContractReviewState,
  OutlineReviewState,
  PlanReviewState,
  ReviewIssueState,
  ReviewSeverity,
  ReviewState,
} from "../state-protocol.ts";
import type { BookChapters } from "./chapter-files.ts";
import { countFindings, noFindings, weightiest } from "./findings.ts";

/**
 * Gravest first: `weightiest` fills its quota in this order, and `reviewState` lists a chapter's
 * issues by it.
 */
const SEVERITIES: readonly ReviewSeverity[] = ["high", "medium", "low"];

/** A report can quote a chapter four thousand times: places are looked up once for each text. */
const quoteSearches = new WeakMap<Project, ReturnType<typeof createQuoteSearch>>();

/**
 * One search for each project object, shared by `locateQuotes` and `reviewState`. A project that
 * is loaded as a new object starts with a new search, and the weak map lets the old one go with
 * its project.
 */
function quoteSearchOf(project: Project): ReturnType<typeof createQuoteSearch> {
  const search = quoteSearches.get(project) ?? createQuoteSearch();
  quoteSearches.set(project, search);
  return search;
}

/** In slices: a report on thousands of chapters quotes each of them. Afterwards `reviewState` has the places at hand. */
export async function locateQuotes(project: Project, { files }: BookChapters): Promise<void> {
  const search = quoteSearchOf(project);
  for (const { index, issues } of project.review) {
    await pauseWhenDue();
    // The result is thrown away: the call is made for what the search remembers. `reviewState`
    // must ask with the same index, text and untrimmed quote to profit from it.
    for (const { quote } of issues) search(index, files.get(index)?.content ?? "", quote);
  }
}

export const noReview = (): ReviewState => {
  const { issues: chapters, ...counts } = noFindings("high", "medium", "low");
  return { chapters, ...counts };
};

/**
 * Works without `locateQuotes` too, but then looks up all the quotes in one stretch. Issues are
 * first gathered for each chapter, then the weightiest of the whole book are chosen, and last they
 * are handed back to their chapters.
 */
export function reviewState(project: Project, { files }: BookChapters, dismissed: ReadonlySet<string>): ReviewState {
  const search = quoteSearchOf(project);
  const labels = new Map<string, string>();
  const known = new Set(knownNames(project));
  const reviewed = project.review.map(({ index, title, id, issues }) => {
    const file = files.get(index);
    const open = issues.flatMap((issue): ReviewIssueState[] => {
      const issueId = reviewIssueId(index, issue);
      // Before the dismissed ones are sorted out, because the ignored list at the end takes its
      // labels from here.
      labels.set(issueId, `第${index}章「${issue.title}」`);
      const location = search(index, file?.content ?? "", issue.quote);
      const isRule = isLocalRuleIssue(issue);
      // Trimmed for the comparison with the known names only; the search above gets the quote as
      // it stands. A rule's issue with an empty quote can't be looked for, so it stays open.
      const quote = issue.quote.trim();
      // A rule finds the same again while it is there: what it quoted was mended, or has turned out to be a name.
      if (dismissed.has(issueId) || (isRule && quote && (!location || known.has(quote)))) return [];
      const { extra: _, severity, ...fields } = issue;
      // Undefined where the rule offers no replacement. Spreading that adds nothing, so
      // `replaceFrom` and `replaceTo` are then absent and not empty.
      const replacement = localRuleReplacement(issue);
      return [
        {
          id: issueId,
          chapter: index,
          ...fields,
          severity: normalizeSeverity(severity),
          source: isRule ? "rule" : "ai",
          location,
          ...(replacement && { replaceFrom: replacement.from, replaceTo: replacement.to }),
        },
      ];
    });
    // Stale only when both ids are known and differ: the report was on `a`, and the file at this
    // index is now `b`. Without a file or without an id nothing can be said, and it counts as
    // current.
    return { index, title, id, stale: Boolean(id && file?.id && file.id !== id), issues: open };
  });
  const all = reviewed.flatMap(({ issues }) => issues);
  // The limit holds for the book as a whole and not for each chapter. The set goes by identity, so
  // the chapters below must filter these same objects and no copies.
  const sent = new Set(weightiest(all, ({ severity }) => severity, SEVERITIES));
  return {
    chapters: reviewed.flatMap(({ issues, ...chapter }) => {
      // Grouped by severity within the chapter, keeping the report's order inside each group.
      const shown = SEVERITIES.flatMap((severity) => issues.filter((issue) => issue.severity === severity)).filter(
        (issue) => sent.has(issue),
      );
      // `total` counts the open issues, `issues` holds those that are sent: with 5 open and 2 sent
      // the page gets 5 and a list of 2. A chapter with none sent is left out, though its issues
      // still count in the totals of the book.
      return shown.length > 0 ? [{ ...chapter, total: issues.length, issues: shown }] : [];
    }),
    ...countFindings(
      all.map(({ severity }) => severity),
      SEVERITIES,
    ),
    ignored: project.meta.ignoredIssues
      .filter((id) => id.startsWith("health:"))
      .map((id) => ({ id, label: labels.get(id) ?? staleReviewIssueLabel(id) })),
  };
}

export const NO_PLAN_REVIEW: PlanReviewState = {
  hasReport: false,
  verdict: "",
  summary: "",
  dimensions: [],
  priorities: [],
};

/** A report that breaks its form may have been half edited away: nothing of it is shown as a judgement. */
function soundReport<Review>(
  text: string,
  parse: (text: string) => Review | undefined,
  validate: (text: string) => string[],
): Review | undefined {
  // A blank text isn't even validated, and a single complaint of the validator is enough to leave
  // the report out.
  return text.trim() && validate(text).length === 0 ? parse(text) : undefined;
}

function planReview(review: {
  verdict: string;
  summary: string;
  dimensions: readonly { name: string; score: string; problem: string; advice: string }[];
  priorities: readonly string[];
}): PlanReviewState {
  // Lines that are blank after trimming are dropped from the priorities: `["伏笔", " "]` leaves one.
  return {
    hasReport: true,
    verdict: review.verdict.trim(),
    summary: review.summary.trim(),
    dimensions: review.dimensions.map(({ name, score, problem, advice }) => ({
      name: name.trim(),
      score: scoreOutOfTen(score),
      problem: problem.trim(),
      advice: advice.trim(),
    })),
    priorities: review.priorities.map((line) => line.trim()).filter(Boolean),
  };
}

export function contractReviewState({ rawDocs }: Project): ContractReviewState {
  const review = soundReport(rawDocs.contractReview, parseContractReview, validateContractReview);
  // A missing report and an unsound one look alike to the page: `hasReport` is false for both.
  if (!review) return { ...NO_PLAN_REVIEW, vetoes: [] };
  const vetoes = review.vetoes.map(({ name, hit, basis }) => ({
    name: name.trim(),
    hit: hit.trim(),
    basis: basis.trim(),
  }));
  return { ...planReview(review), vetoes };
}

export function outlineReviewState({ rawDocs }: Project): OutlineReviewState {
  const review = soundReport(rawDocs.outlineReview, parseOutlineReview, validateOutlineReview);
  if (!review) return { ...NO_PLAN_REVIEW, volumeNotes: [] };
  const volumeNotes = review.volumeNotes.map(({ name, problem, advice }) => ({
    name: name.trim(),
    problem: problem.trim(),
    advice: advice.trim(),
  }));
  return { ...planReview(review), volumeNotes };
}

export function synopsisReviewState({ rawDocs }: Project): PlanReviewState {
  const review = soundReport(rawDocs.synopsisReview, parseSynopsisReview, validateSynopsisReview);
  // The shared constant itself, not a copy, so callers must leave it unchanged.
  return review ? planReview(review) : NO_PLAN_REVIEW;
}
