/** Looks through the mechanics of a chapter's prose, without a model. Every limit is the author's. */
import type { LintIssue } from "../../project/review/check-issue.ts";
import { type ChapterText, occurrenceAt } from "../../project/review/issue-occurrence.ts";
import { adverbDensity, dialogueRatio, ellipsisDensity, exclaimDensity, wordCountOver } from "./density-rules.ts";
import { openIssues } from "./issue-order.ts";
import type { LintOptions } from "./lint-options.ts";
import { type LintRule, readProse } from "./lint-rule.ts";
import { pairing, repetition } from "./mark-rules.ts";
import { longParagraph, longRun, longSentence, monotoneRun } from "./sentence-rules.ts";

const RULES: readonly LintRule[] = [
  pairing,
  repetition,
  adverbDensity,
  exclaimDensity,
  ellipsisDensity,
  longSentence,
  longRun,
  monotoneRun,
  longParagraph,
  dialogueRatio,
  wordCountOver,
];

/** In the order of the rules. */
export function runStyleLint(chapter: ChapterText, options: LintOptions): LintIssue[] {
  const { index, content } = chapter;
  // Shares and densities say nothing about a blank chapter, so no rule gets to see one.
  if (!content.trim()) return [];
  const prose = readProse(content);
  // Findings without a span concern the chapter as a whole and are shown at its first line.
  const wholeChapter = { start: 0, end: prose.lines[0]?.end ?? 0 };
  return RULES.flatMap(({ id, severity, run }) =>
    run(prose, options).map(({ span: { start, end } = wholeChapter, message }): LintIssue => {
      // At least one character is marked, even when the chapter begins with an empty line and the
      // span has no length.
      const place = occurrenceAt(chapter, start, Math.max(1, end - start));
      // Made of rule, chapter and place, so the same text gives the same ids on each run, while an
      // edit that moves the passage gives it a new one.
      const ownId = `lint:${id}:${index}:${place.line}:${place.character}`;
      return { id: ownId, rule: id, severity, message, occurrences: [place] };
    }),
  );
}

export function filterLintIssues(issues: readonly LintIssue[], ignored: readonly string[]): LintIssue[] {
  return openIssues(issues, ignored, ({ rule }) => rule);
}
