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
export function isInlineBlank(character: string): boolean {
  return character === " " || character === "\t" || character === "\u3000";
}

export function splitSentences(text: string): SentenceSpan[] {
  const spans: SentenceSpan[] = [];
  let start = -1;
  const close = (end: number) => {
    let trimmedEnd = end;
    while (trimmedEnd > start && isInlineBlank(text.charAt(trimmedEnd - 1))) trimmedEnd--;
    if (trimmedEnd > start) spans.push({ start, end: trimmedEnd });
    start = -1;
  };
  let i = 0;
  while (i < text.length) {
    const character = text.charAt(i);
    if (character === "\n" || character === "\r") {
      if (start >= 0) close(i);
      i++;
    } else if (start < 0 && isInlineBlank(character)) {
      i++;
    } else {
      if (start < 0) start = i;
      i++;
      if (SENTENCE_END_MARKS.includes(character)) {
        while (i < text.length && SENTENCE_END_MARKS.includes(text.charAt(i))) i++;
        while (i < text.length && SENTENCE_CLOSERS.includes(text.charAt(i))) i++;
        close(i);
      }
    }
  }
  if (start >= 0) close(text.length);
  return spans;
}
