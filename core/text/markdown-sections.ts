/**
 * The "## " sections that every story document and ledger consists of.
 *
 * Headings are matched one line at a time: on a whole text, `\s` would reach over a line break and take the next line
 * for the title of an empty heading.
 */

import { lineSpans, splitLines } from "./lines.ts";
import { trimEndOf } from "./trim-end.ts";

export interface Sections {
  /** What stands before the first heading, trimmed. */
  head: string;
  sections: Section[];
}

export interface Section {
  heading: string;
  /** From the heading line up to the next heading, trimmed. */
  block: string;
}

/** A section as a place in its document, for editors that leave the rest of it alone. */
export interface SectionSpan {
  heading: string;
  start: number;
  /** Where the heading line ends, before its line break. */
  headingEnd: number;
  /** Where the next section begins, or the end of the text. */
  end: number;
}

export interface Subsection {
  title: string;
  lines: string[];
}

/** The title when the line is a "## " heading ("" when it has none), else null. */
export function sectionTitle(line: string): string | null {
  return /^##\s/.test(line) ? line.slice(2).trim() : null;
}

/** The title when the line is a "### " heading ("" when it has none), else null. */
export function subsectionTitle(line: string): string | null {
  return /^###\s/.test(line) ? line.slice(3).trim() : null;
}

/** The titles of a document's sections, or null when it has none. */
export function sectionTitles(text: string): string[] | null {
  const titles = splitLines(text).flatMap((line) => sectionTitle(line) || []);
  return titles.length > 0 ? titles : null;
}

/** Every "## " heading of the text with what stands under it, headings without a title included. */
export function headingSpans(text: string): SectionSpan[] {
  return spansOf(text, sectionTitle);
}

/**
 * The sections that a document is cut into. Here a heading without a title belongs to the text above it, and a closing
 * run of "#" is no part of the title.
 */
export function sectionSpans(text: string): SectionSpan[] {
  return spansOf(text, (line) => withoutClosingMarks(sectionTitle(line) ?? "") || null);
}

/** The sections below the lines for which `titleOf` gives a title; all of these begin with "##". */
export function spansOf(text: string, titleOf: (line: string) => string | null): SectionSpan[] {
  const spans: SectionSpan[] = [];
  const firstLine = text.startsWith("\uFEFF") ? 1 : 0;
  const lineBreak = /[\r\n]/g;
  // From one "##" to the next: a long ledger has ten other lines for each heading.
  for (let start = text.indexOf("##"); start >= 0; start = text.indexOf("##", start + 2)) {
    if (start !== firstLine && text[start - 1] !== "\n" && text[start - 1] !== "\r") continue;
    lineBreak.lastIndex = start;
    const headingEnd = lineBreak.exec(text)?.index ?? text.length;
    const heading = titleOf(text.slice(start, headingEnd));
    if (heading === null) continue;
    const previous = spans.at(-1);
    if (previous) previous.end = start;
    spans.push({ heading, start, headingEnd, end: text.length });
  }
  return spans;
}

/** A title as it reads: without the "#" that some authors put behind it, too. */
export function withoutClosingMarks(title: string): string {
  return trimEndOf(title, " \t#").trim();
}

export function splitSections(text: string): Sections {
  const spans = sectionSpans(text);
  return {
    head: text.slice(0, spans[0]?.start).trim(),
    sections: spans.map(({ heading, start, end }) => ({ heading, block: text.slice(start, end).trim() })),
  };
}

/** One blank line between the parts that are not empty, and one LF at the end. */
export function joinSections(head: string, blocks: readonly string[]): string {
  const parts = [head, ...blocks].map((part) => part.trim()).filter((part) => part !== "");
  return `${parts.join("\n\n")}\n`;
}

/** Lines before the first "### " heading belong to none and are left out. */
export function splitSubsections(lines: readonly string[]): Subsection[] {
  const subsections: Subsection[] = [];
  for (const line of lines) {
    const title = subsectionTitle(line);
    if (title !== null) subsections.push({ title, lines: [] });
    else subsections.at(-1)?.lines.push(line);
  }
  return subsections;
}

/** What the author wrote under a heading, without the hint that the template left there. */
export function dropPlaceholderLines(lines: readonly string[], placeholder: string): string {
  return lines
    .filter((line) => line.trim() !== placeholder)
    .join("\n")
    .trim();
}

export function afterFirstLine(text: string): string {
  const [firstLine] = lineSpans(text);
  return firstLine ? text.slice(firstLine.next).trim() : "";
}
