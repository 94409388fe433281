/**
 * Tells a remark by its words. Models say the same few things about their work in ever new order, and in no other words: a
 * line that has one of its own is somebody's text.
 */

export const wordList = (text: string): string[] => text.trim().split(/\s+/);

/** The test for a text that consists of these words alone. What isn't a letter doesn't count. */
export function madeOfWords(words: readonly string[]): (text: string) => boolean {
  const known = new Set(words);
  const longest = Math.max(...words.map((word) => word.length));
  return (text) => {
    const letters = text.replace(/[^\p{L}]/gu, "");
    /** Where a word may begin: up to there all is known. */
    let starts = [0];
    for (let end = 1; end <= letters.length && starts.length > 0; end++) {
      starts = starts.filter((start) => end - start <= longest);
      if (starts.some((start) => known.has(letters.slice(start, end)))) starts.push(end);
    }
    return starts.at(-1) === letters.length;
  };
}
