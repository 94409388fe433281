/** Sentences of Chinese prose, as places in the text. */

export const SENTENCE_END_MARKS = "。！？!?…";
/** Closing quotation marks and brackets, which stay with the sentence end that they follow. */
export const SENTENCE_CLOSERS = "”’」』）)】》〉";

export interface SentenceSpan {
  start: number;
  /** Exclusive. */
  end: number;
}

/** A blank within a line: space, tab or the full-width space. */
function isInlineBlank(character: string): boolean {
  return character === " " || character === "\t" || character === "\u3000";
}

/** Where a sentence ends: at a line break, or behind its marks and what closes after them. */
const SENTENCE_END_RE = new RegExp(`[\\r\\n]|[${SENTENCE_END_MARKS}]+[${SENTENCE_CLOSERS}]*`, "g");

export function splitSentences(text: string): SentenceSpan[] {
  const spans: SentenceSpan[] = [];
  const add = (from: number, to: number) => {
    let [start, end] = [from, to];
    while (start < end && isInlineBlank(text.charAt(start))) start++;
    while (end > start && isInlineBlank(text.charAt(end - 1))) end--;
    if (end > start) spans.push({ start, end });
  };
  let start = 0;
  for (const { 0: mark, index } of text.matchAll(SENTENCE_END_RE)) {
    const next = index + mark.length;
    add(start, mark === "\n" || mark === "\r" ? index : next);
    start = next;
  }
  add(start, text.length);
  return spans;
}

/** A text that broke off, up to its last whole sentence; all of it when there is none. */
export function wholeSentences(text: string): string {
  const last = [...text.matchAll(SENTENCE_END_RE)].findLast(([mark]) => mark.trim() !== "");
  return last ? text.slice(0, last.index + last[0].length) : text;
}
