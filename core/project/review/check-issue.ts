/** What a check found in the written book. The id is the same in every run: the author dismisses a finding by it. */

import type { IssueOccurrence } from "./issue-occurrence.ts";

export interface CheckIssue {
  id: string;
  severity: string;
  message: string;
  occurrences: IssueOccurrence[];
}

/** A slip of the pen, a rhythm or a share that is off. */
export interface LintIssue extends CheckIssue {
  severity: "warning" | "info";
  rule: string;
}

/** Text that no reader should see: repeated, cut off, or the model speaking about itself. */
export interface DegenerationIssue extends CheckIssue {
  severity: "blocking" | "advisory";
  kind: "repeatSentence" | "repeatLine" | "truncated" | "placeholder" | "refusal" | "meta" | "engineering";
  quote: string;
}

/** A phrase that gives a machine away. Some are mended on the spot, others the author has to judge. */
export interface PhraseIssue extends CheckIssue {
  severity: "blocking" | "advisory";
  rule: string;
  review: "mechanical" | "semantic";
  advice: string;
  quote: string;
}

/** A name written in two ways, or a dead character who acts. */
export interface ConsistencyIssue extends CheckIssue {
  severity: "warning" | "info";
  kind: "drift" | "resurrection";
  title: string;
  entity: string;
}

/** A word of the author's lists, with all its places in the book. */
export interface TermIssue extends Omit<CheckIssue, "severity"> {
  level: "error" | "warn";
  title: string;
}

/** Belongs to the outline, so it names a chapter and no place in its text. */
export interface PacingIssue extends Omit<CheckIssue, "occurrences"> {
  severity: "warning" | "info";
  rule: "climaxRun" | "noLowland" | "lowlandGap";
  chapter: number;
}
