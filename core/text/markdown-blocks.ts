/**
 * The blocks that a text is drawn in. Whoever looks for the place of a line counts the same blocks as the one who draws
 * them, so both ask here.
 */
import { splitLines } from "./lines.ts";

export interface MarkdownBlock {
  kind: "rule" | "heading" | "quote" | "list" | "text";
  /** Counted from 0; both lines belong to the block. */
  firstLine: number;
  lastLine: number;
}

/** Rules and headings stand alone; lines of any other kind join those of their kind above them. */
export function markdownBlocks(text: string, bullets = "-*", lines = splitLines(text)): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = [];
  let open: MarkdownBlock | undefined;
  for (const [at, line] of lines.entries()) {
    const kind = kindOf(line, bullets);
    if (kind && kind === open?.kind && kind !== "rule" && kind !== "heading") open.lastLine = at;
    else {
      open = kind && { kind, firstLine: at, lastLine: at };
      if (open) blocks.push(open);
    }
  }
  return blocks;
}

/** Nothing for a blank line. */
function kindOf(line: string, bullets: string): MarkdownBlock["kind"] | undefined {
  const start = line.trimStart();
  if (start === "") return undefined;
  const first = start.charAt(0);
  // Nearly every line of a book is prose, and a book may come as one text.
  if (!"-*#>".includes(first) && !bullets.includes(first)) return "text";
  if (/^ {0,3}(?:-{3,}|\*{3,})\s*$/.test(line)) return "rule";
  if (/^#{1,6}\s+\S/.test(line)) return "heading";
  if (/^ {0,3}>/.test(line)) return "quote";
  return bullets.includes(first) && /\s/.test(start.charAt(1)) ? "list" : "text";
}
