/** What a red team holds against a text: 问题, 为什么, 怎么改, in one line or in a line each. */

import { splitLines } from "../../text/lines.ts";
import { listItem } from "../../text/list-marks.ts";
import { type InlineLabels, inlineLabelPairs } from "./reply-reading.ts";

export interface RedTeamIssue {
  problem: string;
  why: string;
  fix: string;
}

export type RedTeamVerdict = "pass" | "revise" | "rethink";
export const RED_TEAM_VERDICTS: readonly RedTeamVerdict[] = ["pass", "revise", "rethink"];

const PART_LABELS: InlineLabels<keyof RedTeamIssue> = [
  ["problem", /问题/],
  ["why", /为什么|原因/],
  ["fix", /怎么改|改法|建议/],
];

const WEIGHT_RE = /^(?:严重|级别|等级)[程性度]*\s*[：:]/;

interface WrittenIssue {
  issue: RedTeamIssue;
  /** What its heading says, and a line on how much it matters; "" without them. */
  note: string;
}

/**
 * Each heading begins an issue, and so does each problem where the one before it is told. A line without a label still
 * belongs to a problem of which nothing more has been said.
 */
export function readRedTeamIssues(text: string): WrittenIssue[] {
  const issues: WrittenIssue[] = [];
  let note = "";
  let open: WrittenIssue | undefined;
  for (const line of splitLines(text)) {
    const content = listItem(line) ?? line.trim();
    if (line.startsWith("#")) {
      note = line;
      open = undefined;
    } else if (WEIGHT_RE.test(content)) {
      if (open) open.note += content;
      else note += content;
    } else {
      const parts = inlineLabelPairs(content, PART_LABELS);
      const isTold = !open || Boolean(open.issue.why || open.issue.fix);
      if (isTold && !parts.some(({ isLabelled }) => isLabelled)) continue;
      for (const { field, value } of parts) {
        if (!open || (field === "problem" && (!note || open.issue.why || open.issue.fix))) {
          open = { issue: { problem: "", why: "", fix: "" }, note };
          issues.push(open);
        }
        open.issue[field] = [open.issue[field], value].filter(Boolean).join("；");
      }
    }
  }
  return issues;
}
