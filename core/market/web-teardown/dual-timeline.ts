/** When a secret happens, when the reader learns it and when a character does: the gaps are what keeps people reading. */

import { splitLines } from "../../text/lines.ts";
import { listItem } from "../../text/list-marks.ts";
import { type TableCell, withListedRows, withoutTables } from "../../text/reply-tables.ts";
import { reportLines, sectionText, TEARDOWN_SECTIONS } from "./report-sections.ts";

export interface DualTimelineRow {
  secret: string;
  /** When it really happens in the story. */
  actual: string;
  /** When the text tells the reader. */
  reader: string;
  character: string;
  effect: string;
}

const LABEL_RE = /^(?:秘密|效果|实际发生|实际|读者|角色(?:（[^（）]{0,8}）)?)/;

export function parseDualTimeline(report: string): DualTimelineRow[] {
  const section = withoutTables(sectionText(reportLines(report), TEARDOWN_SECTIONS.timeline), tabledRow, hasSecrets);
  return splitLines(section).flatMap((line) => {
    const text = listItem(line) ?? line;
    if (!/[｜|]/.test(text)) return [];
    const [secret = "", actual = "", reader = "", character = "", effect = ""] = text.split(/[｜|]/).map(withoutLabel);
    return secret ? [{ secret, actual, reader, character, effect }] : [];
  });
}

const COLUMNS = ["秘密", "实际", "读者", "角色", "效果"];
const hasSecrets = (head: readonly string[]) => head.some((label) => label.includes("秘密"));
const tabledRow = (row: readonly TableCell[]) => {
  const cells = COLUMNS.map((name) => `${name}：${row.find(({ label }) => label.includes(name))?.value ?? ""}`);
  return [`- ${cells.join("｜")}`];
};

/** The panel and the materials show no tables. */
export function withoutReportTables(report: string): string {
  return withListedRows(withoutTables(report, tabledRow, hasSecrets));
}

function withoutLabel(field: string): string {
  return field
    .trim()
    .replace(LABEL_RE, "")
    .trim()
    .replace(/^[：:]/, "")
    .trim();
}
