/** What characters say in a chapter. Two answers, because a quotation mark left open means different things. */
import type { SentenceSpan as TextSpan } from "../../text/sentences.ts";

export type { TextSpan };

const PARTNERS: Readonly<Record<string, string>> = { "“": "”", "「": "」", "『": "』" };

/**
 * Speech that findings are spared in: better too much than too little, so a mark left open holds to the end of the text.
 * Other marks within a quotation are part of it.
 */
export function quotedSpans(text: string): TextSpan[] {
  const spans: TextSpan[] = [];
  for (const { 0: opener, index } of text.matchAll(/[“「『]/g)) {
    if (index < (spans.at(-1)?.end ?? 0)) continue;
    const close = text.indexOf(PARTNERS[opener] ?? "", index);
    spans.push({ start: index, end: close < 0 ? text.length : close + 1 });
  }
  return spans;
}

/** Speech that is counted: a mark left open counts nothing, and marks of one kind may stand in each other. */
export function dialogueSpans(text: string): TextSpan[] {
  const spans: TextSpan[] = [];
  let opener = "";
  let start = 0;
  let depth = 0;
  for (const { 0: mark, index } of text.matchAll(/[“”「」]/g)) {
    if (depth === 0) {
      if (mark !== "“" && mark !== "「") continue;
      opener = mark;
      start = index;
      depth = 1;
    } else if (mark === opener) {
      depth++;
    } else if (mark === PARTNERS[opener] && --depth === 0) {
      spans.push({ start, end: index + 1 });
    }
  }
  return spans;
}

/** Whether an offset lies in one of the spans, which stand in the order of the text. */
export function spanTest(spans: readonly TextSpan[]): (offset: number) => boolean {
  return (offset) => {
    let low = 0;
    let high = spans.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((spans[middle]?.end ?? 0) <= offset) low = middle + 1;
      else high = middle;
    }
    return (spans[low]?.start ?? Number.POSITIVE_INFINITY) <= offset;
  };
}
