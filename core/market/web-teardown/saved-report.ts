/** Teardown reports that were stored as materials, by their names and by what they say of themselves. */

import { splitLines } from "../../text/lines.ts";
import { extractTeardownGenre, mainGenre } from "./report-sections.ts";

export const TEARDOWN_REPORT_NAME_RE = /^拆书·《(.+)》\.md$/s;

const TITLE_LINE_RE = /^#\s*拆书灵感\s*[：:]\s*《([^》]*)》/;
const GENRE_FIELD = "题材：";
const OVERVIEW_FIELD = "榜单速览：";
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

/**
 * The book's main genre: what the list said of it, which stands in the quote below the heading, or else what the report
 * says. The overview of the list stands there, too, and speaks of other books.
 */
export function savedReportGenre(text: string): string {
  const lines = splitLines(text);
  const ofBook = lines.filter((line) => line.startsWith(">") && !line.includes(OVERVIEW_FIELD));
  const fields = ofBook.flatMap((line) => line.slice(1).trim().split(" · "));
  const listed = fields.find((field) => field.startsWith(GENRE_FIELD))?.slice(GENRE_FIELD.length) ?? "";
  return mainGenre(listed) || extractTeardownGenre(lines.filter((line) => !line.startsWith(">")).join("\n"));
}

function firstGroup(text: string, pattern: RegExp): string | undefined {
  for (const line of splitLines(text)) {
    const match = pattern.exec(line);
    if (match) return match[1];
  }
  return undefined;
}
