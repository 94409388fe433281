/** Lines of a text. Only LF, CR-LF and a lone CR end a line; U+2028 and its like are part of the line they stand in. */

export type LineEnding = "\n" | "\r\n";

/** Where a line stands in its text: from `start` to `end` without its line break; `next` is where the next line begins. */
export interface LineSpan {
  start: number;
  end: number;
  next: number;
}

export function normalizeNewlines(text: string): string {
  return text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text;
}

/** The ending that an editor gives to the lines it adds to this text. */
export function detectLineEnding(text: string): LineEnding {
  return text.includes("\r\n") ? "\r\n" : "\n";
}

export function splitLines(text: string): string[] {
  return normalizeNewlines(text).split("\n");
}

/** The same lines as `splitLines`, as places in the text: for editors that must leave every other byte alone. */
export function lineSpans(text: string): LineSpan[] {
  const spans: LineSpan[] = [];
  const breaks = /\r\n?|\n/g;
  let start = 0;
  for (let match = breaks.exec(text); match; match = breaks.exec(text)) {
    spans.push({ start, end: match.index, next: breaks.lastIndex });
    start = breaks.lastIndex;
  }
  spans.push({ start, end: text.length, next: text.length });
  return spans;
}
