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

/** The byte-order mark that some editors put in front of a file is no part of its first line: it would hide a heading. */
export function splitLines(text: string): string[] {
  return normalizeNewlines(text.replace(/^\uFEFF/, "")).split("\n");
}

/** The same lines one after another, for whoever stops at the first that will do. */
export function* eachLine(text: string): Generator<string> {
  const normalized = normalizeNewlines(text.replace(/^\uFEFF/, ""));
  let start = 0;
  for (let end = normalized.indexOf("\n"); end >= 0; end = normalized.indexOf("\n", start)) {
    yield normalized.slice(start, end);
    start = end + 1;
  }
  yield normalized.slice(start);
}

/** The same lines as places in the text, every byte in one of them: for editors that must leave the others alone. */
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

/** For each line the next one that isn't blank, and "" below the last. In one pass: some replies are thousands of blank lines. */
export function writtenBelow(lines: readonly string[]): string[] {
  const below = lines.map(() => "");
  for (let at = lines.length - 2; at >= 0; at--) {
    const next = lines[at + 1] ?? "";
    below[at] = next.trim() ? next : (below[at + 1] ?? "");
  }
  return below;
}
