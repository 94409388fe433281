/** Looks through the mechanics of a chapter's prose, without a model. Every limit is the author's. */
import type { ChapterText } from "../../project/knowledge/leak-check.ts";
import type { LintIssue } from "../../project/review/check-issue.ts";
import { lineStarts, positionAt } from "../../text/positions.ts";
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
export function runStyleLint({ index, content }: ChapterText, options: LintOptions): LintIssue[] {
  if (!content.trim()) return [];
  const prose = readProse(content);
  const wholeChapter = { start: 0, end: prose.lines[0]?.end ?? 0 };
  let starts: number[] | undefined;
  return RULES.flatMap(({ id, severity, run }) =>
    run(prose, options).map(({ span: { start, end } = wholeChapter, message }): LintIssue => {
      starts ??= lineStarts(content);
      const { line, character } = positionAt(starts, start);
      const occurrences = [{ chapter: index, line, character, length: Math.max(1, end - start) }];
      return { id: `lint:${id}:${index}:${line}:${character}`, rule: id, severity, message, occurrences };
    }),
  );
}

export function filterLintIssues(issues: readonly LintIssue[], ignored: readonly string[]): LintIssue[] {
  return openIssues(issues, ignored, ({ rule }) => rule);
}
