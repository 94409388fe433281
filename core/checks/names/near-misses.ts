/** Spellings that differ from a known name in one character: a typo, a drifting transliteration, or somebody new. */
import { areTakenForEachOther } from "../../text/likeness.ts";
import { beginsWord, isOrdinaryWord } from "../../text/ordinary-words.ts";
import { isOtherSpeech } from "./spelling.ts";

export interface NameNearMiss {
  /** The known name. */
  expected: string;
  /** What the text has instead. */
  found: string;
  count: number;
}

type NearMissFinder = (text: string, limit?: number) => NameNearMiss[];

const NAME_DRIFT_MIN_LENGTH = 3;
/** Of a name that may begin a stretch: a single character begins far too many. */
const MIN_BEGINNING_LENGTH = 2;
const LIMIT = 8;

export function findNameNearMisses(
  names: readonly string[],
  text: string,
  { minLength = NAME_DRIFT_MIN_LENGTH, limit = LIMIT }: { minLength?: number; limit?: number } = {},
): NameNearMiss[] {
  return nearMissFinder(names, minLength)(text, limit);
}

/** For many texts against the same names, which are sorted out only once. */
export function nearMissFinder(names: readonly string[], minLength = NAME_DRIFT_MIN_LENGTH): NearMissFinder {
  const all = new Set(names.map((name) => name.trim()));
  const known = [...all].filter((name) => name.length >= minLength);
  /** 林青说 is 林青 saying something, not 林青云 misspelt. */
  const beginsWithName = (stretch: string) => {
    for (let end = MIN_BEGINNING_LENGTH; end < stretch.length; end++) if (all.has(stretch.slice(0, end))) return true;
    return false;
  };
  /** By length, then by first character: a near miss shares both with the name it misses. */
  const groups = new Map<number, Map<string, string[]>>();
  for (const name of known) {
    const group = groups.get(name.length) ?? new Map<string, string[]>();
    const alike = group.get(name.charAt(0)) ?? [];
    groups.set(name.length, group.set(name.charAt(0), [...alike, name]));
  }
  const lengths = [...groups.keys()].sort((a, b) => a - b);

  return (text, limit = LIMIT) => {
    const misses = new Map<string, NameNearMiss>();
    for (const length of lengths) {
      for (let start = 0; start + length <= text.length; start++) {
        const alike = groups.get(length)?.get(text.charAt(start));
        if (!alike) continue;
        const found = text.slice(start, start + length);
        if (all.has(found) || !IDEOGRAPHS_RE.test(found)) continue;
        const expected = alike.find((name) => differInOneCharacter(name, found));
        if (!expected || beginsWithName(found) || isSpeech(text, start, expected)) continue;
        const miss = misses.get(found);
        if (miss) miss.count++;
        else misses.set(found, { expected, found, count: 1 });
      }
    }
    return [...misses.values()]
      .sort((a, b) => b.count - a.count || (a.expected < b.expected ? -1 : a.expected > b.expected ? 1 : 0))
      .slice(0, limit);
  };
}

/** 林小姐 is how somebody is addressed, not 林小雨 misspelt; and 跟方家渐渐隔离 doesn't speak of 方鸿渐. */
function isSpeech(text: string, start: number, expected: string): boolean {
  const end = start + expected.length;
  const found = text.slice(start, end);
  const isOther = (character: string, at: number) =>
    character !== expected.charAt(at) && isOtherSpeech(character, expected.charAt(at));
  if ([...found].some(isOther)) return true;
  if ([...found].every((character, at) => areTakenForEachOther(character, expected.charAt(at)))) return false;
  const isAddress = found.slice(0, -2) === expected.slice(0, -2) && isOrdinaryWord(found.slice(-2));
  return isAddress || beginsWord(text, end - 1);
}

const IDEOGRAPHS_RE = /^[\u3400-\u9fff]+$/;

/** One character stands in the place of another; the rest is the same. */
export function differInOneCharacter(a: string, b: string): boolean {
  let differences = 0;
  for (let i = 0; i < a.length; i++) if (a.charCodeAt(i) !== b.charCodeAt(i)) differences++;
  return a.length === b.length && differences === 1;
}
