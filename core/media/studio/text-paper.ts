/** A text of the book as it reads. A material can be a whole book: it is drawn as far as the author has come. */
import { html, type Markup } from "../../text/markup.ts";
import { growing } from "../shared/growing-list.ts";
import { type DrawableText, type DrawInline, readMarkdown } from "../shared/markdown.ts";

const PORTION = 200;

/** The page shows one text at a time, and draws it again after every change of anything. */
let latest: ({ text: string; read: DrawableText } & Look) | undefined;

interface Look {
  inline?: DrawInline | undefined;
  /** As a chapter's paragraphs do, whether a blank line parts them or not. */
  indentsLines?: boolean;
}

export function readPaper(text: string, { inline, indentsLines = false }: Look = {}): DrawableText {
  if (latest?.text !== text || latest.inline !== inline || latest.indentsLines !== indentsLines) {
    const { blocks, draw } = readMarkdown(text, inline, undefined, indentsLines);
    const drawn: Markup[] = [];
    latest = {
      text,
      inline,
      indentsLines,
      read: {
        blocks,
        draw: (at) => {
          drawn[at] ??= draw(at);
          return drawn[at];
        },
      },
    };
  }
  return latest.read;
}

/** The same blocks, however the text is drawn. */
export function blocksOf(text: string): DrawableText["blocks"] {
  return (latest?.text === text ? latest.read : readPaper(text)).blocks;
}

/** The key names the text among all that the page shows: each keeps how far it was drawn. */
export function paper(
  key: string,
  text: string,
  { className = "md", ...look }: { className?: string } & Look = {},
): Markup {
  const { blocks, draw } = readPaper(text, look);
  const items = { count: blocks.length, draw, portion: PORTION };
  return html`<article class="${className}"${growing(`text ${key}`, items)}></article>`;
}
