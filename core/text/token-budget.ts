/** What a text costs in a prompt, by estimate, and the beginning or end of it that fits into a budget. */

import { cutToLength, cutToTail } from "./word-count.ts";

/** How much of its share a cut keeps: Chinese and Latin text, which cost differently, are rarely spread evenly. */
const CUT_MARGIN = 0.95;

/** One token for each Chinese character or full-width sign, a quarter for everything else. */
export function estimateTokens(text: string | undefined): number {
  if (!text) return 0;
  let chinese = 0;
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i);
    if (
      (code >= 0x4e00 && code <= 0x9fff) ||
      (code >= 0x3400 && code <= 0x4dbf) ||
      (code >= 0x3000 && code <= 0x303f) ||
      (code >= 0xff00 && code <= 0xffef)
    ) {
      chinese++;
    }
  }
  return Math.ceil(chinese + (text.length - chinese) / 4);
}

/** The beginning of a text within a budget, ending at a line break when one lies in its last tenth. */
export function headByTokens(text: string, budget: number): string {
  const length = lengthWithin(text, budget);
  if (length >= text.length) return text;
  const head = cutToLength(text, length);
  const lineBreak = head.lastIndexOf("\n");
  return lineBreak >= Math.floor(head.length * 0.9) ? head.slice(0, lineBreak) : head;
}

/** The end of a text within a budget, beginning after a line break when one lies in its first tenth. */
export function tailByTokens(text: string, budget: number): string {
  const length = lengthWithin(text, budget);
  if (length >= text.length) return text;
  const tail = cutToTail(text, length);
  const lineBreak = tail.indexOf("\n");
  return lineBreak > 0 && lineBreak <= Math.max(1, Math.floor(tail.length * 0.1)) ? tail.slice(lineBreak + 1) : tail;
}

/** Takes each item that still fits, in order; one that doesn't is skipped, so a shorter one after it may still go in. */
export function takeWithinBudget<Item>(
  items: readonly Item[],
  budget: number,
  tokensOf: (item: Item) => number,
): Item[] {
  let left = budget;
  return items.filter((item) => {
    const tokens = tokensOf(item);
    if (tokens > left) return false;
    left -= tokens;
    return true;
  });
}

/** How many of `all` parts have to go until what is rendered without them fits; `all` when nothing is short enough. */
export function leastDropped(all: number, budget: number, render: (dropped: number) => string): number {
  let [low, high] = [0, all];
  while (low < high) {
    const middle = Math.floor((low + high) / 2);
    if (estimateTokens(render(middle)) <= budget) high = middle;
    else low = middle + 1;
  }
  return low;
}

function lengthWithin(text: string, budget: number): number {
  if (budget <= 0) return 0;
  const tokens = estimateTokens(text);
  return tokens <= budget ? text.length : Math.floor(((text.length * budget) / tokens) * CUT_MARGIN);
}
