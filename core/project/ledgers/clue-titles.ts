/**
 * Which entries of the foreshadowing ledger a reply speaks of. Models are asked to copy the titles; some add what happened, or
 * name several in one line.
 */
import { trimEndOf } from "../../text/trim-end.ts";
import { stripNameQuotes, titleKey } from "./name-keys.ts";

interface KeyedTitle {
  title: string;
  /** "" for one that a loose title could confuse with another. */
  key: string;
}

export function keyedEntries<Entry extends { title: string }>(entries: readonly Entry[]): (Entry & KeyedTitle)[] {
  const keys = entries.map(({ title }) => titleKey(title));
  const namesakes = new Map<string, number>();
  for (const key of keys) namesakes.set(key, (namesakes.get(key) ?? 0) + 1);
  return entries.map((entry, at) => ({ ...entry, key: namesakes.get(keys[at] ?? "") === 1 ? (keys[at] ?? "") : "" }));
}

/** The update of an entry: the first with its exact title, else the only one that means it loosely. */
export function updateFinder<Update extends { title: string }>(
  updates: readonly Update[],
): (entry: KeyedTitle) => Update | undefined {
  const exact = new Map<string, Update>();
  const loose = new Map<string, Update | undefined>();
  for (const update of updates) {
    const title = update.title.trim();
    if (!exact.has(title)) exact.set(title, update);
    const key = titleKey(title);
    loose.set(key, loose.has(key) ? undefined : update);
  }
  return ({ title, key }) => exact.get(title) ?? (key ? loose.get(key) : undefined);
}

/** Whether an entry is found by the title. */
export function titleLookup(entries: readonly KeyedTitle[]): (title: string) => boolean {
  const titles = new Set(entries.map(({ title }) => title));
  const keys = new Set(entries.flatMap(({ key }) => key || []));
  return (title) => titles.has(title.trim()) || keys.has(titleKey(title));
}

/** The titles that stand in one which no entry has, each as it is found, or else without its remark. */
export function titlesIn(written: string, isKnown: (title: string) => boolean): string[] {
  const find = (title: string) => titleForms(title).find(isKnown);
  const whole = find(written);
  if (whole !== undefined) return [whole];
  const bare = (title: string) => titleForms(title).at(-1) ?? title;
  const pieces = written.match(/(?:[^、（(]|[（(][^）)]*[）)]?)+/g) ?? [];
  return pieces.some(find) ? pieces.map((piece) => find(piece) ?? bare(piece)) : [bare(written)];
}

/** 断香木匣（林舟打开了它） and 断香木匣——打开了, with the remark and without. */
function titleForms(written: string): string[] {
  const title = trimEndOf(written.trim(), "。；;");
  const dash = title.search(/[—–]|\s-\s/);
  const forms = [title, dash > 0 ? title.slice(0, dash) : title];
  return forms.flatMap((form) => [form, form.trim().replace(/[（(][^（()）]*[）)]$/, "")]).map(stripNameQuotes);
}
