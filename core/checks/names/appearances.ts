/** Which characters the written chapters name, and who has been gone for long. */
import type { EntityEntry } from "../../project/bible/entities.ts";
import type { AppearanceRecord } from "../../project/review/appearance-record.ts";
import { wordSearch } from "../../text/word-search.ts";

/** A single character stands in too many other words. */
export const APPEARANCE_MIN_WORD_LENGTH = 2;
/** Chapters without a character after which readers begin to forget him. */
export const APPEARANCE_WARN_AFTER = 10;

/** A character with all that the text calls him. */
export interface AppearanceWords {
  name: string;
  words: string[];
}

export function appearanceWordLists(entities: readonly EntityEntry[]): AppearanceWords[] {
  return entities.flatMap(({ title, type, aliases }) => {
    if (type !== "" && type !== "人物") return [];
    const words = [...new Set([title, ...aliases])].filter((word) => word.length >= APPEARANCE_MIN_WORD_LENGTH);
    return words.length > 0 ? [{ name: title, words }] : [];
  });
}

/** How often each name occurs in a text; names that don't are left out. */
export type MentionCounter = (text: string) => Map<string, number>;

export function mentionCounter(lists: readonly AppearanceWords[]): MentionCounter {
  const namesOf = new Map<string, string[]>();
  for (const { name, words } of lists) {
    for (const word of words) namesOf.set(word, [...(namesOf.get(word) ?? []), name]);
  }
  const search = wordSearch(namesOf.keys());
  return (text) => {
    const counts = new Map<string, number>();
    for (const { word } of search(text)) {
      for (const name of namesOf.get(word) ?? []) counts.set(name, (counts.get(name) ?? 0) + 1);
    }
    return counts;
  };
}

export function countMentions(text: string, lists: readonly AppearanceWords[]): Map<string, number> {
  return mentionCounter(lists)(text);
}

export interface ChapterMentions {
  chapter: number;
  counts: ReadonlyMap<string, number>;
}

/**
 * Everybody who is named at least once, in the order of the entity list. Remembers its last answer: in a long book one chapter
 * changes, and thousands of others are as they were.
 */
export function appearanceCollector(): (
  chapters: readonly ChapterMentions[],
  entities: readonly EntityEntry[],
) => AppearanceRecord[] {
  let knownEntities: readonly EntityEntry[] | undefined;
  let known = new Map<number, ReadonlyMap<string, number>>();
  let records = new Map<string, AppearanceRecord>();
  return (chapters, entities) => {
    if (entities !== knownEntities) {
      knownEntities = entities;
      known = new Map();
      records = emptyRecords(entities);
    }
    const present = new Map(chapters.map(({ chapter, counts }) => [chapter, counts]));
    const isFirst = known.size === 0;
    const changed = [...new Set([...known.keys(), ...present.keys()])].filter(
      (chapter) => known.get(chapter) !== present.get(chapter),
    );
    for (const chapter of changed.sort((a, b) => a - b)) {
      const [before, after] = [known.get(chapter), present.get(chapter)];
      for (const name of new Set([...(before?.keys() ?? []), ...(after?.keys() ?? [])])) {
        const record = records.get(name);
        const mentions = after?.get(name) ?? 0;
        if (!record || mentions === (before?.get(name) ?? 0)) continue;
        // Who got the last answer may still hold it.
        const own = isFirst
          ? record
          : { ...record, chapters: [...record.chapters], perChapter: { ...record.perChapter } };
        records.set(name, own);
        setMentions(own, chapter, mentions);
      }
    }
    known = present;
    return [...records.values()].filter(({ lastChapter }) => lastChapter > 0);
  };
}

function emptyRecords(entities: readonly EntityEntry[]): Map<string, AppearanceRecord> {
  const entityOf = new Map(entities.map((entity) => [entity.title, entity]));
  return new Map(
    appearanceWordLists(entities).map(({ name }) => {
      const { status = "", deathChapter = null } = entityOf.get(name) ?? {};
      const record = { name, chapters: [], totalMentions: 0, perChapter: {}, lastChapter: 0, status, deathChapter };
      return [name, record];
    }),
  );
}

function setMentions(record: AppearanceRecord, chapter: number, mentions: number): void {
  const { chapters, perChapter } = record;
  const before = perChapter[chapter] ?? 0;
  record.totalMentions += mentions - before;
  if (mentions > 0) perChapter[chapter] = mentions;
  else delete perChapter[chapter];
  if (before === 0) {
    const isLatest = chapter > record.lastChapter;
    chapters.push(chapter);
    if (!isLatest) chapters.sort((a, b) => a - b);
  } else if (mentions === 0) {
    chapters.splice(chapters.indexOf(chapter), 1);
  }
  record.lastChapter = chapters.at(-1) ?? 0;
}

export function isDeadCharacter({ status, deathChapter }: Pick<AppearanceRecord, "status" | "deathChapter">): boolean {
  return status === "死亡" || deathChapter !== null;
}

/** The living who have not been named for long, the longest gone first. */
export function appearanceWarnings(records: readonly AppearanceRecord[], currentIndex: number): AppearanceRecord[] {
  return records
    .filter((record) => !isDeadCharacter(record) && currentIndex - record.lastChapter >= APPEARANCE_WARN_AFTER)
    .sort((a, b) => a.lastChapter - b.lastChapter);
}
