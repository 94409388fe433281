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

/**
 * Speech that is counted: a mark left open counts nothing, and marks of one kind may stand in each other within a line.
 * On a later line a further one shows that the speech goes on in a new paragraph, or that its closing mark was forgotten.
 */
export function dialogueSpans(text: string): TextSpan[] {
  const spans: TextSpan[] = [];
  let opener = "";
  let start = 0;
  let lineEnd = -1;
  let depth = 0;
  const open = (mark: string, index: number) => {
    [opener, start, depth] = [mark, index, 1];
    if (index <= lineEnd) return;
    const next = text.indexOf("\n", index);
    lineEnd = next < 0 ? text.length : next;
  };
  for (const { 0: mark, index } of text.matchAll(/[“”「」]/g)) {
    if (depth === 0) {
      if (mark === "“" || mark === "「") open(mark, index);
    } else if (mark === opener && index > lineEnd) {
      spans.push({ start, end: lineEnd });
      open(mark, index);
    } else if (mark === opener) {
      depth++;
    } else if (mark === PARTNERS[opener] && --depth === 0) {
      spans.push({ start, end: index + 1 });
    }
  }
  return spans;
}

/**
 * Speech between marks that aren't counted would look like none at all, also beside a few others: "走吧。" in a chapter that
 * names a “神医”. So does speech that has the same mark on both sides.
 */
export function speaksInOtherMarks(text: string): boolean {
  if (text.includes("“") !== text.includes("”")) return true;
  const count = (mark: RegExp) => text.match(mark)?.length ?? 0;
  return count(/[‘『]/g) + count(/["＂]/g) / 2 > count(/[“「]/g);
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
