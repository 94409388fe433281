import { lettersOf } from "./letters.ts";

/** The pairs of neighbouring characters in a text: what two versions of it have in common, in whatever order. */
export function pairsOf(text: string): string[] {
  const letters = lettersOf(text);
  return Array.from(letters.slice(1), (letter, at) => `${letters[at]}${letter}`);
}

export function placesAt(places: Map<string, number[]>, key: string): number[] {
  const found = places.get(key) ?? [];
  if (found.length === 0) places.set(key, found);
  return found;
}

interface PairIndex {
  /** How many pairs each text has. */
  sizes: readonly number[];
  /** How many of the given pairs each text has; good until it is asked again. */
  countCommon(pairs: ReadonlySet<string>): Uint32Array;
}

export function pairIndex(texts: readonly string[]): PairIndex {
  const places = new Map<string, number[]>();
  const sizes = texts.map((text, at) => {
    const pairs = new Set(pairsOf(text));
    for (const pair of pairs) placesAt(places, pair).push(at);
    return pairs.size;
  });
  const counts = new Uint32Array(texts.length);
  return {
    sizes,
    countCommon: (pairs) => {
      counts.fill(0);
      for (const pair of pairs) for (const at of places.get(pair) ?? []) counts[at] = (counts[at] ?? 0) + 1;
      return counts;
    },
  };
}
