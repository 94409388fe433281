/** Finds all places of many words in a text, in one walk over it: names of a cast, words of a list. */

export interface WordPlace {
  word: string;
  start: number;
}

/** No name and no word of a list is as long. One from a stranger's file may be, and looking for it would take minutes. */
export const MAX_WORD_LENGTH = 1000;

/**
 * For any number of texts. Places come in the order of the text; those of one word don't overlap, those of different words
 * may. An empty word is nowhere, nor is an endless one.
 */
export function wordSearch(words: Iterable<string>): (text: string) => WordPlace[] {
  const byFirst = new Map<number, string[]>();
  for (const word of new Set(words)) {
    if (word === "" || word.length > MAX_WORD_LENGTH) continue;
    const first = word.charCodeAt(0);
    const alike = byFirst.get(first);
    if (alike) alike.push(word);
    else byFirst.set(first, [word]);
  }
  // Most characters begin no word: a look into a table costs a tenth of one into a map.
  const begins = firstCharacters(byFirst.keys());
  return (text) => {
    const places: WordPlace[] = [];
    const ends = new Map<string, number>();
    for (let start = 0; start < text.length; start++) {
      const first = text.charCodeAt(start);
      if (begins[first] === 0) continue;
      for (const word of byFirst.get(first) ?? []) {
        if (!text.startsWith(word, start) || start < (ends.get(word) ?? 0)) continue;
        ends.set(word, start + word.length);
        places.push({ word, start });
      }
    }
    return places;
  };
}

/** 1 at each of these character codes. */
export function firstCharacters(codes: Iterable<number>): Uint8Array {
  const table = new Uint8Array(65_536);
  for (const code of codes) table[code] = 1;
  return table;
}

/** 1 for every character that belongs to one of the places. */
export function markPlaces(length: number, places: readonly WordPlace[]): Uint8Array {
  const marks = new Uint8Array(length);
  for (const { word, start } of places) marks.fill(1, start, start + word.length);
  return marks;
}
