/**
 * Which of a volume's chapters each one is that a model lists for it. Titles and plans tell most of them, or the old title that
 * it names. Where several chapters share a title, or have none, it takes their number, or as many entries as before in the same
 * place.
 */
import { closestFinder, tellTheSame } from "../../text/old-versions.ts";
import { hasSameSigns, pairChapters, planOf, type Stretch, titleOf } from "./chapter-identity.ts";
import { asksForNewTitles, mayReplace, namedIn, placeIn } from "./chapter-wish.ts";
import { chapterNumbersIn, type Omissions } from "./omitted-chapters.ts";
import { splitNumberedTitle, withoutNumber } from "./outline-headings.ts";
import type { OutlineChapter } from "./outline-model.ts";

/** A volume's chapters, and those that the model lists for it. These still have the numbers that it gave them. */
export type ChapterList = Stretch<OutlineChapter, OutlineChapter>;

export interface ListRevision
  extends Pick<Omissions, "kept" | "removed" | "renamed" | "added">,
    Partial<Pick<Omissions, "lead">> {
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

/** 渡口（新增） is none of the old chapters, whatever its place. */
export function addedChapters(
  now: readonly OutlineChapter[],
  { added }: Pick<ListRevision, "added">,
): ReadonlySet<OutlineChapter> {
  const names = now.map(({ title }) => withoutNumber(title));
  // Of 第3章（新增） and 第3章 the titles don't tell which is which.
  const isOnlyOne = (name: string) => names.indexOf(name) === names.lastIndexOf(name);
  const marked = new Set(added.map(withoutNumber).filter(isOnlyOne));
  return new Set(now.filter((_, at) => marked.has(names[at] ?? "")));
}

export function findOriginals({ old, now }: ChapterList, revision: ListRevision): FoundOriginals {
  const signs = withRenamed({ old, now }, pairChapters([{ old, now }]), revision);
  const numbers = givenNumbers({ old, now }, signs, revision);
  const last = old.at(-1)?.index ?? 0;
  // 第11章 of a volume of ten is a new one.
  const list = { old, now: now.filter((chapter) => (numbers.get(chapter) ?? 0) <= last) };
  const numbered = withNumbered(list, signs, numbers, revision);
  const replaced = withReplaced(list, numbered, revision);
  const known = pairChapters([list], { byPlace: "counted", known: replaced });
  if (isWholeList(list, known, revision)) {
    const all = pairChapters([list], { byPlace: true, known });
    if (all.size === old.length) return { originals: all, unclear: [] };
  }
  const retold =
    revision.instruction === undefined ? withFirstTitles(list, known, revision) : withRetold(list, known, revision);
  return withNamesakes(list, retold, revision);
}

/** 凿船（原第7章 夜渡） */
function withRenamed({ old, now }: ChapterList, known: Originals, { renamed }: ListRevision): Originals {
  const pairs = new Map(known);
  for (const { title, number, name } of renamed) {
    const found = new Set(pairs.values());
    const named = old.filter((chapter) => !found.has(chapter) && (!name || titleOf(chapter) === name));
    const before = name && named.length === 1 ? named[0] : named.find(({ index }) => index === number);
    const chapter = now.find((one) => !pairs.has(one) && titleOf(one) === titleOf({ title }));
    if (chapter && before) pairs.set(chapter, before);
  }
  return pairs;
}

/** Chapters in a row that are not found yet, and what is listed between the same neighbours. */
interface OpenRow extends ChapterList {
  /** Nothing old stands behind it. */
  isLast: boolean;
}

function openRows({ old, now }: ChapterList, known: Originals): OpenRow[] {
  const places = new Map(now.flatMap((chapter, at) => (known.has(chapter) ? [[known.get(chapter), at]] : [])));
  const rows: OpenRow[] = [];
  let row: OutlineChapter[] = [];
  let start = 0;
  for (const before of [...old, undefined]) {
    const end = before ? places.get(before) : now.length;
    if (end === undefined) {
      if (before) row.push(before);
      continue;
    }
    const between = now.slice(start, end);
    if (row.length > 0 && !between.some((chapter) => known.has(chapter)))
      rows.push({ old: row, now: between, isLast: !before });
    row = [];
    start = end + 1;
  }
  return rows;
}

/**
 * Whoever plans a volume anew was asked to list all that is written in it, in its order, and new ones behind. A title in the
 * place of a written chapter that has none is that chapter's.
 */
function withFirstTitles({ old, now }: ChapterList, known: Originals, { written }: ListRevision): Originals {
  const texts = old.filter(({ index }) => written.has(index));
  const found = new Set(known.values());
  // Where one with a title is missing, the list may begin behind them.
  if (texts.some((chapter) => titleOf(chapter) && !found.has(chapter))) return known;
  // Where none has one, what ends the list may all be new.
  const haveTitles = texts.some(titleOf);
  const pairs = new Map(known);
  for (const row of openRows({ old: texts, now }, known)) {
    const areInPlace = row.isLast ? haveTitles && row.now.length >= row.old.length : row.now.length === row.old.length;
    if (!areInPlace) continue;
    for (const [at, before] of row.old.entries()) if (row.now[at]) pairs.set(row.now[at], before);
  }
  return pairs;
}

const FEWEST_RETOLD = 3;

/**
 * 标题和梗概都写得好一点，末尾加一章: most plans still tell what they told, in their old order. A single one that does so may
 * belong to a new chapter, which goes on from there.
 */
function withRetold({ old, now }: ChapterList, known: Originals, { kept }: ListRevision): Originals {
  const found = new Set(known.values());
  const open = { old: old.filter((chapter) => !found.has(chapter)), now: now.filter((chapter) => !known.has(chapter)) };
  if (kept.some((one) => one !== "noted") || open.old.length * 2 <= old.length) return known;
  const [before, after] = [open.old.map(planOf), open.now.map(planOf)];
  const [closestOld, closestNow] = [closestFinder(before), closestFinder(after)];
  const places = after.map((plan, at) => {
    const place = closestOld(plan) ?? -1;
    const oldPlan = before[place] ?? "";
    // In a story of trials or duels each new one tells much the same as all others.
    const isLikeOthers = [before[place - 1], before[place + 1]].some((other) => other && tellTheSame(other, plan));
    return closestNow(oldPlan) === at && tellTheSame(oldPlan, plan) && !isLikeOthers ? place : -1;
  });
  const retold = places.filter((place) => place >= 0);
  const isInOrder = retold.every((place, at) => at === 0 || place > (retold[at - 1] ?? 0));
  if (!isInOrder || retold.length < FEWEST_RETOLD || retold.length * 2 <= old.length) return known;
  const pairs = new Map(known);
  for (const [at, place] of places.entries()) {
    const [chapter, original] = [open.now[at], open.old[place]];
    if (chapter && original) pairs.set(chapter, original);
  }
  for (const row of openRows({ old, now }, pairs)) {
    if (row.now.length !== row.old.length) continue;
    for (const [at, original] of row.old.entries()) if (row.now[at]) pairs.set(row.now[at], original);
  }
  return pairs;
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
  const pairWhere = (isSame: (chapter: OutlineChapter, before: OutlineChapter) => boolean) => {
    for (const chapter of now) {
      const before = open.get(numbers.get(chapter) ?? 0);
      if (!before || pairs.has(chapter) || !isSame(chapter, before)) continue;
      pairs.set(chapter, before);
      open.delete(before.index);
    }
  };
  pairWhere((chapter, before) => !titleOf(chapter) || titleOf(chapter) === titleOf(before));
  if (instruction === undefined) return pairs;
  // Beside a 第7章 without a title, 第7章 夜渡 is a new one.
  pairWhere((_chapter, before) => !titleOf(before));
  return pairs;
}

/** 第6章换个走法，标题也换: the reply has this chapter alone, and says that all others stay. */
function withReplaced(
  { old, now }: ChapterList,
  known: Originals,
  { kept, instruction = "" }: ListRevision,
): Originals {
  if (!kept.some((one) => one !== "noted") || placeIn(instruction, old)) return known;
  const found = new Set(known.values());
  const named = old.filter((chapter) => !found.has(chapter)).filter(namedIn(instruction));
  const open = now.filter((chapter) => !known.has(chapter));
  if (!mayReplace(instruction, named.length, open.length)) return known;
  const pairs = new Map(known);
  for (const [at, before] of named.entries()) if (open[at]) pairs.set(open[at], before);
  return pairs;
}

/** True where each entry stands for the chapter in its place, whatever its title. */
function isWholeList(
  { old, now }: ChapterList,
  known: Originals,
  { kept, renamed, instruction }: ListRevision,
): boolean {
  // Beside chapters that stay without being listed there are as many new ones. Beside new titles it is the plans that stay.
  if (now.length !== old.length || (kept.includes("all") && known.size > renamed.length)) return false;
  // As many new ones may be planned behind those that are written.
  if (instruction === undefined) return known.size > old.length / 2;
  // Other plans under other titles are other chapters, unless he wants other titles, or there are none.
  const arePlanned = now.some(({ summary, purpose }) => purpose || summary.trim());
  const haveTitles = [old, now].every((chapters) => chapters.some(titleOf));
  return known.size > 0 || !arePlanned || !haveTitles || asksForNewTitles(instruction);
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
    // 第4章后面加一章 is about none of them.
    const told = placeIn(instruction, old) ? undefined : namedAmong(open, listed, instruction);
    // Of one more than before nobody knows whether it stands in front of a text.
    const isSure = told || all.length === 1 || (listed.length >= open.length && !open.some(hasText));
    if (!isSure) unclear.push(...listed);
    pairInOrder(listed, told ?? open);
  }
  return { originals: pairs, unclear };
}

/** Those that the author means by their numbers: 第4章改成水路 is about the one that is listed, 第4章删掉 about the one that is not. */
function namedAmong(
  open: readonly OutlineChapter[],
  listed: readonly OutlineChapter[],
  instruction: string,
): OutlineChapter[] | undefined {
  const numbers = chapterNumbersIn(instruction);
  const [named, others] = [true, false].map((isNamed) => open.filter(({ index }) => numbers.has(index) === isNamed));
  if (!named?.length || !others) return undefined;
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
