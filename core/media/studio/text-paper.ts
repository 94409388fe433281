/** A text of the book as it reads. A material can be a whole book: it is drawn as far as the author has come. */
import { html, type Markup } from "../../text/markup.ts";
import { growing } from "../shared/growing-list.ts";
import { type DrawableText, type DrawInline, readMarkdown } from "../shared/markdown.ts";

const PORTION = 200;

/** The page shows one text at a time, and draws it again after every change of anything. */
let latest: { text: string; inline: DrawInline | undefined; read: DrawableText } | undefined;

export function readPaper(text: string, inline?: DrawInline): DrawableText {
  if (latest?.text !== text || latest.inline !== inline) {
    const { blocks, draw } = readMarkdown(text, inline);
    const drawn: Markup[] = [];
    latest = {
      text,
      inline,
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

/** The key names the text among all that the page shows: each keeps how far it was drawn. */
export function paper(key: string, text: string, options: { className?: string; inline?: DrawInline } = {}): Markup {
  const { blocks, draw } = readPaper(text, options.inline);
  const items = { count: blocks.length, draw, portion: PORTION };
  return html`<article class="${options.className ?? "md"}"${growing(`text ${key}`, items)}></article>`;
}
