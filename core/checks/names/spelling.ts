/**
 * Finds stretches of text that are almost a known name. Most of what resembles a name is ordinary language, or somebody else:
 * 周围 is no slip for 周安, and 林山 may be the brother of 林晚. So a wrong character has to be one that is easily taken for
 * the right one, unless the rest of a long name speaks for itself.
 */
import { areTakenForEachOther } from "../../text/likeness.ts";
import { beginsWord, isOrdinaryWord } from "../../text/ordinary-words.ts";
import { firstCharacters } from "../../text/word-search.ts";

export const CONSISTENCY_MIN_NAME_LENGTH = 2;
/** A longer name with a slip in it is recognised by its reader all the same. */
const DRIFT_MAX_NAME_LENGTH = 4;

/** Characters of ordinary speech: one of them in a name's place means that a sentence happens to begin like the name. */
const SPEECH: ReadonlySet<string> = new Set(
  "的了是在不这那他她它你我们着过把被就都也还又很个么呢吧啊吗说道走来去看听问想笑喊叫站坐跑拿给让对从向往和与或但而却且只才刚已将要会能得地里上下前后外边人没有些什怎为几两每此其之以于",
);

/** 慕容家, 顾长老 and 林小姐 speak of people by their house, age or rank. */
const ADDRESS: ReadonlySet<string> = new Set("家氏府族老少爷公姐兄哥弟妹叔伯婶嫂娘姨婆");

/** Whether the character that stands in the place of a name's own tells that the name isn't meant. */
export function isOtherSpeech(found: string, expected: string): boolean {
  return SPEECH.has(found) || (ADDRESS.has(found) && !areTakenForEachOther(found, expected));
}

interface KnownTitle {
  title: string;
  isPerson: boolean;
}

interface RankedTitle extends KnownTitle {
  /** Of two equally close names the first in the list is meant. */
  rank: number;
}

/** By their first two characters: of a name with one wrong character, one of these two is right. */
export interface SpellingIndex {
  byFirst: ReadonlyMap<string, RankedTitle[]>;
  bySecond: ReadonlyMap<string, RankedTitle[]>;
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

export function spellingIndex(titles: readonly KnownTitle[]): SpellingIndex {
  const byFirst = new Map<string, RankedTitle[]>();
  const bySecond = new Map<string, RankedTitle[]>();
  const add = (index: Map<string, RankedTitle[]>, key: string, name: RankedTitle) => {
    const alike = index.get(key);
    if (alike) alike.push(name);
    else index.set(key, [name]);
  };
  for (const [rank, known] of titles.entries()) {
    const { length } = known.title;
    if (length < CONSISTENCY_MIN_NAME_LENGTH || length > DRIFT_MAX_NAME_LENGTH) continue;
    const name = { ...known, rank };
    add(byFirst, known.title.charAt(0), name);
    // Of two characters, the second alone says nothing: 清风 is no slip for 秦风.
    if (length > CONSISTENCY_MIN_NAME_LENGTH) add(bySecond, known.title.charAt(1), name);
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
    const room = Math.min(DRIFT_MAX_NAME_LENGTH, end - start);
    if (room < CONSISTENCY_MIN_NAME_LENGTH) continue;
    const names = [
      ...(index.byFirst.get(text.charAt(start)) ?? []),
      ...(index.bySecond.get(text.charAt(start + 1)) ?? []),
    ];
    for (let length = CONSISTENCY_MIN_NAME_LENGTH; length <= room; length++) {
      const word = text.slice(start, start + length);
      const nearest = nearestEntityTitle(word, names);
      if (nearest && !isSpeech(text, start, nearest.entity)) found.push({ word, ...nearest, start });
    }
  }
  return found;
}

/**
 * Of two characters a dictionary knows many. And 人注 is no slip for 人族 where the text goes on as 注意, nor 方家渐 one for
 * 方鸿渐 in 跟方家渐渐隔离; but 沈青秋天天来 means 沈清秋.
 */
function isSpeech(text: string, start: number, entity: string): boolean {
  const end = start + entity.length;
  const word = text.slice(start, end);
  if (entity.length === CONSISTENCY_MIN_NAME_LENGTH && isOrdinaryWord(word)) return true;
  return beginsWord(text, end - 1) && (word.at(-1) !== entity.at(-1) || !isTakenFor(word, entity));
}

/** Each wrong character is one that is easily taken for the right one. */
function isTakenFor(word: string, title: string): boolean {
  for (let at = 0; at < title.length; at++) {
    if (!areTakenForEachOther(word.charAt(at), title.charAt(at))) return false;
  }
  return true;
}

function isIdeograph(code: number): boolean {
  return code >= 0x4e00 && code <= 0x9fff;
}

function nearestEntityTitle(
  word: string,
  names: readonly RankedTitle[],
): Pick<Misspelling, "entity" | "distance"> | undefined {
  let nearest: { name: RankedTitle; distance: number } | undefined;
  for (const name of names) {
    const distance = name.title.length === word.length ? slips(word, name) : 0;
    if (distance === 0) continue;
    const isNearer = !nearest || distance < nearest.distance;
    if (isNearer || (distance === nearest?.distance && name.rank < nearest.name.rank)) nearest = { name, distance };
  }
  return nearest && { entity: nearest.name.title, distance: nearest.distance };
}

/** How many characters are wrong if the word is meant to be the name; 0 when it is something else. */
function slips(word: string, { title, isPerson }: KnownTitle): number {
  const wrong: number[] = [];
  for (let at = 0; at < title.length; at++) if (word.charCodeAt(at) !== title.charCodeAt(at)) wrong.push(at);
  const [first = 0, second] = wrong;
  if (wrong.length === title.length || wrong.some((at) => isOtherSpeech(word.charAt(at), title.charAt(at)))) return 0;
  if (second === undefined) {
    if (isTakenFor(word, title)) return 1;
    // Places and things share their beginnings: 青云峰 lies above 青云门. And 林小姐 is how somebody addresses 林小雨.
    const speaksForItself = first > 0 && title.length >= (isPerson ? 3 : 4) && !isOrdinaryWord(word.slice(-2));
    return speaksForItself ? 1 : 0;
  }
  if (wrong.length > 2 || first === 0) return 0;
  const isSwapped = word.charAt(first) === title.charAt(second) && word.charAt(second) === title.charAt(first);
  return isSwapped || isTakenFor(word, title) ? 2 : 0;
}
