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
