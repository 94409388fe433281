/** Text of the book as it may stand in the XML of Word documents and e-books. */
import { escapeHtml } from "../../../core/text/escape-html.ts";
import { UNTITLED } from "./export-names.ts";

/** No reader opens a document that holds one of these. Texts copied from a PDF bring them along. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what must go
const FORBIDDEN_RE = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g;

/** Safe as an element's text and as an attribute's value. */
export function escapeXml(text: string): string {
  return escapeHtml(text.replace(FORBIDDEN_RE, "")).replaceAll("'", "&apos;");
}

/** The same for a title, which must not be empty: e-book readers refuse a book without one. */
export function escapeXmlTitle(title: string): string {
  return escapeXml(title).trim() || UNTITLED;
}

/** ISO 8601, in UTC and to the second. */
export function isoSecondStamp(time: Date): string {
  return time.toISOString().replace(/\.\d+Z$/, "Z");
}
