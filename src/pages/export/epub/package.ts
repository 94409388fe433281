/** An e-book is a zip of pages with two tables of contents: one for today's readers, one for old ones. */
import type { Bytes } from "../../../platform/zip/zip-writer.ts";
import { chapterHeading, type ExportChapter } from "../chapter-text.ts";
import { encodeUtf8 } from "../plain-text.ts";
import { escapeXml, escapeXmlTitle, isoSecondStamp } from "../xml-text.ts";
import { zipEntries } from "../zip-entries.ts";
import { epubIdentifier } from "./identifier.ts";
import {
  EPUB_STYLESHEET,
  type EpubInput,
  epubChapterPath,
  epubChapterXhtml,
  epubCoverXhtml,
  epubNavXhtml,
  XML_DECLARATION,
} from "./pages.ts";

/**
 * Readers start from this part, at its fixed place META-INF/container.xml, and follow full-path
 * from the root of the zip. It must equal the name under which buildEpub stores the package
 * document.
 */
const CONTAINER =
  '<container version="1.0" xmlns="urn:oasis:names:tc:opendocument:xmlns:container"><rootfiles>' +
  '<rootfile full-path="OEBPS/content.opf" media-type="application/oebps-package+xml"/></rootfiles></container>';

const XHTML = 'media-type="application/xhtml+xml"';

/** What both tables of contents say of the book. */
interface Packaged {
  title: string;
  chapters: readonly ExportChapter[];
  /**
   * The bare UUID; both users put urn:uuid: in front. The package document and the NCX must carry
   * the same value, or readers may not take them for one book.
   */
  identifier: string;
  /**
   * Only the package document prints it. It is what tells a later export from an earlier one when
   * the identifier is the same.
   */
  modified: string;
}

function packageDocument({ title, chapters, identifier, modified }: Packaged): string {
  const [first] = chapters;
  // Ids and paths come from the chapter's number, not its place in the list: chapter 7 is ch7 at
  // text/chapter-007.xhtml, even if it is the first one exported. Numbers must therefore be unique
  // within the list.
  const items = chapters.map(
    (chapter) => `<item id="ch${chapter.index}" href="${epubChapterPath(chapter)}" ${XHTML}/>`,
  );
  // All hrefs are relative to OEBPS, where this document lies. The manifest lists the files, and
  // the spine gives the reading order by their ids: first the cover, then the chapters in the
  // order of the list. The toc attribute names the id of the NCX item for old readers. The nav
  // page is in the manifest only, so nobody comes across it while turning pages.
  return [
    '<package xmlns="http://www.idpf.org/2007/opf" version="3.0" unique-identifier="bookid" xml:lang="zh-CN">',
    '<metadata xmlns:dc="http://purl.org/dc/elements/1.1/">',
    `<dc:identifier id="bookid">urn:uuid:${identifier}</dc:identifier>`,
    `<dc:title>${escapeXmlTitle(title)}</dc:title><dc:language>zh-CN</dc:language>`,
    `<meta property="dcterms:modified">${modified}</meta></metadata><manifest>`,
    `<item id="nav" href="nav.xhtml" ${XHTML} properties="nav"/>`,
    '<item id="ncx" href="toc.ncx" media-type="application/x-dtbncx+xml"/>',
    '<item id="css" href="style.css" media-type="text/css"/>',
    `<item id="cover" href="cover.xhtml" ${XHTML}/>`,
    ...items,
    '</manifest><spine toc="ncx"><itemref idref="cover"/>',
    ...chapters.map(({ index }) => `<itemref idref="ch${index}"/>`),
    '</spine><guide><reference type="cover" title="封面" href="cover.xhtml"/>',
    first ? `<reference type="text" title="正文" href="${epubChapterPath(first)}"/>` : "",
    "</guide></package>",
  ].join("");
}

function ncx({ title, chapters, identifier }: Packaged): string {
  // Positions count from 1 whatever the chapters' numbers are: an export of chapters 12 to 14 gets
  // playOrder 1 to 3. The list is flat, which is why dtb:depth below is 1; a level for volumes
  // would have to raise it.
  const points = chapters.map(
    (chapter, at) =>
      `<navPoint id="navPoint-${at + 1}" playOrder="${at + 1}"><navLabel><text>${escapeXml(chapterHeading(chapter))}</text>` +
      `</navLabel><content src="${epubChapterPath(chapter)}"/></navPoint>`,
  );
  return [
    '<ncx xmlns="http://www.daisy.org/z3986/2005/ncx/" version="2005-1" xml:lang="zh-CN"><head>',
    `<meta name="dtb:uid" content="urn:uuid:${identifier}"/><meta name="dtb:depth" content="1"/>`,
    '<meta name="dtb:totalPageCount" content="0"/><meta name="dtb:maxPageNumber" content="0"/></head>',
    `<docTitle><text>${escapeXmlTitle(title)}</text></docTitle><navMap>${points.join("")}</navMap></ncx>`,
  ].join("");
}

export function buildEpub(input: EpubInput): Bytes[] {
  const { title, chapters, now = new Date() } = input;
  // The identifier follows from the title and the chapters' numbers and titles, so a book whose
  // text alone has changed keeps it and only gets a new modified stamp.
  const book = { title, chapters, identifier: epubIdentifier(title, chapters), modified: isoSecondStamp(now) };
  // Pages built by pages.ts bring their XML declaration along; the other XML parts get it here.
  // The mimetype entry must hold exactly this string, without a declaration or a line break.
  const files: [name: string, text: string][] = [
    // Readers look for this one at the very beginning of the file.
    ["mimetype", "application/epub+zip"],
    ["META-INF/container.xml", XML_DECLARATION + CONTAINER],
    ["OEBPS/content.opf", XML_DECLARATION + packageDocument(book)],
    ["OEBPS/nav.xhtml", epubNavXhtml(chapters)],
    ["OEBPS/toc.ncx", XML_DECLARATION + ncx(book)],
    ["OEBPS/style.css", EPUB_STYLESHEET],
    ["OEBPS/cover.xhtml", epubCoverXhtml(input)],
    ...chapters.map((chapter): [string, string] => [
      `OEBPS/${epubChapterPath(chapter)}`,
      epubChapterXhtml(title, chapter),
    ]),
  ];
  return zipEntries(files.map(([name, text]) => ({ name, data: encodeUtf8(text), mtime: now })));
}
