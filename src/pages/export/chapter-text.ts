/** A written chapter as all formats print it: its heading and the paragraphs of its text. */
import { NUMERAL_PATTERN, parseChineseNumber } from "../../../core/text/chinese-number.ts";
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

const PLAIN_HEADING_RE = new RegExp(`^第(${NUMERAL_PATTERN})章(.*)$`, "u");

/** The number that a heading gives, and the title behind it; without blanks and marks, in which two of them may differ. */
function readHeading(line: string): { number: number | null; title: string } | undefined {
  const [, number, title = ""] = PLAIN_HEADING_RE.exec(line.replace(/[^\p{L}\p{N}]/gu, "")) ?? [];
  return number ? { number: parseChineseNumber(number), title } : undefined;
}

/**
 * Many an author pastes a chapter together with its heading. Under the one that the export prints, a platform that parts the
 * book by such lines would find an empty chapter.
 */
export function withoutRepeatedHeading({ index, title, content }: Omit<ExportChapter, "words">): string {
  const text = content.trimStart();
  const end = text.search(/[\r\n]/);
  const first = readHeading(text.slice(0, Math.max(0, end)));
  const printed = readHeading(chapterHeading({ index, title }));
  const isRepeated = first?.number === printed?.number && ["", printed?.title].includes(first?.title);
  return first && isRepeated && text.slice(end).trim() ? text.slice(end) : content;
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
