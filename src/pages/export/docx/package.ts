/** A Word document is a zip of XML parts that refer to each other. */
import type { Bytes } from "../../../platform/zip/zip-writer.ts";
import type { ExportChapter } from "../chapter-text.ts";
import { encodeUtf8 } from "../plain-text.ts";
import { escapeXmlTitle, isoSecondStamp } from "../xml-text.ts";
import { zipEntries } from "../zip-entries.ts";
import { type DocxInput, docxDocumentXml } from "./document.ts";
import { docxStylesXml } from "./styles.ts";

/**
 * Prefixes of namespaces and relationship types. Consumers compare these as exact strings, so a
 * changed character makes a part unrecognisable even though the XML stays well-formed.
 */
const PACKAGE = "http://schemas.openxmlformats.org/package/2006";
const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006";
const WORD_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml";
const PROPERTIES_TYPE = "application/vnd.openxmlformats-package.core-properties+xml";
const EXTENDED_TYPE = "application/vnd.openxmlformats-officedocument.extended-properties+xml";

const PROGRAM = "墨灯";

/**
 * Tells Word what each part is. An Override must repeat the part's zip name from buildDocx with a
 * slash in front; an .xml part without one counts as plain application/xml. A new kind of part
 * therefore needs a line here, an entry in buildDocx and a relationship that leads to it.
 */
const CONTENT_TYPES = [
  `<Types xmlns="${PACKAGE}/content-types">`,
  '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>',
  '<Default Extension="xml" ContentType="application/xml"/>',
  `<Override PartName="/word/document.xml" ContentType="${WORD_TYPE}.document.main+xml"/>`,
  `<Override PartName="/word/styles.xml" ContentType="${WORD_TYPE}.styles+xml"/>`,
  `<Override PartName="/docProps/core.xml" ContentType="${PROPERTIES_TYPE}"/>`,
  `<Override PartName="/docProps/app.xml" ContentType="${EXTENDED_TYPE}"/>`,
  "</Types>",
].join("");

/** Numbered in this order: rId1, rId2 … */
function relationships(...links: readonly [type: string, target: string][]): string {
  // Ids need to be unique only within one .rels part, so both lists in buildDocx start at rId1.
  // Type and target go in unescaped, so pass constants that hold no XML special characters.
  const list = links.map(([type, target], at) => `<Relationship Id="rId${at + 1}" Type="${type}" Target="${target}"/>`);
  return `<Relationships xmlns="${PACKAGE}/relationships">${list.join("")}</Relationships>`;
}

function coreProperties(title: string, now: Date): string {
  // One stamp for both created and modified, as each export is a new document.
  const stamp = isoSecondStamp(now);
  return [
    `<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/"`,
    ' xmlns:dcterms="http://purl.org/dc/terms/" xmlns:dcmitype="http://purl.org/dc/dcmitype/"',
    ' xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">',
    `<dc:title>${escapeXmlTitle(title)}</dc:title>`,
    `<dc:creator>${PROGRAM}</dc:creator><cp:lastModifiedBy>${PROGRAM}</cp:lastModifiedBy>`,
    `<dcterms:created xsi:type="dcterms:W3CDTF">${stamp}</dcterms:created>`,
    `<dcterms:modified xsi:type="dcterms:W3CDTF">${stamp}</dcterms:modified>`,
    "</cp:coreProperties>",
  ].join("");
}

/**
 * The same for each book, so it is built once when the module loads, unlike the core properties.
 */
const EXTENDED_PROPERTIES =
  `<Properties xmlns="${OFFICE}/extended-properties" xmlns:vt="${OFFICE}/docPropsVTypes">` +
  `<Application>${PROGRAM} · 笔耕台</Application></Properties>`;

/**
 * Returns the pieces of one zip in order, not one piece for each part. A caller that needs a
 * single array has to join them, as buildExport does for separate chapters.
 */
export function buildDocx(input: DocxInput): Bytes[] {
  // The default is taken once, so the properties and the times of the zip entries agree.
  const { title, now = new Date() } = input;
  // Roots only, without an XML declaration. Relationship targets are relative to the folder of the
  // part they belong to: from the package root it is "word/document.xml", but "styles.xml" in
  // word/_rels/document.xml.rels means word/styles.xml.
  const parts: [name: string, root: string][] = [
    ["[Content_Types].xml", CONTENT_TYPES],
    [
      "_rels/.rels",
      relationships(
        [`${OFFICE}/relationships/officeDocument`, "word/document.xml"],
        [`${PACKAGE}/relationships/metadata/core-properties`, "docProps/core.xml"],
        [`${OFFICE}/relationships/extended-properties`, "docProps/app.xml"],
      ),
    ],
    ["word/document.xml", docxDocumentXml(input)],
    ["word/styles.xml", docxStylesXml()],
    ["word/_rels/document.xml.rels", relationships([`${OFFICE}/relationships/styles`, "styles.xml"])],
    ["docProps/core.xml", coreProperties(title, now)],
    ["docProps/app.xml", EXTENDED_PROPERTIES],
  ];
  // The declaration is added here for all parts alike, so no root may bring its own. The encoding
  // it names has to match encodeUtf8.
  return zipEntries(
    parts.map(([name, root]) => ({
      name,
      data: encodeUtf8(`<?xml version="1.0" encoding="UTF-8" standalone="yes"?>${root}`),
      mtime: now,
    })),
  );
}

/** One chapter as a document of its own, as editors want it for their notes. */
export function buildDocxChapter(title: string, chapter: ExportChapter, now: Date): Bytes[] {
  // With the cover off, the book's title appears only in the file's properties; the text starts
  // with the chapter's heading, or its volume's where it opens one.
  return buildDocx({ title, chapters: [chapter], cover: false, now });
}
