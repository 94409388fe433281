/** Looks for many words in one text. Most of them are not in it, and that should cost next to nothing. */

/** More slots than the text has characters: then few words that it doesn't hold find their pairs marked. */
const SLOTS_PER_CHARACTER = 8;
const MAX_SLOTS = 1 << 20;

/** Answers whether the text contains a word, after one look at every pair of neighbouring characters in it. */
export function wordFinder(text: string): (word: string) => boolean {
  const slots = 2 ** Math.ceil(Math.log2(text.length * SLOTS_PER_CHARACTER + 1));
  const marks = new Uint8Array(Math.min(slots, MAX_SLOTS));
  const slotOf = (source: string, at: number) =>
    (Math.imul(source.charCodeAt(at), 0x9e3d) ^ source.charCodeAt(at + 1)) & (marks.length - 1);
  for (let at = 0; at + 1 < text.length; at++) marks[slotOf(text, at)] = 1;
  return (word) => {
    for (let at = 0; at + 1 < word.length; at++) if (marks[slotOf(word, at)] !== 1) return false;
    return text.includes(word);
  };
}
