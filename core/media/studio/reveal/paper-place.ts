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

/** False when the line stands in no block: it is blank, or the text has become shorter. */
export function showInPaper(
  paper: HTMLElement,
  text: string,
  blocks: readonly MarkdownBlock[],
  place: TextPlace,
): boolean {
  const { line, character, length } = place;
  const at = blocks.findIndex(({ firstLine, lastLine }) => firstLine <= line && line <= lastLine);
  const block = blocks[at];
  if (!block) return false;
  growTo(paper, at + paper.querySelectorAll(":scope > .char-chain").length + 1);
  let elements = paper.querySelectorAll(OWN_BLOCKS);
  if (!elements[at]) {
    growTo(paper, Number.MAX_SAFE_INTEGER);
    elements = paper.querySelectorAll(OWN_BLOCKS);
  }
  const element = elements[at];
  if (!element) return false;
  const lines = splitLines(text);
  const wanted = (lines[line] ?? "").slice(character, character + length).trim();
  const before = [...lines.slice(block.firstLine, line), (lines[line] ?? "").slice(0, character)].join("\n");
  const skip = wanted ? before.split(wanted).length - 1 : 0;
  const range = findText(element, wanted, { skip }) ?? findText(element, wanted);
  if (range) markRange(range, element);
  else flash(element);
  return true;
}
