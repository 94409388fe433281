/** Finds the chapters in a text that was written elsewhere. */
import { trimBlankLines } from "../../../../core/project/outline/outline-headings.ts";
import { withoutBold } from "../../../../core/text/generated-document.ts";
import { splitLines } from "../../../../core/text/lines.ts";
import { fileStem } from "../picked-texts.ts";

/** What the chapters were told by: their numbered headings, any headings, or the files themselves. */
export type ImportMode = "chapter" | "heading" | "whole";

export interface ImportSection {
  /** "" when the heading is a mere number. */
  title: string;
  body: string;
}

interface SplitFile {
  mode: ImportMode;
  sections: ImportSection[];
  /** What stands above the first heading. */
  preamble: string;
}

/** A longer line is a sentence that begins with a chapter's number. */
const CHAPTER_HEADING_MAX = 60;
const NUMBER = "[0-9０-９零〇一二三四五六七八九十百千两]+";
const VOLUME = `第\\s*${NUMBER}\\s*[卷部集]|卷\\s*${NUMBER}`;
/** Writing sites put the volume on the chapter's own line: 第一卷 少年游 第1章 入山, or 正文 第1章 入山. */
const VOLUME_PREFIX = `(?:(?:正文卷?|${VOLUME})(?:.*?\\s)?\\s*)?`;
/** 第二回合 and 第三节课 are lines of the story. */
const CHAPTER_HEADING_RE = new RegExp(
  `^(?:#{1,6}\\s*)?${VOLUME_PREFIX}第\\s*${NUMBER}\\s*(?:章|回(?!合)|节(?!课))(.*)$`,
  "s",
);
/** Between numbered chapters these are chapters, too. */
const UNNUMBERED_HEADING_RE =
  /^(?:#{1,6}\s*)?((?:楔子|引子|序章|序幕|终章|尾声|番外篇?[0-9一二三四五六七八九十]*)(?:[\s:：·].*)?)$/s;
const ENGLISH_CHAPTER_HEADING_RE = /^(?:#{1,6}\s*)?chapter\s+[0-9]+\b(.*)$/is;
const MARKDOWN_TITLE_RE = /^\s{0,3}#{1,3}\s(.*)$/s;
const SENTENCE_PUNCT_RE = /[。！？；…!?;]/;
const STATEMENT_END_RE = /[。；;]/;
/** What stands between the chapters in a table of contents, and below it. */
const CONTENTS_LINE_RE = new RegExp(`^(?:#{1,6}\\s*)?(?:${VOLUME}|(?:正文卷?|目录)$)`);
const TITLE_SEPARATORS_RE = /^[\s:：、,，.．·・—–\-~～]+/;

interface Mark {
  line: number;
  title: string;
}

export function splitImportFile(text: string, fileName: string): SplitFile {
  const lines = splitLines(text);
  if (lines.some((line) => chapterHeadingTitle(line) !== undefined)) {
    const chapters = marks(lines, (line) => chapterHeadingTitle(line) ?? unnumberedHeadingTitle(line));
    return splitAt(lines, chapters, "chapter");
  }
  const headings = marks(lines, markdownHeadingTitle);
  // A single heading is the title of the whole.
  if (headings.length > 1) return splitAt(lines, headings, "heading");
  const body = withoutOuterBlankLines(lines);
  // A file named 第3章 雨夜 would be shown as 第3章 第3章 雨夜.
  const name = fileStem(fileName);
  return { mode: "whole", sections: body ? [{ title: chapterHeadingTitle(name) ?? name, body }] : [], preamble: "" };
}

function marks(lines: readonly string[], titleOf: (line: string) => string | undefined): Mark[] {
  return lines.flatMap((text, line) => {
    const title = titleOf(text);
    return title === undefined ? [] : [{ line, title }];
  });
}

function splitAt(lines: readonly string[], found: readonly Mark[], mode: ImportMode): SplitFile {
  return {
    mode,
    sections: found.map(({ line, title }, at) => ({
      title,
      body: withoutOuterBlankLines(lines.slice(line + 1, found[at + 1]?.line)),
    })),
    preamble: withoutOuterBlankLines(lines.slice(0, found[0]?.line)),
  };
}

/** The author's first line keeps its indentation. */
function withoutOuterBlankLines(lines: readonly string[]): string {
  return trimBlankLines(lines).join("\n");
}

/** Chat programs print headings in bold, and some sites put their number in brackets: 【第一章】入山. */
function plainHeading(line: string): string {
  return withoutBold(line.trim())
    .replace(/^【([^】]*)】/, "$1 ")
    .trim();
}

function chapterHeadingTitle(line: string): string | undefined {
  const heading = plainHeading(line);
  if (heading.length > CHAPTER_HEADING_MAX) return undefined;
  const title = (CHAPTER_HEADING_RE.exec(heading) ?? ENGLISH_CHAPTER_HEADING_RE.exec(heading))?.[1];
  if (title === undefined) return undefined;
  const name = title.replace(TITLE_SEPARATORS_RE, "");
  // A sentence goes on behind the number, or behind a comma. A title stands apart, and many a one asks or exclaims.
  const standsApart = name !== title && !/^[,，]/.test(title);
  return (standsApart ? STATEMENT_END_RE : SENTENCE_PUNCT_RE).test(title) ? undefined : name;
}

function unnumberedHeadingTitle(line: string): string | undefined {
  const heading = plainHeading(line);
  const title = heading.length > CHAPTER_HEADING_MAX ? undefined : UNNUMBERED_HEADING_RE.exec(heading)?.[1];
  return title && !STATEMENT_END_RE.test(title) ? title : undefined;
}

/** False for headings of volumes, 正文, 目录 and lines of dashes: a section of nothing else has no text. */
export function isStoryLine(line: string): boolean {
  const text = plainHeading(line);
  if (text.length > CHAPTER_HEADING_MAX || /[。！？；…]/.test(text)) return true;
  return /[\p{L}\p{N}]/u.test(text) && !CONTENTS_LINE_RE.test(text);
}

function markdownHeadingTitle(line: string): string | undefined {
  const title = MARKDOWN_TITLE_RE.exec(line)?.[1]?.trim();
  return title && !STATEMENT_END_RE.test(title) ? title : undefined;
}
