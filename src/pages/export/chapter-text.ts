/** A written chapter as all formats print it: its heading and the paragraphs of its text. */
import { normalizeNewlines } from "../../../core/text/lines.ts";

export interface ExportChapter {
  /** The chapter's number in the whole book. */
  index: number;
  title: string;
  content: string;
  words: number;
  /** Title of the volume that this chapter opens. */
  volume?: string;
}

export function totalWords(chapters: readonly ExportChapter[]): number {
  return chapters.reduce((sum, { words }) => sum + words, 0);
}

const OWN_NUMBER_RE = /^第\s*[0-9〇零一二三四五六七八九十百千两]+\s*章/;

/** A title that names its chapter's number already is the whole heading. */
export function chapterHeading({ index, title }: Pick<ExportChapter, "index" | "title">): string {
  const name = title.trim();
  if (OWN_NUMBER_RE.test(name)) return name;
  return `第${index}章 ${name}`.trim();
}

/** The text with LF line endings, without blank lines around it. The first line keeps its indentation. */
export function normalizeExportBody(content: string): string {
  return normalizeNewlines(content.replace(/^\uFEFF/, ""))
    .replace(/^\n+/, "")
    .trimEnd();
}

/** In order; "" stands for a break between two scenes, which is one however many blank lines the author left. */
export function bodyParagraphs(content: string): string[] {
  const paragraphs: string[] = [];
  let isBreak = false;
  for (const line of normalizeExportBody(content).split("\n")) {
    const text = line.trimEnd();
    if (text === "") {
      isBreak = paragraphs.length > 0;
      continue;
    }
    if (isBreak) paragraphs.push("");
    paragraphs.push(text);
    isBreak = false;
  }
  return paragraphs;
}

/** Many authors indent by hand. A style that did it once more would push every paragraph four characters in. */
export function hasOwnIndent(paragraph: string): boolean {
  return paragraph.startsWith("　");
}
