/** Names that differ in one character: the same person, translated twice, or two. The author has to look. */

import { differInOneCharacter } from "../../checks/names/near-misses.ts";
import { listRosterNames } from "../../project/bible/fandom-roster.ts";

/** With two characters, any two people of one family would be a pair. */
const MIN_LENGTH = 3;

/** Pairs within one roster, in its order. */
export function findRosterNameVariants(roster: string): { a: string; b: string }[] {
  const names = listRosterNames(roster).filter((name) => name.length >= MIN_LENGTH && /^[\u3400-\u9fff]+$/.test(name));
  return names.flatMap((a, at) =>
    names.slice(at + 1).flatMap((b) => (a.charAt(0) === b.charAt(0) && differInOneCharacter(a, b) ? { a, b } : [])),
  );
}

/** New names that the old list has in another spelling. Who stood there before, spelled so, has not changed. */
export function findChangedRosterSpellings(
  before: readonly string[],
  after: readonly string[],
): { old: string; next: string }[] {
  const isName = (name: string) => name.length >= MIN_LENGTH && /^[\u3400-\u9fff·・]+$/.test(name);
  const old = before.filter(isName);
  const added = after.filter((name) => isName(name) && !old.includes(name));
  return added.flatMap((next) => old.flatMap((name) => (differInOneCharacter(name, next) ? { old: name, next } : [])));
}
