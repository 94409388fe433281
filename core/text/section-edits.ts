/**
 * Changes to one "## " section of a document that leave every other byte of it alone: the author's blank lines, the
 * line endings and whatever no parser understands.
 */

import { detectLineEnding, type LineEnding, normalizeNewlines } from "./lines.ts";
import type { SectionSpan } from "./markdown-sections.ts";

/** What stands under the heading, trimmed. */
export function sectionBody(text: string, section: SectionSpan): string {
  return text.slice(section.headingEnd, section.end).trim();
}

/** Puts another text under the heading; the heading line and the blank lines around the text stay. */
export function replaceSectionBody(text: string, section: SectionSpan, body: string): string {
  const ending = detectLineEnding(text);
  const before = text.slice(0, section.headingEnd);
  const after = text.slice(section.end);
  const old = text.slice(section.headingEnd, section.end);
  if (saysTheSame(old, body)) return text;
  const written = withLineEnding(body.slice(firstLineStart(body)).trimEnd(), ending);
  if (!written) return before + ending + (after && ending) + after;
  if (!old.trim()) return before + ending + ending + written + ending + (after && ending) + after;
  return before + old.slice(0, firstLineStart(old)) + written + blankLinesAfter(old) + after;
}

/** Puts another section in the place of one. */
export function replaceSection(text: string, section: SectionSpan, block: string): string {
  const old = text.slice(section.start, section.end);
  if (saysTheSame(old, block)) return text;
  const written = withLineEnding(block.trim(), detectLineEnding(text));
  return text.slice(0, section.start) + written + blankLinesAfter(old) + text.slice(section.end);
}

/** Adds a section where another one starts, or at the end of the text. */
export function insertSection(text: string, at: number, block: string): string {
  const ending = detectLineEnding(text);
  const written = appendBlock(text.slice(0, at), withLineEnding(block.trim(), ending), ending);
  const after = text.slice(at);
  return after ? appendBlock(written, after, ending) : written + ending;
}

/** Puts a block behind the text, with a blank line between them when the text doesn't end with one. */
export function appendBlock(text: string, block: string, ending: LineEnding): string {
  // Blanks before a heading would make it an ordinary line.
  if (!text.trim()) return text + (/[^\r\n\uFEFF]$/.test(text) ? ending : "") + block;
  const blanks = text.slice(text.trimEnd().length);
  const lineBreaks = normalizeNewlines(blanks).split("\n").length - 1;
  return text + ending.repeat(Math.max(0, 2 - lineBreaks)) + block.slice(firstLineStart(block));
}

export interface TextBlock {
  text: string;
  /** It stood right behind the block before it and stays there to the byte. */
  isInPlace?: boolean;
}

/** Puts many blocks behind the text. Each looks at the last one alone: the whole text grows with every block. */
export function appendBlocks(text: string, blocks: readonly TextBlock[], ending: LineEnding): string {
  const parts = [text];
  let last = text;
  for (const { text: block, isInPlace } of blocks) {
    const endsLine = /[\r\n]$|^$/.test(last);
    const part = isInPlace && endsLine ? block : appendBlock(last, block, ending).slice(last.length);
    parts.push(part);
    last = part.trim() ? part : last + part;
  }
  return parts.join("");
}

export function removeSections(text: string, sections: readonly SectionSpan[]): string {
  let kept = "";
  let position = 0;
  for (const { start, end } of sections) {
    kept += text.slice(position, start);
    position = end;
  }
  kept += text.slice(position);
  // Without the last section, the blank lines that led to it would be left at the end.
  const removedEnd = sections.at(-1)?.end === text.length;
  return removedEnd ? kept.trimEnd() + (kept.trim() && detectLineEnding(text)) : kept;
}

function saysTheSame(a: string, b: string): boolean {
  return normalizeNewlines(a.trim()) === normalizeNewlines(b.trim());
}

/** Where the first line begins that is not blank: its indentation belongs to it. */
function firstLineStart(text: string): number {
  const blanks = text.slice(0, text.length - text.trimStart().length);
  return Math.max(blanks.lastIndexOf("\n"), blanks.lastIndexOf("\r")) + 1;
}

function blankLinesAfter(text: string): string {
  return text.slice(text.trimEnd().length).replace(/^[^\S\r\n]+/, "");
}

function withLineEnding(text: string, ending: string): string {
  return normalizeNewlines(text).replaceAll("\n", ending);
}
