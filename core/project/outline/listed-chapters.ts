/**
 * Which of a volume's chapters each one is that a model lists for it. Titles and plans tell most of them. Where several chapters
 * share a title, or have none, it takes their number, or as many entries as before in the same place.
 */
import { hasSameSigns, pairChapters, type Stretch, titleOf } from "./chapter-identity.ts";
import { chapterNumbersIn, type Omissions } from "./omitted-chapters.ts";
import { splitNumberedTitle } from "./outline-headings.ts";
import type { OutlineChapter } from "./outline-model.ts";

/** A volume's chapters, and those that the model lists for it. These still have the numbers that it gave them. */
export type ChapterList = Stretch<OutlineChapter, OutlineChapter>;

export interface ListRevision extends Pick<Omissions, "kept" | "removed"> {
  /** What the author wants changed. Nothing where he has the volume planned anew. */
  instruction?: string | undefined;
  /** Numbers of the chapters that have a text. */
  written: ReadonlySet<number>;
}

/** Each listed chapter with the old one that it is. */
export type Originals = ReadonlyMap<OutlineChapter, OutlineChapter>;

interface FoundOriginals {
  originals: Originals;
  /** Listed chapters that may just as well be other ones. */
  unclear: readonly OutlineChapter[];
}

export function findOriginals({ old, now }: ChapterList, revision: ListRevision): FoundOriginals {
  const signs = pairChapters([{ old, now }]);
  const numbers = givenNumbers({ old, now }, signs, revision);
  const last = old.at(-1)?.index ?? 0;
  // 第11章 of a volume of ten is a new one.
  const list = { old, now: now.filter((chapter) => (numbers.get(chapter) ?? 0) <= last) };
  const numbered = withNumbered(list, signs, numbers, revision);
  const known = pairChapters([list], { byPlace: "counted", known: numbered });
  if (isWholeList(list, known, revision)) {
    const all = pairChapters([list], { byPlace: true, known });
    if (all.size === old.length) return { originals: all, unclear: [] };
  }
  return withNamesakes(list, known, revision);
}

type Numbers = ReadonlyMap<OutlineChapter, number>;

/** The numbers of the volume that the list gives. Nothing where the model has numbered its list instead. */
function givenNumbers({ old, now }: ChapterList, known: Originals, { instruction = "" }: ListRevision): Numbers {
  const numbers = now.map(({ title }) => splitNumberedTitle(title).number);
  const first = old[0]?.index ?? 1;
  const isCount = now.length > old.length / 2 && numbers.every((number, at) => !number || number === first + at);
  const isWrong = now.some((chapter, at) => numbers[at] && (known.get(chapter)?.index ?? numbers[at]) !== numbers[at]);
  // He wants one more behind 第4章, and it comes as 第5章.
  const named = chapterNumbersIn(instruction);
  const present = old.flatMap(({ index }) => (numbers.includes(index) ? index : []));
  const isBeside = named.size > 0 && present.length > 0 && !present.some((index) => named.has(index));
  return isCount || isWrong || isBeside ? new Map() : new Map(now.map((chapter, at) => [chapter, numbers[at] ?? 0]));
}

/** 第7章 tells which one is meant as long as its title says nothing else: with another one it may be new in that place. */
function withNumbered(
  { old, now }: ChapterList,
  known: Originals,
  numbers: Numbers,
  { instruction }: ListRevision,
): Originals {
  const found = new Set(known.values());
  const open = new Map(old.flatMap((chapter) => (found.has(chapter) ? [] : [[chapter.index, chapter]])));
  const pairs = new Map(known);
  for (const chapter of now) {
    const before = open.get(numbers.get(chapter) ?? 0);
    if (!before || known.has(chapter)) continue;
    const [title, oldTitle] = [titleOf(chapter), titleOf(before)];
    if (!title || title === oldTitle || (!oldTitle && instruction !== undefined)) pairs.set(chapter, before);
  }
  return pairs;
}

const TITLES_RE = /标题|题目|章名|改名|名字/;

/** True where each entry stands for the chapter in its place, whatever its title. */
function isWholeList({ old, now }: ChapterList, known: Originals, { kept, instruction }: ListRevision): boolean {
  // Beside chapters that stay without being listed there are as many new ones.
  if (now.length !== old.length || (kept.includes("all") && known.size > 0)) return false;
  // As many new ones may be planned behind those that are written.
  if (instruction === undefined) return known.size > old.length / 2;
  // Other plans under other titles are other chapters, unless he wants other titles, or there are none.
  const arePlanned = now.some(({ summary, purpose }) => purpose || summary.trim());
  const haveTitles = [old, now].every((chapters) => chapters.some(titleOf));
  return known.size > 0 || !arePlanned || !haveTitles || TITLES_RE.test(instruction);
}

/** Those of one title are in their order. That tells for sure only where none of them is missing or new. */
function withNamesakes({ old, now }: ChapterList, known: Originals, revision: ListRevision): FoundOriginals {
  const { instruction, written } = revision;
  const found = new Set(known.values());
  const hasText = ({ index }: OutlineChapter) => written.has(index);
  const unclear: OutlineChapter[] = [];
  const pairs = new Map(known);
  const pairInOrder = (listed: readonly OutlineChapter[], before: readonly OutlineChapter[]) => {
    for (const [at, chapter] of listed.entries()) if (before[at]) pairs.set(chapter, before[at]);
  };
  const namesakes = byTitle(old);
  for (const [title, listed] of byTitle(now.filter((chapter) => !known.has(chapter)))) {
    const all = title ? (namesakes.get(title) ?? []) : old;
    const open = all.filter((chapter) => !found.has(chapter));
    if (instruction === undefined) {
      // Whoever plans a volume anew was asked to list all that is written in it.
      const texts = open.filter(hasText);
      if (listed.length >= texts.length) pairInOrder(listed, texts);
      continue;
    }
    const told = namedAmong(open, listed, instruction);
    // Of one more than before nobody knows whether it stands in front of a text.
    const isSure = told || all.length === 1 || (listed.length >= open.length && !open.some(hasText));
    if (!isSure) unclear.push(...listed);
    pairInOrder(listed, told ?? open);
  }
  return { originals: pairs, unclear };
}

/**
 * Those that the author means by their numbers: 第4章改成水路 is about the one that is listed, 第4章删掉 about the one that is not.
 * 第4章后面加一章 is about neither.
 */
function namedAmong(
  open: readonly OutlineChapter[],
  listed: readonly OutlineChapter[],
  instruction: string,
): OutlineChapter[] | undefined {
  const numbers = chapterNumbersIn(instruction);
  const [named, others] = [true, false].map((isNamed) => open.filter(({ index }) => numbers.has(index) === isNamed));
  if (!named?.length || !others || /章[的之以]?[前后]/.test(instruction)) return undefined;
  const isCopied = (chapter: OutlineChapter) => open.some((before) => hasSameSigns(chapter, before));
  if (others.length === listed.length && (named.length !== listed.length || listed.every(isCopied))) return others;
  return named.length === listed.length && listed.every(titleOf) ? named : undefined;
}

function byTitle(chapters: readonly OutlineChapter[]): Map<string, OutlineChapter[]> {
  const groups = new Map<string, OutlineChapter[]>();
  for (const chapter of chapters) {
    const title = titleOf(chapter);
    const group = groups.get(title);
    if (group) group.push(chapter);
    else groups.set(title, [chapter]);
  }
  return groups;
}
