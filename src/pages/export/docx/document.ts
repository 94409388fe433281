/** The text of an exported Word document: a cover with the contents, then the chapters. */
import { bodyParagraphs, chapterHeading, type ExportChapter, hasOwnIndent } from "../chapter-text.ts";
import { escapeXml, escapeXmlTitle } from "../xml-text.ts";
import type { DocxStyle } from "./styles.ts";

/**
 * Serves both the document and its package: docxDocumentXml reads everything but now, while
 * buildDocx takes title and now for the properties as well.
 */
export interface DocxInput {
  title: string;
  subtitle?: string | undefined;
  /** Further lines below the subtitle. */
  infoLines?: readonly string[];
  chapters: readonly ExportChapter[];
  /** Without it the document begins with the first chapter's heading. */
  cover?: boolean;
  now?: Date;
}

/**
 * Has to be the same namespace that the styles part declares, since both parts use the w: prefix
 * for one vocabulary.
 */
const W = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";

/** A4, upright. */
const SECTION_PROPERTIES =
  '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/>' +
  '<w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440" w:header="851" w:footer="992" w:gutter="0"/>' +
  '<w:cols w:space="425"/><w:docGrid w:type="lines" w:linePitch="312"/></w:sectPr>';

/**
 * Cancels the indent of BodyText for a single paragraph. Both attributes are needed, because the
 * style sets both, and Word prefers the one in characters over the one in twentieths of a point.
 */
const NO_INDENT = '<w:ind w:firstLineChars="0" w:firstLine="0"/>';

/** `xml` is escaped text. */
function paragraph(style: DocxStyle, xml: string, ownLook = ""): string {
  // Empty text gives a paragraph without a run, which is how a "" from bodyParagraphs becomes the
  // blank line between two scenes. Without xml:space, Word would drop blanks at the start and end
  // of the text.
  const run = xml && `<w:r><w:t xml:space="preserve">${xml}</w:t></w:r>`;
  return `<w:p><w:pPr><w:pStyle w:val="${style}"/>${ownLook}</w:pPr>${run}</w:p>`;
}

function* coverPage({ title, subtitle, infoLines = [], chapters }: DocxInput): Generator<string> {
  yield paragraph("Title", escapeXmlTitle(title));
  if (subtitle) yield paragraph("Subtitle", escapeXml(subtitle));
  for (const line of infoLines) yield paragraph("Subtitle", escapeXml(line));
  // Heading1 begins a new page, so the title and its lines keep the first page for themselves. The
  // entries below are plain paragraphs without page numbers or links.
  if (chapters.length > 0) yield paragraph("Heading1", "目录");
  for (const chapter of chapters) {
    if (chapter.volume) yield paragraph("TOCVolume", escapeXml(chapter.volume));
    yield paragraph("TOCEntry", escapeXml(chapterHeading(chapter)));
  }
}

function* chapterPages(chapter: ExportChapter): Generator<string> {
  if (chapter.volume) yield paragraph("Heading1", escapeXml(chapter.volume));
  // The chapter that opens a volume steps down to Heading2. That style has no page break, so the
  // chapter stays on the page that the volume's heading has just begun.
  yield paragraph(chapter.volume ? "Heading2" : "Heading1", escapeXml(chapterHeading(chapter)));
  for (const text of bodyParagraphs(chapter.content)) {
    yield paragraph("BodyText", escapeXml(text), hasOwnIndent(text) ? NO_INDENT : "");
  }
}

export function docxDocumentXml(input: DocxInput): string {
  const parts = [`<w:document xmlns:w="${W}"><w:body>`];
  // Only an explicit false drops the cover; an omitted option still prints it.
  if (input.cover !== false) parts.push(...coverPage(input));
  for (const chapter of input.chapters) parts.push(...chapterPages(chapter));
  // The section properties come last because the format wants them as the final child of the body.
  parts.push(`${SECTION_PROPERTIES}</w:body></w:document>`);
  return parts.join("");
}
