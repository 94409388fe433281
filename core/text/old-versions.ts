/** Which of the old texts a new one is a version of, for lists of thousands of lines. */
import { pairIndex, pairsOf, placesAt } from "./character-pairs.ts";

/**
 * For each new text the place of its old version, which has more than half of the longer one in common with it, or stands in it
 * whole. A copy comes before all others, then the closest of those that begin alike; no old text has two new versions.
 */
export function oldVersions(old: readonly string[], next: readonly string[]): (number | undefined)[] {
  const copies = copiesOf(old, next);
  if (!copies.includes(undefined)) return copies;
  const taken = new Set(copies);
  const before = pairIndex(old);
  return next.map((text, i) => {
    if (copies[i] !== undefined) return copies[i];
    const pairs = new Set(pairsOf(text));
    let closest: number | undefined;
    let most = 0;
    before.countCommon(pairs).forEach((common, at) => {
      const size = before.sizes[at] ?? 0;
      const share = common / Math.max(size, pairs.size);
      const isVersion = share > 0.5 || (common === size && common > 2);
      if (!isVersion || taken.has(at)) return;
      const closeness = share + Number(old[at]?.slice(0, 2) === text.slice(0, 2));
      if (closeness > most) [closest, most] = [at, closeness];
    });
    taken.add(closest);
    return closest;
  });
}

/** For a few words of a text: finds the place of the one that has most of them. */
export function closestFinder(texts: readonly string[]): (words: string) => number | undefined {
  const index = pairIndex(texts);
  return (words) => {
    let closest: number | undefined;
    let most = 0;
    index.countCommon(new Set(pairsOf(words))).forEach((common, at) => {
      if (common > most) [closest, most] = [at, common];
    });
    return closest;
  };
}

/** Whether one of the texts has half of what stands in the other, in whatever order. */
export function tellTheSame(one: string, other: string): boolean {
  const [before, now] = [new Set(pairsOf(one)), new Set(pairsOf(other))];
  const common = [...now].filter((pair) => before.has(pair)).length;
  return common * 2 >= Math.min(before.size, now.size);
}

function copiesOf(old: readonly string[], next: readonly string[]): (number | undefined)[] {
  const places = new Map<string, number[]>();
  // The last first, so that the first is taken first.
  for (let at = old.length - 1; at >= 0; at--) placesAt(places, old[at] ?? "").push(at);
  return next.map((text) => places.get(text)?.pop());
}
