/**
 * The brief that research on a source work leaves in the materials: facts, one a line, which all later requests share.
 * The author may write it himself.
 */
import { parseJsonRecord } from "../text/json-record.ts";
import { splitLines } from "../text/lines.ts";
import { sectionTitle } from "../text/markdown-sections.ts";

export interface ResearchBrief {
  /** The source work that it was made for; "" when it doesn't say. */
  source: string;
  origin: "search" | "manual";
  /** ISO time; "" when unknown. */
  savedAt: string;
  brief: string;
}

export const RESEARCH_DOUBT_SECTION = "检索存疑";
const MIN_FACTS = 3;
const MARKER = "novel-research:";

/** Undefined for a blank text. */
export function parseResearchBrief(text: string): ResearchBrief | undefined {
  if (!text.trim()) return undefined;
  const marker = findMarker(text);
  const stored = marker ? (parseJsonRecord(marker.json) ?? {}) : {};
  const textOf = (member: unknown) => (typeof member === "string" ? member : "");
  return {
    source: textOf(stored.source).trim(),
    origin: stored.origin === "search" ? "search" : "manual",
    savedAt: textOf(stored.savedAt),
    brief: stripBriefPreamble(marker ? text.slice(marker.end) : text),
  };
}

/** The comment in which the program notes what a brief is about. */
function findMarker(text: string): { json: string; end: number } | undefined {
  for (let start = text.indexOf("<!--"); start >= 0; start = text.indexOf("<!--", start + 4)) {
    const end = text.indexOf("-->", start);
    if (end < 0) return undefined;
    const comment = text.slice(start + 4, end).trim();
    if (comment.startsWith(MARKER)) return { json: comment.slice(MARKER.length), end: end + 3 };
  }
  return undefined;
}

/** Without the title and the notes to the reader that stand above the facts. */
export function stripBriefPreamble(text: string): string {
  const lines = splitLines(text);
  const first = lines.findIndex((line) => line.trim() && !/^(?:>|#\s)/.test(line.trim()));
  return first < 0 ? "" : lines.slice(first).join("\n").trim();
}

/** Enough facts to write by. What research could not confirm is no fact. */
export function isResearchBriefUsable(brief: string): boolean {
  let facts = 0;
  let inDoubt = false;
  for (const line of splitLines(brief)) {
    const written = line.trim();
    const title = sectionTitle(written);
    if (title !== null) inDoubt = title === RESEARCH_DOUBT_SECTION;
    else if (!inDoubt && /^-\s+\S/.test(written) && !/^-\s+条目\s*[：:]/.test(written)) facts++;
  }
  return facts >= MIN_FACTS;
}
