/**
 * Finds stretches of text that are almost a known name. Most of what resembles a name is ordinary language, all the more the
 * shorter the name is, so the less of a name is left, the more has to speak for it.
 */
import { firstCharacters } from "../../text/word-search.ts";
import { differences } from "../name-near-misses.ts";

export const MIN_NAME_LENGTH = 2;
/** A longer name with a slip in it is recognised by its reader all the same. */
const MAX_NAME_LENGTH = 4;

/**
 * Characters of ordinary speech that names do without. One of them in the place of a name's character: a sentence that
 * happens to begin like the name. One of them behind a stretch: there a name may end.
 */
const SPEECH: ReadonlySet<string> = new Set(
  "的了是在不这那他她它你我们着过把被就都也还又很个么呢吧啊吗说道走来去看听问想笑喊叫站坐跑拿给让对从向往和与或但而却且只才刚已将要会能得地里上下前后外边人没有些什怎为几两每此其之以于",
);

interface KnownName {
  title: string;
  /** Of two equally close names the first in the list is meant. */
  rank: number;
}

/**
 * By their first two characters: of a name with one wrong character, one of these two is right.
 */
export interface SpellingIndex {
  byFirst: ReadonlyMap<string, KnownName[]>;
  bySecond: ReadonlyMap<string, KnownName[]>;
  /** 1 for the characters that are keys above. */
  isFirst: Uint8Array;
  isSecond: Uint8Array;
}

export interface Misspelling {
  word: string;
  entity: string;
  /** Characters to be inserted, left out or exchanged. */
  distance: number;
  start: number;
}

export function spellingIndex(titles: readonly string[]): SpellingIndex {
  const byFirst = new Map<string, KnownName[]>();
  const bySecond = new Map<string, KnownName[]>();
  const add = (index: Map<string, KnownName[]>, key: string, name: KnownName) => {
    const alike = index.get(key);
    if (alike) alike.push(name);
    else index.set(key, [name]);
  };
  for (const [rank, title] of [...new Set(titles)].entries()) {
    if (title.length < MIN_NAME_LENGTH || title.length > MAX_NAME_LENGTH) continue;
    add(byFirst, title.charAt(0), { title, rank });
    // Of two characters, the second alone says nothing: 傍晚 is no slip for 林晚.
    if (title.length > MIN_NAME_LENGTH) add(bySecond, title.charAt(1), { title, rank });
  }
  const tableOf = (index: ReadonlyMap<string, unknown>) =>
    firstCharacters([...index.keys()].map((character) => character.charCodeAt(0)));
  return { byFirst, bySecond, isFirst: tableOf(byFirst), isSecond: tableOf(bySecond) };
}

/** `masked` marks the characters of names that are written as they should be. */
export function findMisspellings(index: SpellingIndex, text: string, masked: Uint8Array): Misspelling[] {
  const found: Misspelling[] = [];
  for (let start = 0, end = 0; start < text.length; start++) {
    if (index.isFirst[text.charCodeAt(start)] !== 1 && index.isSecond[text.charCodeAt(start + 1)] !== 1) continue;
    // How far the text goes on without a known name, a mark or a letter.
    if (end < start) end = start;
    while (end < text.length && masked[end] === 0 && isIdeograph(text.charCodeAt(end))) end++;
    const room = Math.min(MAX_NAME_LENGTH, end - start);
    if (room < MIN_NAME_LENGTH) continue;
    const sameFirst = index.byFirst.get(text.charAt(start)) ?? [];
    const sameSecond = index.bySecond.get(text.charAt(start + 1)) ?? [];
    for (let length = MIN_NAME_LENGTH; length <= room; length++) {
      const word = text.slice(start, start + length);
      const nearest =
        oneSlip(word, [...sameFirst, ...sameSecond]) ??
        (length > MIN_NAME_LENGTH && standsAlone(text, start, length) ? twoSlips(word, sameFirst) : undefined);
      if (nearest) found.push({ word, ...nearest, start });
    }
  }
  return found;
}

function isIdeograph(code: number): boolean {
  return code >= 0x4e00 && code <= 0x9fff;
}

/** Words have no blanks between them; marks and the commonest characters show where one may begin or end. */
function standsAlone(text: string, start: number, length: number): boolean {
  const isBoundary = (at: number) => !isIdeograph(text.charCodeAt(at)) || SPEECH.has(text.charAt(at));
  return isBoundary(start - 1) && isBoundary(start + length);
}

type Nearest = Pick<Misspelling, "entity" | "distance">;

function oneSlip(word: string, names: readonly KnownName[]): Nearest | undefined {
  let nearest: KnownName | undefined;
  for (const name of names) {
    if (name.title.length !== word.length || (nearest && nearest.rank < name.rank)) continue;
    if (differences(name.title, word) === 1 && !hasSpeechInPlace(word, name.title)) nearest = name;
  }
  return nearest && { entity: nearest.title, distance: 1 };
}

function twoSlips(word: string, names: readonly KnownName[]): Nearest | undefined {
  const nearest = names.find(
    ({ title }) => title.length === word.length && editDistance(title, word) === 2 && !hasSpeechInPlace(word, title),
  );
  return nearest && { entity: nearest.title, distance: 2 };
}

function hasSpeechInPlace(word: string, title: string): boolean {
  return [...word].some((character, at) => character !== title.charAt(at) && SPEECH.has(character));
}

/** Levenshtein distance over UTF-16 code units. */
function editDistance(a: string, b: string): number {
  let row = Array.from({ length: b.length + 1 }, (_, at) => at);
  for (let i = 1; i <= a.length; i++) {
    const next = [i];
    for (let j = 1; j <= b.length; j++) {
      const substituted = (row[j - 1] ?? 0) + Number(a.charCodeAt(i - 1) !== b.charCodeAt(j - 1));
      next.push(Math.min(substituted, (row[j] ?? 0) + 1, (next[j - 1] ?? 0) + 1));
    }
    row = next;
  }
  return row[b.length] ?? 0;
}
