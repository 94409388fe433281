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

/** With fewer paragraphs, nobody can tell how their author parts them. */
const TELLING_PARAGRAPHS = 5;

/**
 * In order; "" stands for a break between two scenes, which is one however many blank lines the author left. Where most
 * paragraphs are parted by a blank line, as models write them, a break is more than one.
 */
export function bodyParagraphs(content: string): string[] {
  const paragraphs: { text: string; blanksBefore: number }[] = [];
  let blanksBefore = 0;
  for (const line of normalizeExportBody(content).split("\n")) {
    const text = line.trimEnd();
    if (text === "") blanksBefore++;
    else {
      paragraphs.push({ text, blanksBefore });
      blanksBefore = 0;
    }
  }
  const [, ...others] = paragraphs;
  const parted = others.filter((paragraph) => paragraph.blanksBefore > 0).length;
  const breakFrom = paragraphs.length >= TELLING_PARAGRAPHS && parted > others.length / 2 ? 2 : 1;
  return paragraphs.flatMap(({ text, blanksBefore }, at) => (at > 0 && blanksBefore >= breakFrom ? ["", text] : text));
}

/** Many authors indent by hand. A style that did it once more would push every paragraph four characters in. */
export function hasOwnIndent(paragraph: string): boolean {
  return paragraph.startsWith("　");
}
