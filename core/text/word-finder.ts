/** Looks for many words in one text. Most of them are not in it, and that should cost next to nothing. */

/** More slots than the text has characters: then few words that it doesn't hold find their pairs marked. */
const SLOTS_PER_CHARACTER = 8;
const MAX_SLOTS = 1 << 20;

/** Answers whether the text contains a word, after one look at every pair of neighbouring characters in it. */
export function wordFinder(text: string): (word: string) => boolean {
  const slots = Math.min(2 ** Math.ceil(Math.log2(text.length * SLOTS_PER_CHARACTER + 1)), MAX_SLOTS);
  // A bit for each: a book has thousands of chapters, and the browser stops the page to clear up larger tables.
  const marks = new Uint8Array(Math.ceil(slots / 8));
  const slotOf = (source: string, at: number) =>
    (Math.imul(source.charCodeAt(at), 0x9e3d) ^ source.charCodeAt(at + 1)) & (slots - 1);
  for (let at = 0; at + 1 < text.length; at++) {
    const slot = slotOf(text, at);
    marks[slot >> 3] = (marks[slot >> 3] ?? 0) | (1 << (slot & 7));
  }
  const isMarked = (slot: number) => (((marks[slot >> 3] ?? 0) >> (slot & 7)) & 1) === 1;
  return (word) => {
    for (let at = 0; at + 1 < word.length; at++) if (!isMarked(slotOf(word, at))) return false;
    return text.includes(word);
  };
}
