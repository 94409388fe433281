/**
 * Draws a text of the book. It knows the few marks that the book's documents use: headings, rules, quotes, lists and bold.
 * Everything else shows as it was written.
 */
import { splitLines } from "../../text/lines.ts";
import { type MarkdownBlock, markdownBlocks } from "../../text/markdown-blocks.ts";
import { withoutClosingMarks } from "../../text/markdown-sections.ts";
import { html, type Markup } from "../../text/markup.ts";

/** Draws a stretch of running text, for instance with the names in it as links. Headings are drawn without it. */
export type DrawInline = (text: string) => Markup;

const plain: DrawInline = (text) => html`${text}`;

export function renderMarkdown(text: string, inline?: DrawInline, bullets?: string): Markup {
  const { blocks, draw } = readMarkdown(text, inline, bullets);
  return html`${blocks.map((_, at) => draw(at))}`;
}

/** A text that is drawn piece by piece: one element for each of its blocks. */
export interface DrawableText {
  readonly blocks: readonly MarkdownBlock[];
  draw(at: number): Markup;
}

/**
 * With `indentsLines`, every line of a paragraph begins like its first: many authors part their paragraphs by one line break
 * alone.
 */
export function readMarkdown(
  text: string,
  inline: DrawInline = plain,
  bullets?: string,
  indentsLines = false,
): DrawableText {
  const lines = splitLines(text);
  const blocks = markdownBlocks(text, bullets, lines);
  const draw = (at: number) => {
    const block = blocks[at];
    return block
      ? drawBlock(block.kind, lines.slice(block.firstLine, block.lastLine + 1), inline, indentsLines)
      : html``;
  };
  return { blocks, draw };
}

function drawBlock(
  kind: MarkdownBlock["kind"],
  lines: readonly string[],
  inline: DrawInline,
  indentsLines: boolean,
): Markup {
  switch (kind) {
    case "rule":
      return html`<hr>`;
    case "heading":
      return drawHeading(lines[0] ?? "");
    case "quote":
      return html`<blockquote>${quotedParagraphs(lines).map((paragraph) => html`<p>${joinLines(paragraph, inline)}</p>`)}</blockquote>`;
    case "list":
      return html`<ul>${lines.map((line) => html`<li>${withBold(line.trimStart().slice(1).trim(), inline)}</li>`)}</ul>`;
    case "text": {
      const before = (line: string) => indentsLines && !isIndented(line) && html`<i class="line-indent"></i>`;
      return html`<p${isIndented(lines[0]) && html` class="indented"`}>${joinLines(lines, (line) => withBold(line, inline), before)}</p>`;
    }
  }
}

/** By the author's own hand: the page must not indent it once more. */
function isIndented(line = ""): boolean {
  return line.startsWith("\u3000");
}

function drawHeading(line: string): Markup {
  const level = /^#+/.exec(line)?.[0].length ?? 1;
  const title = withBold(withoutClosingMarks(line.slice(level)), plain);
  switch (level) {
    case 1:
      return html`<h1>${title}</h1>`;
    case 2:
      return html`<h2>${title}</h2>`;
    case 3:
      return html`<h3>${title}</h3>`;
    case 4:
      return html`<h4>${title}</h4>`;
    case 5:
      return html`<h5>${title}</h5>`;
    default:
      return html`<h6>${title}</h6>`;
  }
}

/** A line with nothing but its mark parts two paragraphs of one quote. */
function quotedParagraphs(lines: readonly string[]): string[][] {
  const paragraphs: string[][] = [[]];
  for (const line of lines) {
    const text = line.trimStart().slice(1).trim();
    if (text) paragraphs.at(-1)?.push(text);
    else paragraphs.push([]);
  }
  return paragraphs.filter((paragraph) => paragraph.length > 0);
}

/** `before` gives what stands between a line break and the line behind it. */
function joinLines(
  lines: readonly string[],
  draw: DrawInline,
  before: (line: string) => Markup | false = () => false,
): Markup[] {
  return lines.map((line, at) => (at === 0 ? draw(line) : html`<br>${before(line)}${draw(line)}`));
}

function withBold(text: string, inline: DrawInline): Markup {
  // Splitting at a group keeps what it matched: every second piece stood between the marks.
  const pieces = text.split(/\*\*([^*]+)\*\*/);
  return html`${pieces.map((piece, at) => (at % 2 ? html`<strong>${inline(piece)}</strong>` : piece ? inline(piece) : html``))}`;
}
