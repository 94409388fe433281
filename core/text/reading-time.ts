/** A notice goes by itself: a long one only when it can have been read. */
const MS_PER_CHARACTER = 130;
const LONGEST_MS = 20_000;

export function readingTime(text: string): number {
  return Math.min(text.length * MS_PER_CHARACTER, LONGEST_MS);
}
