/**
 * The one test for the headings that give "outline.md" its structure. The record and the block model both read the
 * file, and a line that only one of them took for a chapter would shift every chapter after it.
 */
import { splitLines } from "../../text/lines.ts";

export interface OutlineHeading {
  /** 1 the book's title, 2 a volume, 3 a chapter. */
  level: 1 | 2 | 3;
  text: string;
}

export function readHeading(line: string): OutlineHeading | undefined {
  if (!line.startsWith("#")) return undefined;
  const level = line.startsWith("###") ? 3 : line.startsWith("##") ? 2 : 1;
  const rest = line.slice(level);
  const text = rest.trim();
  return text && /^\s/.test(rest) ? { level, text } : undefined;
}

/** Takes the marks off a line that would be read as a heading. */
export function withoutHeadingMarks(line: string): string {
  let plain = line;
  for (let heading = readHeading(plain); heading; heading = readHeading(plain)) plain = heading.text;
  return plain;
}

/** The lines of a text that someone typed, pasted or generated: none of them opens a volume or a chapter. */
export function freeTextLines(text: string): string[] {
  return splitLines(text).map(withoutHeadingMarks);
}

export function trimBlankLines(lines: readonly string[]): string[] {
  const from = lines.findIndex((line) => line.trim());
  return from < 0 ? [] : lines.slice(from, lines.findLastIndex((line) => line.trim()) + 1);
}

/** Removes a leading chapter number (第, a number, 章). */
export function stripChapterPrefix(text: string): string {
  return text.replace(/^第[0-9０-９一二三四五六七八九十百千]+章\s*/, "").trim();
}

/** What a chapter's heading says. A title that is nothing but a number was that of another place: it isn't written. */
export function numberedTitle(index: number, title: string): string {
  const name = stripChapterPrefix(title) && title;
  // "第三章：夜宴" has the title "：夜宴".
  return `第${index}章${/^[：:、·]/.test(name) ? "" : " "}${name}`.trimEnd();
}

/** A chapter's title, as both readers take it from the heading text before the id marker. */
export function chapterTitleOf(text: string): string {
  return stripChapterPrefix(text) || text;
}
