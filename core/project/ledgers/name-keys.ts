/**
 * Loose forms of titles and names, so that "《玉佩》" finds 玉佩. The two differ on purpose: in a title brackets may tell
 * two clues apart, in a name they only hold an aside.
 */
import { trimEndOf } from "../../text/trim-end.ts";
import { withoutNameNote } from "../bible/person-names.ts";

const QUOTES = "「」『』【】《》\"'“”‘’";
const TITLE_NOISE_RE = new RegExp(`[\\s${QUOTES}]`, "g");
const NAME_NOISE_RE = new RegExp(`[\\s${QUOTES}（）()]`, "g");

export function titleKey(title: string): string {
  return title.replace(TITLE_NOISE_RE, "").toLowerCase();
}

export function nameKey(name: string): string {
  return name.replace(NAME_NOISE_RE, "").toLowerCase();
}

/** A name as a model quotes it: 「地理」 or "地理". */
export function stripNameQuotes(name: string): string {
  return trimEndOf(name.trim().replace(/^[「『“‘"'`]+/, ""), "」』”’\"'`").trim();
}

/** A list of sections or entries that is asked for many names: by the exact title, else loosely when only one fits. */
export function titleFinder<Item>(
  items: readonly Item[],
  titleOf: (item: Item) => string,
): (name: string) => Item | undefined {
  const exact = new Map<string, Item>();
  const loose = new Map<string, Item | null>();
  for (const item of items) {
    const title = titleOf(item).trim();
    if (!exact.has(title)) exact.set(title, item);
    const key = nameKey(title);
    loose.set(key, loose.has(key) ? null : item);
  }
  return (name) => {
    const key = nameKey(name);
    return exact.get(name.trim()) ?? (key ? loose.get(key) : null) ?? undefined;
  };
}

/** The same for changes to what is there: models note behind a name who its bearer is, 苏瑶（将军）. */
export function notedTitleFinder<Item>(
  items: readonly Item[],
  titleOf: (item: Item) => string,
): (name: string) => Item | undefined {
  const find = titleFinder(items, titleOf);
  const findNoted = (name: string): Item | undefined => {
    const bare = withoutNameNote(name);
    return find(name) ?? (bare ? findNoted(bare) : undefined);
  };
  return findNoted;
}

/** The other way round: 沈青 may be 沈青（药铺当家）. A name with a note of its own isn't: 掌门（现任） is not 掌门（前任）. */
export function itemsWithNote<Item>(items: readonly Item[], titleOf: (item: Item) => string, name: string): Item[] {
  return items.filter((item) => withoutNameNote(titleOf(item)) === name.trim());
}

/** 林岳 for 掌门（林岳）: what stands behind a name may be somebody's own one. */
export function nameInNote(name: string): string {
  return /[（(]([^（()）]+)[）)]$/.exec(name.trim())?.[1]?.trim() ?? "";
}

/** The name as the people on record have it: 长老 is 长老（刑堂）. Nothing where there are two of them. */
export function nameOnRecord(people: readonly { name: string }[], name: string): string | undefined {
  const known = people.find((person) => person.name === name.trim());
  const [noted, another] = known ? [known] : itemsWithNote(people, (person) => person.name, name);
  return another ? undefined : (noted?.name ?? name);
}
