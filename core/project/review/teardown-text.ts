/** The small forms that the teardown reports of published books are made of. */

import { replaceForbiddenCharacters } from "../../text/file-name-characters.ts";
import { normalizeNewlines } from "../../text/lines.ts";
import { headingSpans } from "../../text/markdown-sections.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { removeSections } from "../../text/section-edits.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import { cutToBytes } from "../../text/word-count.ts";
import { scoreOutOf } from "./report-reader.ts";
import { TEARDOWN_NOTE_OTHER_TAG, TEARDOWN_NOTE_TAGS } from "./report-terms.ts";

export const PREVIEW_SCORE_MAX = 5;
const NAME_MAX_BYTES = 200;
const BULLET_LABEL_MAX_LENGTH = 24;

/** One thing that happens in a chapter, with the part it plays there. */
export interface TaggedPoint {
  /** As written, so that a gap in the numbers shows. */
  no: number;
  tag: string;
  text: string;
}

/** A name that becomes a folder or a file of its own. */
export function sanitizeBenchmarkName(text: string): string {
  const allowed = collapseBlanks(replaceForbiddenCharacters(collapseBlanks(text), ""));
  // A leading dot would hide the file.
  const visible = cutToBytes(allowed.replace(/^[ .]+/, ""), NAME_MAX_BYTES);
  return trimEndOf(visible, " .") || "未命名对标书";
}

/** Takes the numbered points out of the lines of a chapter note. */
export function parseTaggedPoints(lines: readonly string[]): { points: TaggedPoint[]; rest: string[] } {
  const points: TaggedPoint[] = [];
  const rest: string[] = [];
  for (const line of lines) {
    const [marker, no] = /^(?:[-*]\s*)?(\d{1,2})\s*[.、)．]/.exec(line.trim()) ?? [];
    if (marker === undefined) {
      rest.push(line);
      continue;
    }
    const point = readTag(line.trim().slice(marker.length).trim());
    if (point.text) points.push({ no: Number(no), ...point });
  }
  return { points, rest };
}

function readTag(text: string): { tag: string; text: string } {
  const [bracket = "", name = ""] = /^〔([^〕]{1,8})〕/.exec(text) ?? [];
  const tag = name.trim();
  return {
    tag: TEARDOWN_NOTE_TAGS.includes(tag) ? tag : TEARDOWN_NOTE_OTHER_TAG,
    text: text.slice(bracket.length).trim(),
  };
}

/** The N of the first 第N章. */
export function chapterNumberIn(text: string): number | undefined {
  const number = /第\s*(\d{1,4})\s*章/.exec(text)?.[1];
  return number === undefined ? undefined : Number(number);
}

export function isFivePointScore(text: string): boolean {
  return scoreOutOf(text, PREVIEW_SCORE_MAX) > 0;
}

/** A bullet line with a label, which may stand in the middle of prose and be longer than that of a document's field. */
export function bulletField(line: string): { label: string; value: string } | null {
  const text = line.trim();
  const colon = text.search(/[：:]/);
  if (colon < 0 || !/^[-*]/.test(text)) return null;
  const label = text.slice(1, colon).trim();
  if (!label || label.length > BULLET_LABEL_MAX_LENGTH) return null;
  return { label, value: text.slice(colon + 1).trim() };
}

/** The value of the first such line; "" when there is none. */
export function bulletFieldValue(text: string, label: string): string {
  for (const line of normalizeNewlines(text).split("\n")) {
    const field = bulletField(line);
    if (field?.label === label) return field.value;
  }
  return "";
}

export function removeSection(text: string, title: string): string {
  const plain = normalizeNewlines(text);
  const sections = headingSpans(plain).filter(({ heading }) => heading === title);
  return removeSections(plain, sections)
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

export function ensureTitleHeading(text: string, title: string): string {
  const trimmed = text.trim();
  return /^#[ \t]/.test(trimmed) ? trimmed : `# ${title}\n\n${trimmed}`;
}
