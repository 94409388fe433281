/** The findings that the author has not dismissed, in the order in which he reads the book. */
import type { CheckIssue } from "../../project/review/check-issue.ts";

export function openIssues<Issue extends CheckIssue>(
  issues: readonly Issue[],
  ignored: readonly string[],
  kindOf: (issue: Issue) => string,
): Issue[] {
  const dismissed = new Set(ignored);
  return issues.filter(({ id }) => !dismissed.has(id)).sort((a, b) => byPlace(a, b) || compare(kindOf(a), kindOf(b)));
}

function byPlace({ occurrences: [a] }: CheckIssue, { occurrences: [b] }: CheckIssue): number {
  if (!a || !b) return 0;
  return a.chapter - b.chapter || a.line - b.line || a.character - b.character;
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);
