/** Where the written book has left its outline or its source work, and what that would change in the outline. */
import type { Project } from "../../../src/platform/book/project.ts";
import { staleDeviationLabel } from "../../checks/dismissed-issues.ts";
import { deviationIssueId, deviationSeverity, parseDeviationReport } from "../../checks/reports/deviation-report.ts";
import { parseDriftReport } from "../../checks/reports/drift-report.ts";
import { readSyncProposals, SYNC_PROPOSAL_PREFIX } from "../../checks/reports/sync-proposals.ts";
import { parseChapterList } from "../../project/review/chapter-mentions.ts";
import { severityRank } from "../../project/review/review-issues.ts";
import type { DeviationIssueState, IgnoredIssue, MentionedChapter, StudioState } from "../state-protocol.ts";
import { findings } from "./findings.ts";

function mentioned(chapters: readonly number[], written: ReadonlySet<number>): MentionedChapter[] {
  return chapters.map((index) => ({ index, written: written.has(index) }));
}

/**
 * The ignored ids of all checks share one list in `meta`; the prefix picks out those of one check.
 * The label is made from the id alone, as the finding itself may be gone from its report.
 */
function ignoredOf({ meta }: Project, prefix: string, label: (id: string) => string): IgnoredIssue[] {
  return meta.ignoredIssues.filter((id) => id.startsWith(prefix)).map((id) => ({ id, label: label(id) }));
}

export function deviationState(
  project: Project,
  written: ReadonlySet<number>,
  dismissed: ReadonlySet<string>,
): StudioState["deviation"] {
  const text = project.rawDocs.canonDeviation;
  const labels = new Map<string, string>();
  // Fills `labels` as it goes, so it must run before `ignoredOf` asks for them below.
  const open = parseDeviationReport(text).issues.flatMap((issue): DeviationIssueState[] => {
    const severity = deviationSeverity(issue.verdict);
    // A verdict without a severity is no finding: it gets neither a place in the list nor a label.
    if (!severity) return [];
    const id = deviationIssueId(issue);
    const { event, verdict, evidence, advice, chaptersText } = issue;
    // Set before the dismissed ones are dropped, for it is just those that the ignored list has to
    // name.
    labels.set(id, `「${event}」`);
    if (dismissed.has(id)) return [];
    const chapters = mentioned(parseChapterList(chaptersText), written);
    return [{ id, event, verdict, severity, evidence, advice, chapters }];
  });
  // `findings` keeps the order it is given, so the sorting has to happen here. Issues of equal
  // rank stay in the order of the report.
  const gravestFirst = [...open].sort((a, b) => severityRank(a.severity) - severityRank(b.severity));
  return {
    ...findings(gravestFirst, ["high", "medium"]),
    ignored: ignoredOf(project, "deviation:", (id) => labels.get(id) ?? staleDeviationLabel(id)),
    hasReport: text.trim() !== "",
  };
}

export function outlineSyncState(
  project: Project,
  written: ReadonlySet<number>,
  dismissed: ReadonlySet<string>,
): StudioState["outlineSync"] {
  const { outlineDrift, canonDeviation } = project.rawDocs;
  const proposals = readSyncProposals(outlineDrift, canonDeviation);
  // Made from all proposals, dismissed ones included, so that an ignored id still finds its title.
  // An id that is no longer in either report falls back to a text saying so.
  const labels = new Map(
    proposals.map(({ id, source, title, kind }) => [
      id,
      source === "drift" ? `${title}（${kind}）` : `「${title}」（${kind}）`,
    ]),
  );
  // Only `chapters` goes to the page, each number with whether that chapter is written; the single
  // `chapter` is left out.
  const open = proposals
    .filter(({ id }) => !dismissed.has(id))
    .map(({ chapter: _, chapters, ...proposal }) => ({ ...proposal, chapters: mentioned(chapters, written) }));
  const { issues, ...counts } = findings(open, ["high", "medium", "info"]);
  // The log belongs to the project, and `reverse` works in place, so it is turned round on a copy.
  // `hasSignal` asks whether either report has text, even when no proposal could be read from it.
  return {
    proposals: issues,
    ...counts,
    ignored: ignoredOf(project, SYNC_PROPOSAL_PREFIX, (id) => labels.get(id) ?? `${id}（提案已不在报告中）`),
    hasSignal: outlineDrift.trim() !== "" || canonDeviation.trim() !== "",
    checkedThrough: parseDriftReport(outlineDrift).checkedThrough,
    history: [...(project.meta.outlineSyncLog ?? [])].reverse(),
  };
}
