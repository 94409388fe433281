/** Which characters the written chapters name, and who has been gone for long. */
import { type EntityEntry, isPerson } from "../../project/bible/entities.ts";
import type { AppearanceRecord } from "../../project/review/appearance-record.ts";
import { pauseWhenDue } from "../../text/long-work.ts";
import { wordSearch } from "../../text/word-search.ts";

/** A single character stands in too many other words. */
const APPEARANCE_MIN_WORD_LENGTH = 2;
/** Chapters without a character after which readers begin to forget him. */
export const APPEARANCE_WARN_AFTER = 10;

/** A character with all that the text calls him. */
interface AppearanceWords {
  name: string;
  words: string[];
}

export function appearanceWordLists(entities: readonly EntityEntry[]): AppearanceWords[] {
  return entities.filter(isPerson).flatMap(({ title, aliases }) => {
    const words = [...new Set([title, ...aliases])].filter((word) => word.length >= APPEARANCE_MIN_WORD_LENGTH);
    return words.length > 0 ? [{ name: title, words }] : [];
  });
}

/** How often each name occurs in a text; names that don't are left out. */
type MentionCounter = (text: string) => Map<string, number>;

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

interface ChapterMentions {
  chapter: number;
  counts: ReadonlyMap<string, number>;
}

/** Past this many changed chapters it is quicker to count the whole book again. */
const FEW_CHAPTERS = 10;

/** Everybody who is named at least once, in the order of the entity list. */
type AppearanceCollector = (
  chapters: readonly ChapterMentions[],
  entities: readonly EntityEntry[],
) => Promise<AppearanceRecord[]>;

/** Remembers its last answer: in a long book one chapter changes, and thousands of others are as they were. */
export function appearanceCollector(): AppearanceCollector {
  let known: {
    entities: readonly EntityEntry[];
    counts: ReadonlyMap<number, ChapterMentions["counts"]>;
    records: ReadonlyMap<string, AppearanceRecord>;
  } = { entities: [], counts: new Map(), records: new Map() };
  return async (chapters, entities) => {
    const counts = new Map(chapters.map((chapter) => [chapter.chapter, chapter.counts]));
    const changed = [...new Set([...known.counts.keys(), ...counts.keys()])].filter(
      (chapter) => known.counts.get(chapter) !== counts.get(chapter),
    );
    const records =
      entities === known.entities && changed.length <= FEW_CHAPTERS
        ? withChangedChapters(known.records, known.counts, counts, changed)
        : await countAll(chapters, entities);
    known = { entities, counts, records };
    return [...records.values()].filter(({ lastChapter }) => lastChapter > 0);
  };
}

async function countAll(
  chapters: readonly ChapterMentions[],
  entities: readonly EntityEntry[],
): Promise<Map<string, AppearanceRecord>> {
  const records = emptyRecords(entities);
  for (const { chapter, counts } of [...chapters].sort((a, b) => a.chapter - b.chapter)) {
    await pauseWhenDue();
    for (const [name, mentions] of counts) {
      const record = records.get(name);
      if (!record) continue;
      record.chapters.push(chapter);
      record.perChapter[chapter] = mentions;
      record.totalMentions += mentions;
      record.lastChapter = chapter;
    }
  }
  return records;
}

/** Who got the last answer may still hold its records, so those that change are copied. */
function withChangedChapters(
  before: ReadonlyMap<string, AppearanceRecord>,
  oldCounts: ReadonlyMap<number, ChapterMentions["counts"]>,
  newCounts: ReadonlyMap<number, ChapterMentions["counts"]>,
  changed: readonly number[],
): Map<string, AppearanceRecord> {
  const records = new Map(before);
  for (const chapter of changed) {
    const [old, now] = [oldCounts.get(chapter), newCounts.get(chapter)];
    for (const name of new Set([...(old?.keys() ?? []), ...(now?.keys() ?? [])])) {
      const record = records.get(name);
      const mentions = now?.get(name) ?? 0;
      const difference = mentions - (old?.get(name) ?? 0);
      if (!record || difference === 0) continue;
      const { [chapter]: _, ...perChapter } = record.perChapter;
      if (mentions > 0) perChapter[chapter] = mentions;
      const chapters = Object.keys(perChapter).map(Number);
      records.set(name, {
        ...record,
        chapters,
        perChapter,
        totalMentions: record.totalMentions + difference,
        lastChapter: chapters.at(-1) ?? 0,
      });
    }
  }
  return records;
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

function isDeadCharacter({ status, deathChapter }: Pick<AppearanceRecord, "status" | "deathChapter">): boolean {
  return status === "死亡" || deathChapter !== null;
}

/** The living who have not been named for long, the longest gone first. */
export function appearanceWarnings(records: readonly AppearanceRecord[], currentIndex: number): AppearanceRecord[] {
  return records
    .filter((record) => !isDeadCharacter(record) && currentIndex - record.lastChapter >= APPEARANCE_WARN_AFTER)
    .sort((a, b) => a.lastChapter - b.lastChapter);
}
