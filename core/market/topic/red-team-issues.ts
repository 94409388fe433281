/** What a red team holds against a text: 问题, 为什么, 怎么改, in one line or in a line each. */

import { splitLines } from "../../text/lines.ts";
import { listItem } from "../../text/list-marks.ts";
import { labelledLine, splitSemicolons } from "./reply-reading.ts";

export interface RedTeamIssue {
  problem: string;
  why: string;
  fix: string;
}

export type RedTeamVerdict = "pass" | "revise" | "rethink";
export const RED_TEAM_VERDICTS: readonly RedTeamVerdict[] = ["pass", "revise", "rethink"];

const PART_LABELS: readonly (readonly [keyof RedTeamIssue, RegExp])[] = [
  ["problem", /问题/],
  ["why", /为什么|原因/],
  ["fix", /怎么改|改法|建议/],
];
/** "问题 12" is one; a sentence that happens to hold the word and a colon is none. */
const LABEL_MAX_LENGTH = 8;

/** A problem opens the next issue. Pieces without a label belong to the part before them. */
export function readRedTeamIssues(text: string): RedTeamIssue[] {
  const issues: RedTeamIssue[] = [];
  let open: keyof RedTeamIssue | undefined;
  for (const line of splitLines(text)) {
    if (line.startsWith("#")) {
      open = undefined;
      continue;
    }
    // "1. 对手太弱；为什么：…" needs no word for what it is.
    const content = (listItem(line) ?? line.trim()).replace(/^([^：:；;]+)[：:；;]\s?(?=为什么[：:])/, "问题：$1；");
    for (const [at, piece] of splitSemicolons(content).entries()) {
      const pair = labelledLine(piece);
      const label = pair && pair.label.length <= LABEL_MAX_LENGTH ? pair.label : "";
      const part = PART_LABELS.find(([, words]) => words.test(label))?.[0];
      if (pair && part) {
        if (part === "problem" || issues.length === 0) issues.push({ problem: "", why: "", fix: "" });
        open = part;
        addTo(issues, part, pair.value);
      } else if (open && at > 0) addTo(issues, open, piece);
    }
  }
  return issues.filter(({ problem, why, fix }) => problem || why || fix);
}

function addTo(issues: readonly RedTeamIssue[], part: keyof RedTeamIssue, text: string): void {
  const issue = issues.at(-1);
  if (issue) issue[part] = [issue[part], text].filter(Boolean).join("；");
}
