/** What the browser's own dictionary knows of Chinese. Some devices come without one: there nothing counts as a word. */

let wordCount: ((text: string) => number) | undefined;

function createCounter(): (text: string) => number {
  if (typeof Intl.Segmenter !== "function") return () => 0;
  const segmenter = new Intl.Segmenter("zh", { granularity: "word" });
  const count = (text: string) => [...segmenter.segment(text)].length;
  // Without a dictionary this is one word, or three.
  return count("他们的") === 2 ? count : () => 0;
}

export function isOrdinaryWord(text: string): boolean {
  wordCount ??= createCounter();
  return wordCount(text) === 1;
}

/** 经 in 以经常: whether the character makes a word with the next one. False for the last one of the text. */
export function beginsWord(text: string, at: number): boolean {
  return at >= 0 && at + 1 < text.length && isOrdinaryWord(text.slice(at, at + 2));
}
