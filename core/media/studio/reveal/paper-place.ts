/** Shows a place of a text where the page has it drawn. */
import { splitLines } from "../../../text/lines.ts";
import type { MarkdownBlock } from "../../../text/markdown-blocks.ts";
import { growTo } from "../../shared/growing-list.ts";
import { findText, flash, markRange } from "./find-text.ts";

export interface TextPlace {
  line: number;
  character: number;
  length: number;
}

/** Between the elements of the text's own blocks may stand others, such as the chapters in which a character appears. */
const OWN_BLOCKS = ":scope > :not(.char-chain, .list-end)";

export const paragraphs = (paper: HTMLElement) => [...paper.querySelectorAll<HTMLElement>(OWN_BLOCKS)];

const blockAt = (blocks: readonly MarkdownBlock[], line: number) =>
  blocks.findIndex(({ firstLine, lastLine }) => firstLine <= line && line <= lastLine);

/** The element that shows the line. A long text is drawn as far as there. */
export function paragraphOf(
  paper: HTMLElement,
  blocks: readonly MarkdownBlock[],
  line: number,
): HTMLElement | undefined {
  const at = blockAt(blocks, line);
  if (at < 0) return undefined;
  growTo(paper, at + paper.querySelectorAll(":scope > .char-chain").length + 1);
  if (!paragraphs(paper)[at]) growTo(paper, Number.MAX_SAFE_INTEGER);
  return paragraphs(paper)[at];
}

/** False when the line stands in no block: it is blank, or the text has become shorter. */
export function showInPaper(
  paper: HTMLElement,
  text: string,
  blocks: readonly MarkdownBlock[],
  place: TextPlace,
): boolean {
  const { line, character, length } = place;
  const block = blocks[blockAt(blocks, line)];
  const element = paragraphOf(paper, blocks, line);
  if (!block || !element) return false;
  const lines = splitLines(text);
  const wanted = (lines[line] ?? "").slice(character, character + length).trim();
  const before = [...lines.slice(block.firstLine, line), (lines[line] ?? "").slice(0, character)].join("\n");
  const skip = wanted ? before.split(wanted).length - 1 : 0;
  const range = findText(element, wanted, { skip }) ?? findText(element, wanted);
  if (range) markRange(range, element);
  else flash(element);
  return true;
}
