/** Proofreads a chapter's text by fixed rules: the same text always gets the same findings, and no model is asked. */
import { normalizeNewlines } from "../../../core/text/lines.ts";
import { lineStarts, positionAt } from "../../../core/text/positions.ts";
import { findAuthorNotes } from "./rules/author-notes.ts";
import { findStrayBlanks } from "./rules/blanks.ts";
import type { ProofFinding, ProofRule, ProofSeverity } from "./rules/finding.ts";
import { findMarkdown } from "./rules/markdown-marks.ts";
import { findDashes, findDoubledMarks, findEllipses, findHalfWidthMarks } from "./rules/marks.ts";
import { findStraightQuotes } from "./rules/quotes.ts";
import { findTypos } from "./rules/typos.ts";

export const PROOF_RULE_LABELS: Readonly<Record<ProofRule, string>> = {
  punctWidth: "半角标点",
  ellipsis: "省略号",
  dash: "破折号",
  quoteWidth: "英文直引号",
  cjkSpace: "多余空格",
  dupPunct: "重复标点",
  typo: "常见错别字",
  markdown: "Markdown 残留",
  authorNote: "作者附言",
  platformLength: "章节字数",
  platformTitle: "章节号",
};

export interface ProofIssue {
  rule: ProofRule;
  severity: ProofSeverity;
  message: string;
  before: string;
  after: string;
  /** From 1. */
  line: number;
  fixable: boolean;
}

interface ProofreadOptions {
  skipMarkdown?: boolean;
}

const MARK_RULES = [findHalfWidthMarks, findEllipses, findDashes, findStraightQuotes];
const FURTHER_RULES = [findDoubledMarks, findTypos, findMarkdown, findAuthorNotes];

/** All positions and results are those of this form. */
function normalized(text: string): string {
  return normalizeNewlines(text.replace(/^\uFEFF/, ""));
}

/** The text as long as it was, with the marks that it will have: what is said of a place stays true of it. */
function withMarks(text: string, marks: readonly ProofFinding[]): string {
  let marked = "";
  let from = 0;
  for (const { start, end, replacement } of [...marks].sort((a, b) => a.start - b.start)) {
    if (!replacement || start < from) continue;
    marked += text.slice(from, start) + replacement.charAt(0).repeat(end - start);
    from = end;
  }
  return marked + text.slice(from);
}

/** In the order of the text, without fixes that would change what another one changes. */
function findingsIn(text: string, { skipMarkdown = false }: ProofreadOptions): ProofFinding[] {
  const marks = MARK_RULES.flatMap((find) => find(text));
  // Where two findings begin at one place and are equally long, the earlier rule counts.
  const findings = [
    ...marks,
    // Behind 他走了, a blank is in place until the mark is a wide one.
    ...findStrayBlanks(withMarks(text, marks)),
    ...FURTHER_RULES.flatMap((find) => (skipMarkdown && find === findMarkdown ? [] : find(text))),
  ];
  findings.sort((a, b) => a.start - b.start || b.end - a.end);
  let fixedUntil = 0;
  return findings.filter(({ start, end, replacement }) => {
    if (replacement === undefined) return true;
    if (start < fixedUntil) return false;
    fixedUntil = end;
    return true;
  });
}

/** How many findings each rule has, and how many can be fixed: all that is known of a chapter until somebody looks at it. */
export interface ProofCounts {
  byRule: ReadonlyMap<ProofRule, number>;
  issues: number;
  fixable: number;
}

export function countProofIssues(text: string): ProofCounts {
  const byRule = new Map<ProofRule, number>();
  const findings = findingsIn(normalized(text), {});
  for (const { rule } of findings) byRule.set(rule, (byRule.get(rule) ?? 0) + 1);
  const fixable = findings.filter(({ replacement }) => replacement !== undefined).length;
  return { byRule, issues: findings.length, fixable };
}

export interface ProofreadResult {
  issues: ProofIssue[];
  /** With every fix, and with LF line endings. */
  fixed: string;
  fixCount: number;
}

export function proofreadText(text: string, options: ProofreadOptions = {}): ProofreadResult {
  const source = normalized(text);
  const starts = lineStarts(source);
  let fixed = "";
  let from = 0;
  let fixCount = 0;
  const issues = findingsIn(source, options).map(({ rule, severity, message, start, end, replacement }): ProofIssue => {
    const fixable = replacement !== undefined;
    if (fixable) {
      fixed += source.slice(from, start) + replacement;
      from = end;
      fixCount++;
    }
    const line = positionAt(starts, start).line + 1;
    return { rule, severity, message, before: source.slice(start, end), after: replacement ?? "", line, fixable };
  });
  return { issues, fixed: fixed + source.slice(from), fixCount };
}
