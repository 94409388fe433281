/** Makes names out of the word banks, and finds those that the book has already. */
import { mentionCounter } from "../../checks/names/appearances.ts";
import { buildEntityNameIndex, type EntityEntry } from "../../project/bible/entities.ts";
import { MIN_NAME_FORM_LENGTH } from "../../project/bible/person-names.ts";
import { NAME_GENRE_KEYWORDS, NAME_WORD_BANKS, type NameGenre } from "./word-banks.ts";

/** Draws per name before every combination is gone through. */
const DRAWS_PER_NAME = 20;

export function detectNameGenre(genre: string): NameGenre {
  const text = genre.trim().toLowerCase();
  const found = NAME_GENRE_KEYWORDS.find(([, keywords]) => keywords.some((word) => text.includes(word)));
  return found?.[0] ?? "xuanhuan";
}

/** Numbers from 0 up to 1; the same seed always gives the same ones. */
export function createSeededRandom(seed: number = Date.now()): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

function shuffleInPlace<Item>(items: Item[], random: () => number): Item[] {
  for (let last = items.length - 1; last > 0; last--) {
    const other = Math.floor(random() * (last + 1));
    [items[last], items[other]] = [items[other] as Item, items[last] as Item];
  }
  return items;
}

interface NameRequest {
  genre: NameGenre;
  categoryId: string;
  count: number;
  seed?: number;
}

/** Distinct names; fewer than asked for only where the words don't give more. */
export function generateLocalNames({ genre, categoryId, count, seed }: NameRequest): string[] {
  const category = NAME_WORD_BANKS[genre].categories.find(({ id }) => id === categoryId);
  if (!category || count <= 0) return [];
  const { first, second } = category;
  const random = createSeededRandom(seed);
  const allNames = () =>
    shuffleInPlace(
      first.flatMap((start) => second.map((end) => start + end)),
      random,
    );
  if (first.length * second.length <= count) return allNames();
  const draw = (words: readonly string[]) => words[Math.floor(random() * words.length)] ?? "";
  const names = new Set<string>();
  for (let draws = count * DRAWS_PER_NAME; draws > 0 && names.size < count; draws--)
    names.add(draw(first) + draw(second));
  return names.size < count ? allNames().slice(0, count) : [...names];
}

/** Where the book uses a name already. */
export interface NameClash {
  /** Occurrences in the chapters. */
  mentions: number;
  /** The title of the entity that has the name, as its own or as another of its names. */
  entityTitle?: string;
}

/** In the order of the names; nothing for one that is free. */
export function checkNameClashes(
  names: readonly string[],
  entities: readonly EntityEntry[],
  chapterTexts: readonly string[],
): (NameClash | undefined)[] {
  const titles = new Map(buildEntityNameIndex(entities).map(({ name, title }) => [name, title]));
  const searched = names.filter((name) => name.length >= MIN_NAME_FORM_LENGTH);
  const countMentions = mentionCounter(searched.map((name) => ({ name, words: [name] })));
  const totals = new Map<string, number>();
  for (const text of chapterTexts) {
    for (const [name, mentions] of countMentions(text)) totals.set(name, (totals.get(name) ?? 0) + mentions);
  }
  return names.map((name) => {
    const entityTitle = titles.get(name);
    const mentions = totals.get(name) ?? 0;
    return mentions > 0 || entityTitle !== undefined
      ? { mentions, ...(entityTitle !== undefined && { entityTitle }) }
      : undefined;
  });
}
