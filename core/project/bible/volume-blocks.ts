/**
 * The blocks that divide the story line's main part, usually one per volume, each below a line "**【第1卷：入城】**". A
 * revision may return only the blocks that it changed.
 */

import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import { isLeftAsIs, isToldGone } from "../../text/left-as-is.ts";
import { lettersOf } from "../../text/letters.ts";
import { detectLineEnding, lineSpans, normalizeNewlines } from "../../text/lines.ts";

export interface BoldLabelBlock {
  label: string;
  body: string;
  headerStart: number;
  /** Just after the line break of the header line. */
  bodyStart: number;
  /** Where the next header starts, or the end of the text. */
  bodyEnd: number;
}

const HEADER_START = "**【";
const HEADER_END = "】**";

export function findBoldLabelBlocks(text: string): BoldLabelBlock[] {
  const headers = lineSpans(text).flatMap(({ start, end, next }) => {
    const label = headerLabel(text.slice(start, end));
    return label === null ? [] : { label, headerStart: start, bodyStart: next };
  });
  return headers.map((header, i) => {
    const bodyEnd = headers[i + 1]?.headerStart ?? text.length;
    return { ...header, bodyEnd, body: text.slice(header.bodyStart, bodyEnd).trim() };
  });
}

function headerLabel(line: string): string | null {
  const header = line.trimEnd();
  if (!header.startsWith(HEADER_START) || !header.endsWith(HEADER_END)) return null;
  const label = header.slice(HEADER_START.length, -HEADER_END.length).trim();
  return label && !label.includes(HEADER_END) ? label : null;
}

/** Labels that differ only in blanks, letter case, marks or numerals mean the same block: 第二卷 无字碑 is 第2卷：无字碑. */
export function blockKey(label: string): string {
  const { number, title } = readBlockLabel(label);
  return number === undefined ? title : `${number} ${title}`;
}

const VOLUME_LABEL_RE = new RegExp(`^第\\s?(${NUMERAL_PATTERN})\\s?卷(.*)$`, "s");

/** Its volume's number, if it has one, and the letters of what it is called. */
export function readBlockLabel(label: string): { number?: number; title: string } {
  const [, digits = "", name = label] = VOLUME_LABEL_RE.exec(label.trim()) ?? [];
  const title = lettersOf(name).toLowerCase();
  const number = parseChineseNumber(digits);
  return number === null ? { title: title || name.trim() } : { number, title };
}

/**
 * The current text with the revised blocks in place of its own, and new ones where their numbers say, or at the end. Null when the
 * current text is not divided, or the revision has no block: then a merge by block means nothing.
 */
export function mergeBoldLabelBlocks(
  current: string,
  revised: string,
  textOf = (_own: BoldLabelBlock, next: string): string => next,
): string | null {
  const currentBlocks = findBoldLabelBlocks(current);
  const revisedBlocks = findBoldLabelBlocks(revised);
  if (currentBlocks.length < 2 || revisedBlocks.length === 0) return null;

  const ending = detectLineEnding(current);
  const withEnding = (text: string) => normalizeNewlines(text).replaceAll("\n", ending);
  const revisions = new Map<string, { label: string; body: string }>();
  for (const { label, body } of revisedBlocks) {
    const key = blockKey(label);
    if (!revisions.has(key)) revisions.set(key, { label, body: withEnding(body) });
  }
  // A header alone says nothing about its block.
  for (const [key, { body }] of revisions) if (!body || isLeftAsIs(body) || isToldGone(body)) revisions.delete(key);

  const own = new Set(currentBlocks.map(({ label }) => blockKey(label)));
  const added = [...revisions].flatMap(([key, revision]) => (own.has(key) ? [] : revision));
  const written = ({ label, body }: { label: string; body: string }) => `**【${label}】**${ending}${ending}${body}`;
  let merged = "";
  let position = 0;
  for (const block of currentBlocks) {
    const before = added.filter(({ label }) => standsBefore(label, block.label));
    if (before.length > 0) {
      merged += current.slice(position, block.headerStart);
      position = block.headerStart;
      for (const revision of before) {
        merged += written(revision) + ending + ending;
        added.splice(added.indexOf(revision), 1);
      }
    }
    const key = blockKey(block.label);
    const revision = revisions.get(key);
    revisions.delete(key);
    if (!revision || normalizeNewlines(revision.body) === normalizeNewlines(block.body)) continue;
    merged +=
      current.slice(position, block.bodyStart) + inPlaceOf(block, textOf(block, revision.body), current, ending);
    position = block.bodyEnd;
  }
  merged += current.slice(position);
  return added.length === 0 ? merged : [merged.trimEnd(), ...added.map(written)].join(ending + ending);
}

function standsBefore(added: string, own: string): boolean {
  const [{ number: next }, { number }] = [readBlockLabel(added), readBlockLabel(own)];
  return next !== undefined && number !== undefined && next <= number;
}

/** Keeps the white space around the old body. An empty block may have none, and a header must stay alone on its line. */
function inPlaceOf(block: BoldLabelBlock, body: string, text: string, ending: string): string {
  const old = text.slice(block.bodyStart, block.bodyEnd);
  if (block.body) return old.slice(0, old.length - old.trimStart().length) + body + old.slice(old.trimEnd().length);
  const lead = /[\r\n]$/.test(text.slice(0, block.bodyStart)) ? ending : ending + ending;
  return lead + body + (block.bodyEnd < text.length ? ending + ending : "");
}
