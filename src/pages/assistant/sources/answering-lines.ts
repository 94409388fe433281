/** The lines of the chapters that answer a question: those in which its rarest words meet. */
import { pauseWhenDue } from "../../../../core/text/long-work.ts";
import type { SearchIndexEntry } from "../../search/match-sources.ts";

/** Something to look for. */
export interface SoughtWord {
  /** All that it is called, folded as the texts are. */
  forms: readonly string[];
  /** How much it counts beside others that are as rare. */
  share: number;
}

interface AnsweringLine {
  line: number;
  /** Where its rarest word stands; without a length when only the lines around it have any. */
  character: number;
  length: number;
}

export interface AnsweringChapter {
  entry: SearchIndexEntry;
  /** The best one first. */
  lines: AnsweringLine[];
}

type WeighedWord = SoughtWord & { worth: number };

/**
 * What a text has of the words. One list for all of its lines: a book has two hundred thousand, and as many lists would keep a
 * phone busy with its memory.
 */
interface ReadText {
  entry: SearchIndexEntry;
  /** Numbers of the lines that aren't blank. */
  lines: number[];
  /** Where the words of each of these lines end in `words`. */
  ends: number[];
  /** By their places in the list of words, in each line once. */
  words: number[];
}

interface RatedLine {
  line: number;
  worth: number;
}

const MAX_CHAPTERS = 4;
const MAX_LINES = 16;

/** What a word counts that only the line before or behind has. */
const NEIGHBOUR_SHARE = 0.3;
/** A character in more of the lines tells none from the others. */
const COMMON_CHARACTER = 0.1;
/** A long line has many words by chance. */
const LENGTH_POWER = 0.4;

/**
 * The chapter with the best line first, of equal ones the latest. `chapters` come in their order. A line that `isTold` anyway
 * leaves its room to others.
 */
export async function findAnsweringLines(
  chapters: readonly SearchIndexEntry[],
  sought: readonly SoughtWord[],
  isTold: (entry: SearchIndexEntry, line: string) => boolean = () => false,
): Promise<AnsweringChapter[]> {
  if (sought.length === 0) return [];
  const readText = textReader(sought);
  const texts: ReadText[] = [];
  for (const entry of chapters) {
    await pauseWhenDue();
    texts.push(readText(entry));
  }
  const words = weighWords(sought, texts);
  const rateLines = lineRater(words);
  let best: { entry: SearchIndexEntry; lines: RatedLine[]; worth: number }[] = [];
  for (const text of texts.reverse()) {
    await pauseWhenDue();
    const { entry } = text;
    const lines = rateLines(text).filter(({ line }) => !isTold(entry, lineAt(entry, line).trim()));
    const worth = lines.reduce((most, line) => Math.max(most, line.worth), 0);
    if (worth <= (best[MAX_CHAPTERS - 1]?.worth ?? 0)) continue;
    best = [...best, { entry, lines, worth }].sort((a, b) => b.worth - a.worth).slice(0, MAX_CHAPTERS);
  }
  const chosen = best
    .flatMap(({ entry, lines }) => lines.map((line) => ({ ...line, entry })))
    .sort((a, b) => b.worth - a.worth)
    .slice(0, MAX_LINES);
  return best.flatMap(({ entry }) => {
    const lines = chosen.filter((line) => line.entry === entry).map(({ line }) => placeIn(entry, line, words));
    return lines.length > 0 ? [{ entry, lines }] : [];
  });
}

function lineAt({ haystack, starts }: SearchIndexEntry, line: number): string {
  return haystack.slice(starts[line], starts[line + 1]);
}

function weighWords(sought: readonly SoughtWord[], texts: readonly ReadText[]): WeighedWord[] {
  const counts = new Uint32Array(sought.length);
  let all = 0;
  for (const { lines, words } of texts) {
    all += lines.length;
    for (const word of words) counts[word] = (counts[word] ?? 0) + 1;
  }
  return sought.map((word, at) => {
    const count = counts[at] ?? 0;
    const isCommon = word.forms.every((form) => form.length === 1) && count > all * COMMON_CHARACTER;
    return { ...word, worth: isCommon || count === 0 ? 0 : word.share * Math.log(1 + all / count) };
  });
}

/**
 * Six million characters leave no time for more than a look into a table at each, however many words there are. Their
 * characters have numbers from 1; two numbers together, or one alone, lead to the words that begin so.
 */
