/** A long book can have findings by the ten thousand. The page gets the weightiest of them, and counts of all. */
import type { IssueOccurrence } from "../../project/review/issue-occurrence.ts";
import { FINDINGS_MAX, type FindingCounts } from "../state-protocol.ts";

/** A word may stand in every chapter. Its finding says how often; so many places are shown. */
const OCCURRENCES_MAX = 50;

/** `severities` begin with the gravest. */
export function countFindings<Severity extends string>(
  all: readonly Severity[],
  severities: readonly Severity[],
): FindingCounts<Severity> {
  const totals = Object.fromEntries(severities.map((severity) => [severity, 0])) as Record<Severity, number>;
  for (const severity of all) totals[severity]++;
  return { total: all.length, totals };
}

/** The gravest, in their own order. */
export function weightiest<Issue, Severity extends string>(
  issues: readonly Issue[],
  severityOf: (issue: Issue) => Severity,
  severities: readonly Severity[],
): Issue[] {
  if (issues.length <= FINDINGS_MAX) return [...issues];
  const bySeverity = severities.flatMap((severity) => issues.filter((issue) => severityOf(issue) === severity));
  const chosen = new Set(bySeverity.slice(0, FINDINGS_MAX));
  return issues.filter((issue) => chosen.has(issue));
}

export function findings<Severity extends string, Issue extends { severity: Severity }>(
  issues: readonly Issue[],
  severities: readonly Severity[],
): FindingCounts<Severity> & { issues: Issue[] } {
  const severityOf = ({ severity }: Issue) => severity;
  return {
    issues: weightiest(issues, severityOf, severities),
    ...countFindings(issues.map(severityOf), severities),
  };
}

export const noFindings = <Severity extends string>(...severities: Severity[]) => ({
  ...findings<Severity, never>([], severities),
  ignored: [],
});

/** One of each chapter first: the page offers to mend every chapter that it knows a place of. */
export function withFewerPlaces<Issue extends { occurrences: IssueOccurrence[] }>(issue: Issue): Issue {
  const { occurrences } = issue;
  if (occurrences.length <= OCCURRENCES_MAX) return issue;
  const chapters = new Set<number>();
  const [first, further]: [IssueOccurrence[], IssueOccurrence[]] = [[], []];
  for (const place of occurrences) {
    (chapters.has(place.chapter) ? further : first).push(place);
    chapters.add(place.chapter);
  }
  return { ...issue, occurrences: [...first, ...further].slice(0, OCCURRENCES_MAX) };
}
