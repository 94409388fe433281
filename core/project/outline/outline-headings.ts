/**
 * The one test for the headings that give "outline.md" its structure. The record and the block model both read the
 * file, and a line that only one of them took for a chapter would shift every chapter after it.
 */
import { parseChineseNumber } from "../../text/chinese-number.ts";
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

const CHAPTER_PREFIX_RE = /^第\s*[0-9０-９一二三四五六七八九十百千]+\s*章(?:\s*[：:·]|[、.．])?/;

/** Removes a leading chapter number, as authors type it: 第3章, 第 3 章, 第三章：. */
export function stripChapterPrefix(text: string): string {
  return text.trimStart().replace(CHAPTER_PREFIX_RE, "").trim();
}

/** What a chapter's heading says. A title that is nothing but a number was that of another place: it isn't written. */
export function numberedTitle(index: number, title: string): string {
  return `第${index}章 ${stripChapterPrefix(title) && title}`.trimEnd();
}

/** A chapter's title, as both readers take it from the heading text before the id marker. */
export function chapterTitleOf(text: string): string {
  return stripChapterPrefix(text) || text;
}

/** Models part the number from the title in ways of their own: 第三章—夜宴. What is left of one goes, too: "：夜宴". */
const NUMBER_RE = /^(?:第\s*([0-9０-９〇零一二两三四五六七八九十百千]+)\s*章)?[\s：:、·.．—-]*/;
/** "7. 夜渡", but neither 3.15 nor "1998、夏" */
const COUNT_RE = /^(?!(?:19|20)[0-9]{2})([0-9]{1,4})\s?[.、．)）]\s*(?=[^\s0-9])/;

/** `number` is 0 where there is none, `name` "" for a heading that is only a number. */
export function splitNumberedTitle(title: string): { number: number; name: string } {
  const [before = "", number = ""] = COUNT_RE.exec(title) ?? NUMBER_RE.exec(title) ?? [];
  return { number: parseChineseNumber(number) ?? 0, name: title.slice(before.length) };
}

/** A chapter's title out of a reply; a number alone stays. */
export function withoutNumber(title: string): string {
  const { number, name } = splitNumberedTitle(title);
  return (number > 0 && name) || title;
}