function textReader(sought: readonly SoughtWord[]): (entry: SearchIndexEntry) => ReadText {
  const forms = sought.flatMap((word, at) => word.forms.map((form) => ({ form, word: at })));
  const numbers = new Uint16Array(2 ** 16);
  let count = 1;
  for (const code of forms.flatMap(({ form }) => [form.charCodeAt(0), form.charCodeAt(1)])) {
    if (numbers[code] === 0) numbers[code] = count++;
  }
  const numberAt = (text: string, at: number) => numbers[text.charCodeAt(at)] ?? 0;
  const keyOf = (form: string) =>
    (form.length > 1 ? numberAt(form, 0) * count : 0) + numberAt(form, form.length > 1 ? 1 : 0);
  const places = new Uint16Array(count * count);
  const beginnings: { form: string; word: number }[][] = [[]];
  for (const begun of forms) {
    const key = keyOf(begun.form);
    places[key] ||= beginnings.push([]) - 1;
    beginnings[places[key] ?? 0]?.push(begun);
  }

  /** The line in which a word was last found, counted through all texts. */
  const foundIn = new Float64Array(sought.length);
  let lineCount = 0;
  return (entry) => {
    const { haystack, starts } = entry;
    const [lines, ends, words]: [number[], number[], number[]] = [[], [], []];
    const take = (place: number, at: number) => {
      for (const { form, word } of beginnings[place] ?? []) {
        if (foundIn[word] === lineCount || (form.length > 2 && !haystack.startsWith(form, at))) continue;
        foundIn[word] = lineCount;
        words.push(word);
      }
    };
    for (let line = 0; line < starts.length; line++) {
      const start = starts[line] ?? 0;
      const end = starts[line + 1] ?? haystack.length;
      if (haystack.slice(start, end).trim() === "") continue;
      lineCount += 1;
      let before = 0;
      for (let at = start; at < end; at++) {
        const number = numbers[haystack.charCodeAt(at)] ?? 0;
        if (number > 0) {
          const alone = places[number] ?? 0;
          if (alone > 0) take(alone, at);
          const pair = before > 0 ? (places[before * count + number] ?? 0) : 0;
          if (pair > 0) take(pair, at - 1);
        }
        before = number;
      }
      lines.push(line);
      ends.push(words.length);
    }
    return { entry, lines, ends, words };
  };
}

function lineRater(words: readonly WeighedWord[]): (text: ReadText) => RatedLine[] {
  /** The line for which a word was last counted, through all texts. */
  const countedFor = new Float64Array(words.length);
  let lineCount = 0;
  return ({ entry, lines, ends, words: found }) => {
    const worthOfNew = (at: number) => {
      let worth = 0;
      for (let place = ends[at - 1] ?? 0; place < (ends[at] ?? 0); place++) {
        const word = found[place] ?? 0;
        if (countedFor[word] === lineCount) continue;
        countedFor[word] = lineCount;
        worth += words[word]?.worth ?? 0;
      }
      return worth;
    };
    const rated: RatedLine[] = [];
    for (const [at, line] of lines.entries()) {
      lineCount += 1;
      const own = worthOfNew(at);
      const worth = own + NEIGHBOUR_SHARE * (worthOfNew(at - 1) + worthOfNew(at + 1));
      if (worth === 0) continue;
      const { length } = lineAt(entry, line).trim();
      rated.push({ line, worth: worth / length ** LENGTH_POWER });
    }
    return rated;
  };
}

/** Its rarest word with those that run into it: of 馄饨摊 the pairs are 馄饨 and 饨摊. */
function placeIn(entry: SearchIndexEntry, line: number, words: readonly WeighedWord[]): AnsweringLine {
  const text = lineAt(entry, line);
  const forms = words
    .filter(({ worth }) => worth > 0)
    .sort((a, b) => b.worth - a.worth)
    .flatMap((word) => word.forms);
  const rarest = forms.find((form) => text.includes(form));
  if (!rarest) return { line, character: 0, length: 0 };
  let start = text.indexOf(rarest);
  let end = start + rarest.length;
  while (start > 0 && forms.includes(text.slice(start - 1, start + 1))) start -= 1;
  while (end < text.length && forms.includes(text.slice(end - 1, end + 1))) end += 1;
  return { line, character: start, length: end - start };
}
