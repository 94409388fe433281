/** The book as plain text and as Markdown. */
import type { Bytes } from "../../platform/zip/zip-writer.ts";
import { chapterHeading, type ExportChapter, normalizeExportBody } from "./chapter-text.ts";
import { UNTITLED } from "./export-names.ts";

/** With the mark in front, old editors on Windows read the text as what it is. */
export function encodeUtf8(text: string, { bom = false } = {}): Bytes {
  return new TextEncoder().encode(bom ? `\uFEFF${text}` : text);
}

function headedText(chapter: ExportChapter): string {
  return [chapterHeading(chapter), normalizeExportBody(chapter.content)].filter(Boolean).join("\n\n");
}

export function renderTxtBook(title: string, chapters: readonly ExportChapter[]): string {
  return `${[title.trim() || UNTITLED, ...chapters.map(headedText)].join("\n\n")}\n`;
}

export function renderTxtChapter(chapter: ExportChapter): string {
  return `${headedText(chapter)}\n`;
}

export function renderMarkdownBook(title: string, chapters: readonly ExportChapter[]): string {
  const blocks = chapters.flatMap((chapter) => [
    ...(chapter.volume ? [`## ${chapter.volume}`] : []),
    `### ${chapterHeading(chapter)}`,
    normalizeExportBody(chapter.content),
  ]);
  return `${[`# ${title.trim() || UNTITLED}`, ...blocks].filter(Boolean).join("\n\n")}\n`;
}
