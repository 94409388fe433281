/** Teardown reports that were stored as materials, by their names and by what they say of themselves. */

import { splitLines } from "../../text/lines.ts";

export const TEARDOWN_REPORT_NAME_RE = /^拆书·《(.+)》\.md$/s;

const TITLE_LINE_RE = /^#\s*拆书灵感\s*[：:]\s*《([^》]*)》/;
const DATE_LINE_RE = /^>\s*(\d{4}-\d{2}-\d{2})/;

/** The title in the heading: a file name lacks the characters that a device refuses. */
export function savedReportTitle(fileName: string, text: string): string {
  const written = firstGroup(text, TITLE_LINE_RE)?.trim();
  return written || (TEARDOWN_REPORT_NAME_RE.exec(fileName)?.[1]?.trim() ?? "");
}

/** YYYY-MM-DD; "" for a report that doesn't say when it was made. */
export function savedReportDate(text: string): string {
  return firstGroup(text, DATE_LINE_RE) ?? "";
}

function firstGroup(text: string, pattern: RegExp): string | undefined {
  for (const line of splitLines(text)) {
    const match = pattern.exec(line);
    if (match) return match[1];
  }
  return undefined;
}
