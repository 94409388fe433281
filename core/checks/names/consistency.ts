/**
 * Holds the chapters against the book's list of entities: names that are written in two ways, and dead characters who act.
 * Both are guesses from the letters alone, so they are told as hints.
 */
import { deathOf, type EntityEntry, isPerson } from "../../project/bible/entities.ts";
import type { ConsistencyIssue } from "../../project/review/check-issue.ts";
import { type ChapterText, type IssueOccurrence, occurrenceAt } from "../../project/review/issue-occurrence.ts";
import { markPlaces, type WordPlace, wordSearch } from "../../text/word-search.ts";
import {
  CONSISTENCY_MIN_NAME_LENGTH,
  findMisspellings,
  type Misspelling,
  type SpellingIndex,
  spellingIndex,
} from "./spelling.ts";

interface DeadEntity {
  title: string;
  deathChapter: number;
}

/** What the scan needs of the entities, sorted out once for all chapters. */
export interface ConsistencyContext {
  findNames(text: string): WordPlace[];
  spellings: SpellingIndex;
  dead: readonly DeadEntity[];
}

interface DriftCandidate {
  /** What the text has. */
  word: string;
  /** The title that it is close to. */
  entity: string;
  distance: number;
  occurrence: IssueOccurrence;
}

interface ResurrectionHit {
  title: string;
  occurrence: IssueOccurrence;
}

export interface ChapterConsistency {
  drift: DriftCandidate[];
  resurrection: ResurrectionHit[];
}

/** Characters on either side of a name that tell what its bearer does. */
const RESURRECTION_WINDOW = 10;
const ACTION_CHARACTERS = /[说看走笑喝问打冲站转握砍劈跑跳拿抓瞪喊骂杀拔剑挥]/;
/** Somebody remembers him, or speaks of his death. 死死盯着 and 该死 are no death. */
const RECALL_WORDS =
  /回忆|想起|忆起|记得|当年|曾经|生前|遗言|遗物|遗像|遗体|灵堂|祭奠|墓|幻觉|梦中|梦里|梦见|画像|照片|追忆|怀念|讲述|说起|(?<![该拼找送受作死])死(?!死)|尸体|尸首|坟|下葬|灵位|牌位|忌日|报仇|凶手|去世|过世|在世|在天之灵|走了.{0,4}年/;
/** 林晚砍死了他: there it is she who acts, unless somebody did it to her. */
const KILLING = /[杀砍打刺射毒掐劈捅]死|去死/g;
const SUFFERING = /[被让叫给]/;
/** 要是林晚还在, 替林晚打赢了, 林晚留下的玉佩: others act. */
const ABSENT_BEFORE = /(?:要是|若是|如果|倘若|假如|像|替|为了?|杀了?)$/;
const ABSENT_AFTER = /^(?:若是|若还|要是|如果|留下的)/;

export function consistencyContext(entities: readonly EntityEntry[]): ConsistencyContext {
  const isLong = (name: string) => name.length >= CONSISTENCY_MIN_NAME_LENGTH;
  return {
    findNames: wordSearch(entities.flatMap(({ title, aliases }) => [title, ...aliases]).filter(isLong)),
    spellings: spellingIndex(entities.map((entity) => ({ title: entity.title, isPerson: isPerson(entity) }))),
    dead: entities.flatMap((entity) => {
      const deathChapter = deathOf(entity);
      return isLong(entity.title) && deathChapter !== undefined ? [{ title: entity.title, deathChapter }] : [];
    }),
  };
}

export function scanChapterConsistency(
  { findNames, spellings, dead }: ConsistencyContext,
  chapter: ChapterText,
): ChapterConsistency {
  const { index, content } = chapter;
  const names = findNames(content);
  const misspellings = findMisspellings(spellings, content, markPlaces(content.length, names));
  const deadBefore = new Set(dead.flatMap(({ title, deathChapter }) => (deathChapter < index ? [title] : [])));
  return {
    drift: misspellings.map(({ start, ...found }) => ({
      ...found,
      occurrence: occurrenceAt(chapter, start, found.word.length),
    })),
    resurrection: names
      .filter((place) => deadBefore.has(place.word) && !insideLongerName(place, names) && acts(content, place))
      .map(({ word, start }) => ({ title: word, occurrence: occurrenceAt(chapter, start, word.length) })),
  };
}

/** The dead 林晚 isn't there whenever 林晚晴 is. */
function insideLongerName({ word, start }: WordPlace, names: readonly WordPlace[]): boolean {
  const end = start + word.length;
  return names.some(
    (other) => other.word.length > word.length && other.start <= start && other.start + other.word.length >= end,
  );
}

