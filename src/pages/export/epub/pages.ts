/** The pages of an e-book: cover, contents and chapters. */
import { formatThousands } from "../../../../core/text/number-format.ts";
import { bodyParagraphs, chapterHeading, type ExportChapter, hasOwnIndent, totalWords } from "../chapter-text.ts";
import { escapeXml, escapeXmlTitle } from "../xml-text.ts";

export interface EpubInput {
  title: string;
  /** On the cover. */
  subtitle?: string | undefined;
  /**
   * In reading order. Contents, spine and cover totals all follow this list, so a partial export
   * counts only its own chapters.
   */
  chapters: readonly ExportChapter[];
  now?: Date;
}

/**
 * Must be the very first characters of a file, as XML allows nothing in front of it.
 */
export const XML_DECLARATION = '<?xml version="1.0" encoding="UTF-8"?>\n';

/** Relative to the package's folder. */
export function epubChapterPath({ index }: Pick<ExportChapter, "index">): string {
  // Manifest, both tables of contents and the zip entry all take the path from here, so they can't
  // drift apart. Padding only sets a minimum: 7 gives chapter-007, 1234 gives chapter-1234.
  return `text/chapter-${String(index).padStart(3, "0")}.xhtml`;
}

/** `title` and `body` are escaped. */
function xhtmlPage(title: string, body: string, stylesheet: string): string {
  // The stylesheet's path is passed in because links are relative to the page: chapters lie one
  // folder deeper than the cover and the contents.
  return [
    `${XML_DECLARATION}<!DOCTYPE html>\n`,
    '<html xmlns="http://www.w3.org/1999/xhtml" xmlns:epub="http://www.idpf.org/2007/ops" xml:lang="zh-CN" lang="zh-CN">',
    `<head><meta charset="utf-8"/><title>${title}</title><link rel="stylesheet" type="text/css" href="${stylesheet}"/></head>`,
    `<body>${body}</body></html>`,
  ].join("");
}

export function epubNavXhtml(chapters: readonly ExportChapter[]): string {
  // Inserts its arguments as they are: text has to be escaped already, and type is a whole
  // attribute with its leading space.
  const entry = (href: string, text: string, type = "") => `<li><a${type} href="${href}">${text}</a></li>`;
  const contents = chapters.map((chapter) => entry(epubChapterPath(chapter), escapeXml(chapterHeading(chapter))));
  const landmarks = [entry("cover.xhtml", "封面", ' epub:type="cover"')];
  const [first] = chapters;
  // Points readers to where the text begins, past the cover. An empty list has no such place and
  // gets the cover alone.
  if (first) landmarks.push(entry(epubChapterPath(first), "正文", ' epub:type="bodymatter"'));
  // Readers find the two lists by their epub:type. The landmarks are meant for the reading
  // program, so they are hidden on the page itself.
  const body =
    `<nav epub:type="toc" id="toc"><h1>目录</h1><ol>${contents.join("")}</ol></nav>` +
    `<nav epub:type="landmarks" id="landmarks" hidden="hidden"><ol>${landmarks.join("")}</ol></nav>`;
  return xhtmlPage("目录", body, "style.css");
}

export function epubCoverXhtml({ title, subtitle = "", chapters }: EpubInput): string {
  const name = escapeXmlTitle(title);
  // A missing or blank subtitle ends up as "", and then the line below adds nothing to the page.
  const below = escapeXml(subtitle.trim());
  const lines = [
    '<p class="cover-kicker">墨灯 · 笔耕台</p>',
    `<h1 class="cover-title">${name}</h1>`,
    below && `<p class="cover-sub">${below}</p>`,
    `<p class="cover-meta">共 ${chapters.length} 章 · 约 ${formatThousands(totalWords(chapters))} 字</p>`,
  ];
  const body = `<section epub:type="cover" class="cover"><div class="cover-box">${lines.join("")}</div></section>`;
  // The name is escaped already and serves twice, as heading and as page title; escaping it again
  // would show the entities as text.
  return xhtmlPage(name, body, "style.css");
}

/** "" is the break between two scenes. */
function paragraph(text: string): string {
  // The paragraph is empty, so the gap the reader sees comes from the height that the stylesheet
  // gives this class.
  if (!text) return '<p class="scene-break"></p>';
  // The class takes away the indent of 2em where the author typed one, as both together would push
  // the line in twice.
  return `<p${hasOwnIndent(text) ? ' class="indented"' : ""}>${escapeXml(text)}</p>`;
}

export function epubChapterXhtml(bookTitle: string, chapter: ExportChapter): string {
  // Kept unescaped, because it is escaped once in the h1 and once as part of the page title.
  const heading = chapterHeading(chapter);
  const volume = chapter.volume ? `<h2 class="volume">${escapeXml(chapter.volume)}</h2>` : "";
  // Each line of bodyParagraphs becomes one p, in order. The line breaks between them lie between
  // blocks and don't show.
  const text = bodyParagraphs(chapter.content).map(paragraph).join("\n");
  const body = `<section epub:type="chapter">${volume}<h1>${escapeXml(heading)}</h1>${text}</section>`;
  // One folder up, since chapter pages lie in text/ beside the stylesheet.
  return xhtmlPage(escapeXml(`${bookTitle} · ${heading}`), body, "../style.css");
}

/**
 * The class names have to match those in the markup above. The indent of 2em for each p is what
 * the indented, scene-break and most cover rules switch off again.
 */
export const EPUB_STYLESHEET = [
  "html, body { margin: 0; padding: 0; }",
  'body { font-family: "Songti SC", "SimSun", serif; line-height: 1.8; color: #1a1a1a; }',
  "section { padding: 0 1.1em; }",
  "h1 { font-size: 1.4em; text-align: center; margin: 1.6em 0 1.1em; font-weight: bold; }",
  "h2.volume { font-size: 1.6em; text-align: center; margin: 2em 0 1.2em; font-weight: bold; }",
  "p { margin: 0 0 0.55em; text-indent: 2em; text-align: justify; }",
  "p.indented { text-indent: 0; }",
  "p.scene-break { text-indent: 0; height: 0.9em; margin: 0; }",
  ".cover { display: flex; flex-direction: column; justify-content: center; min-height: 90vh; text-align: center; }",
  ".cover p { text-align: center; }",
  ".cover-box { padding: 2em 1.2em; }",
  ".cover-kicker { font-size: 0.8em; letter-spacing: 0.3em; color: #8a7b5c; text-indent: 0; }",
  ".cover-title { font-size: 2.2em; margin: 1.2em 0 0.6em; letter-spacing: 0.08em; }",
  ".cover-sub { font-size: 1em; color: #5d5343; text-indent: 0; }",
  ".cover-meta { font-size: 0.85em; color: #8a7b5c; margin-top: 2em; text-indent: 0; }",
  "nav ol { list-style: none; padding: 0; }",
  "nav li { margin: 0.6em 0; text-indent: 0; }",
  "nav a { text-decoration: none; }",
].join("\n");
