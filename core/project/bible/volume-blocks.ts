/**
 * The blocks that divide the story line's main part, usually one per volume, each below a line "**【第1卷：入城】**". A
 * revision may return only the blocks that it changed.
 */

import { isLeftAsIs } from "../../text/left-as-is.ts";
import { detectLineEnding, lineSpans, normalizeNewlines, splitLines } from "../../text/lines.ts";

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

/** Labels that differ only in blanks, letter case or the width of the colon mean the same block. */
function normalizeBlockLabel(label: string): string {
  return label.replace(/\s+/g, "").replaceAll("：", ":").toLowerCase();
}

/** The revised text with its blocks below the labels of the current one: some models make headings or bold lines of these. */
export function withBlockLabels(current: string, revised: string): string {
  const labels = new Map(findBoldLabelBlocks(current).map(({ label }) => [normalizeBlockLabel(label), label]));
  const plain = (line: string) => {
    const label = /^\s*(?:#|\*\*|【)/.test(line) && labels.get(normalizeBlockLabel(line.replace(/[#*【】]/g, "")));
    return label ? `${HEADER_START}${label}${HEADER_END}` : line;
  };
  return labels.size > 0 ? splitLines(revised).map(plain).join("\n") : revised;
}

/**
 * The current text with the revised blocks in place of its own, and new ones at the end. Null when the current text is
 * not divided, or the revision has no block: then a merge by block means nothing.
 */
export function mergeBoldLabelBlocks(current: string, revised: string): string | null {
  const currentBlocks = findBoldLabelBlocks(current);
  const revisedBlocks = findBoldLabelBlocks(revised);
  if (currentBlocks.length < 2 || revisedBlocks.length === 0) return null;

  const ending = detectLineEnding(current);
  const withEnding = (text: string) => normalizeNewlines(text).replaceAll("\n", ending);
  const revisions = new Map<string, { label: string; body: string }>();
  for (const { label, body } of revisedBlocks) {
    const key = normalizeBlockLabel(label);
    if (!revisions.has(key)) revisions.set(key, { label, body: withEnding(body) });
  }
  // A header alone says nothing about its block.
  for (const [key, { body }] of revisions) if (!body || isLeftAsIs(body)) revisions.delete(key);

  let merged = "";
  let position = 0;
  for (const block of currentBlocks) {
    const key = normalizeBlockLabel(block.label);
    const revision = revisions.get(key);
    if (!revision) continue;
    revisions.delete(key);
    if (normalizeNewlines(revision.body) === normalizeNewlines(block.body)) continue;
    merged += current.slice(position, block.bodyStart) + inPlaceOf(block, revision.body, current, ending);
    position = block.bodyEnd;
  }
  merged += current.slice(position);
  if (revisions.size === 0) return merged;
  const added = [...revisions.values()].map(({ label, body }) => `**【${label}】**${ending}${ending}${body}`);
  return [merged.trimEnd(), ...added].join(ending + ending);
}

/** Keeps the white space around the old body. An empty block may have none, and a header must stay alone on its line. */
function inPlaceOf(block: BoldLabelBlock, body: string, text: string, ending: string): string {
  const old = text.slice(block.bodyStart, block.bodyEnd);
  if (block.body) return old.slice(0, old.length - old.trimStart().length) + body + old.slice(old.trimEnd().length);
  const lead = /[\r\n]$/.test(text.slice(0, block.bodyStart)) ? ending : ending + ending;
  return lead + body + (block.bodyEnd < text.length ? ending + ending : "");
}