/** 令狐冲 and 李剑 do nothing by their names alone. */
function acts(content: string, { word, start }: WordPlace): boolean {
  const end = start + word.length;
  const reach = RESURRECTION_WINDOW + word.length;
  const from = Math.max(0, start - reach);
  const around = content.slice(from, end + reach).replaceAll(word, "\n".repeat(word.length));
  const before = around.slice(Math.max(0, start - from - RESURRECTION_WINDOW), end - from);
  const after = around.slice(end - from, end - from + RESURRECTION_WINDOW);
  const told = before + (SUFFERING.test(after) ? after : after.replace(KILLING, ""));
  if (!ACTION_CHARACTERS.test(before + after) || RECALL_WORDS.test(told)) return false;
  return (
    !ABSENT_BEFORE.test(content.slice(Math.max(0, start - 2), start)) && !ABSENT_AFTER.test(content.slice(end, end + 3))
  );
}

/** `chapters` in the order of the book. */
export function consistencyIssues(
  { dead }: Pick<ConsistencyContext, "dead">,
  chapters: readonly ChapterConsistency[],
  ignored: readonly string[],
): ConsistencyIssue[] {
  const dismissed = new Set(ignored);
  const issues = [
    ...spellingIssues(chapters.flatMap(({ drift }) => drift)),
    ...resurrectionIssues(
      dead,
      chapters.flatMap(({ resurrection }) => resurrection),
    ),
  ];
  return issues
    .filter(({ id }) => !dismissed.has(id))
    .sort(
      (a, b) =>
        Number(b.severity === "warning") - Number(a.severity === "warning") ||
        b.occurrences.length - a.occurrences.length ||
        (a.title < b.title ? -1 : a.title > b.title ? 1 : 0),
    );
}

type DriftGroup = Omit<Misspelling, "start"> & { occurrences: IssueOccurrence[] };

function spellingIssues(candidates: readonly DriftCandidate[]): ConsistencyIssue[] {
  const groups = new Map<string, DriftGroup>();
  for (const { occurrence, ...found } of candidates) {
    const group = groups.get(found.word);
    if (group) group.occurrences.push(occurrence);
    else groups.set(found.word, { ...found, occurrences: [occurrence] });
  }
  const longer = longerWords(groups);
  return [...groups.values()]
    .filter((group) => !isAlwaysPart(group, longer.get(group.word) ?? []))
    .map(({ word, entity, distance, occurrences }) => ({
      id: `drift:${word}`,
      kind: "drift",
      severity: occurrences.length >= 2 ? "warning" : "info",
      title: word,
      entity,
      message: `「${word}」与实体「${entity}」写法相近（编辑距离 ${distance}），全书出现 ${occurrences.length} 次，疑似写法漂移或错别字`,
      occurrences,
    }));
}

/** From each word to those that hold it. Looked up by their parts: every word against every other takes minutes. */
function longerWords(groups: ReadonlyMap<string, DriftGroup>): Map<string, DriftGroup[]> {
  const longer = new Map<string, DriftGroup[]>();
  for (const [word, group] of groups) {
    const parts = new Set<string>();
    for (let length = CONSISTENCY_MIN_NAME_LENGTH; length < word.length; length++) {
      for (let start = 0; start + length <= word.length; start++) parts.add(word.slice(start, start + length));
    }
    for (const part of parts) {
      if (!groups.has(part)) continue;
      const known = longer.get(part);
      if (known) known.push(group);
      else longer.set(part, [group]);
    }
  }
  return longer;
}

/** 林晓 is no misspelling of its own where it is the beginning of 林晓晴, which is one. */
function isAlwaysPart({ word, occurrences }: DriftGroup, longer: readonly DriftGroup[]): boolean {
  if (longer.length === 0) return false;
  const covered = new Set<string>();
  for (const { word: long, occurrences: places } of longer) {
    for (let at = long.indexOf(word); at >= 0; at = long.indexOf(word, at + 1)) {
      for (const { chapter, line, character } of places) covered.add(`${chapter}:${line}:${character + at}`);
    }
  }
  return occurrences.every(({ chapter, line, character }) => covered.has(`${chapter}:${line}:${character}`));
}

function resurrectionIssues(dead: readonly DeadEntity[], hits: readonly ResurrectionHit[]): ConsistencyIssue[] {
  const places = new Map<string, IssueOccurrence[]>();
  for (const { title, occurrence } of hits) places.set(title, [...(places.get(title) ?? []), occurrence]);
  return dead.flatMap(({ title, deathChapter }): ConsistencyIssue[] => {
    const occurrences = places.get(title);
    if (!occurrences) return [];
    places.delete(title);
    const chapters = [...new Set(occurrences.map(({ chapter }) => `第${chapter}章`))].join("、");
    const message = `「${title}」据词表死于${deathChapter > 0 ? `第 ${deathChapter} 章` : "本书开始前"}，但在之后的 ${chapters} 出现疑似主动行为，可能是已死人物登场，请核对`;
    return [
      {
        id: `resurrection:${title}`,
        kind: "resurrection",
        severity: "info",
        title,
        entity: title,
        message,
        occurrences,
      },
    ];
  });
}
