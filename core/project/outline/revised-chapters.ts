/**
 * Puts the chapters that a model lists into the volumes that they are for. It rarely writes all of them down:
 *
 * 1. What a list names is changed as it says. In one as long as before, a new title is that of the chapter in whose place
 *    it stands.
 * 2. What it is silent about stays or goes as the reply says. Where that says neither, the author decides: on the plans, and
 *    on written chapters where nothing else is missing.
 * 3. What is new stands behind its neighbour in the list, else behind the written chapters.
 */
import { hasSameSigns, isKnownAgain, pairChapters, type Stretch } from "./chapter-identity.ts";
import { chapterNumbersIn, type Omissions } from "./omitted-chapters.ts";
import { numberedTitle } from "./outline-headings.ts";
import type { OutlineChapter } from "./outline-model.ts";
import { splitChapterSummary } from "./scene-beats.ts";

/** A volume's chapters, and those that the model lists for it. */
export type ChapterList = Stretch<OutlineChapter, OutlineChapter>;

export interface ListRevision extends Pick<Omissions, "kept" | "removed"> {
  /** What the author wants changed. Nothing where he has the volume planned anew. */
  instruction?: string | undefined;
  /** Numbers of the chapters that have a text. */
  written: ReadonlySet<number>;
}

/** Each listed chapter with the old one that it is. */
type Originals = ReadonlyMap<OutlineChapter, OutlineChapter>;

interface ReadList {
  now: readonly OutlineChapter[];
  originals: Originals;
  /** What the list lacks and nobody calls gone. */
  silent: readonly OutlineChapter[];
  /** Those of them that are for the author to decide on. */
  open: readonly OutlineChapter[];
}

/** The chapters of each volume. `keepsOpen`: the author keeps those that are for him to decide on. */
export function revisedChapters(
  lists: readonly ChapterList[],
  revision: ListRevision,
  { keepsOpen }: { keepsOpen: boolean },
): OutlineChapter[][] {
  return readLists(lists, revision).map(({ now, originals, silent, open }) => {
    const staying = silent.filter((chapter) => keepsOpen || !open.includes(chapter));
    return inPlace(now, originals, staying, revision.written);
  });
}

/** The chapters that are for the author to decide on. */
export function openChapters(lists: readonly ChapterList[], revision: ListRevision): OutlineChapter[] {
  return readLists(lists, revision).flatMap(({ open }) => open);
}

function readLists(lists: readonly ChapterList[], revision: ListRevision): ReadList[] {
  const atHome = new Set(lists.flatMap((list) => [...pairChapters([list]).keys()]));
  const moved = new Set([...pairChapters(lists)].flatMap(([chapter, old]) => (atHome.has(chapter) ? [] : old)));
  return lists.map(({ old, now }) => readList({ old: old.filter((chapter) => !moved.has(chapter)), now }, revision));
}

function readList({ old, now }: ChapterList, revision: ListRevision): ReadList {
  const { kept, instruction = "", written } = revision;
  const originals = originalsOf(now, old, revision);
  const named = new Set(originals.values());
  const silent = old.filter((chapter) => !named.has(chapter) && !isRemoved(chapter, revision));
  const told = silent.filter(namedIn(instruction));
  // Whoever copies what stays leaves out on purpose what he was told of.
  const hasCopies = [...originals].some(([chapter, before]) => hasSameSigns(chapter, before));
  if (kept.length === 0 && hasCopies && told.length === silent.length) return { now, originals, silent: [], open: [] };
  // 其余章节保持不变 is also said below a whole list that lacks what he wanted gone.
  const doubtful = originals.size > silent.length ? told : [];
  const unsaid = silent.filter((chapter) => doubtful.includes(chapter) || !isSaidToStay(chapter, revision));
  const plans = unsaid.filter(({ index }) => !written.has(index));
  // A list that knows none of them is of what comes next.
  const isForPlans = plans.length > 0 || originals.size === 0 || !instruction;
  return { now, originals, silent, open: isForPlans ? plans : unsaid };
}

function isRemoved(chapter: OutlineChapter, { removed }: ListRevision): boolean {
  return removed.some((one) =>
    typeof one === "number" ? one === chapter.index : isKnownAgain({ title: one }, chapter),
  );
}

function isSaidToStay({ index }: OutlineChapter, { kept, written }: ListRevision): boolean {
  return kept.some((one) => one === "all" || one === index || (one === "written" && written.has(index)));
}

function namedIn(instruction: string): (chapter: OutlineChapter) => boolean {
  const numbers = chapterNumbersIn(instruction);
  // A title of one character is a part of many words.
  return ({ index, title }) => numbers.has(index) || (title.trim().length > 1 && instruction.includes(title.trim()));
}

const TITLES_RE = /标题|题目|章名|改名|名字/;

function originalsOf(
  now: readonly OutlineChapter[],
  old: readonly OutlineChapter[],
  revision: ListRevision,
): Originals {
  const { kept, instruction = "" } = revision;
  const known = knownAgain(now, old, revision);
  // Beside chapters that stay without being listed there are as many new ones.
  if (now.length !== old.length || (kept.includes("all") && known.size > 0)) return known;
  const arePlanned = now.some(({ summary, purpose }) => purpose || summary.trim());
  const wereNameless = old.every((chapter) => hasSameSigns(chapter, { title: "" }));
  // Other plans under other titles are other chapters, unless he wants other titles, or there was nothing to know them by.
  if (known.size === 0 && arePlanned && !wereNameless && !TITLES_RE.test(instruction)) return known;
  const all = pairChapters([{ old, now }], { byPlace: true });
  return all.size === old.length ? all : known;
}

/** Chapters of one title stand in their order. A list of a few may begin anywhere, but 第7章 without a title has its number. */
function knownAgain(
  now: readonly OutlineChapter[],
  old: readonly OutlineChapter[],
  { instruction }: ListRevision,
): Originals {
  const isPart = instruction !== undefined && now.length <= old.length / 2;
  const pairs = [...pairChapters([{ old, now }], { byPlace: !isPart })];
  const known = new Map(pairs.filter(([chapter, before]) => isKnownAgain(chapter, before)));
  if (!isPart) return known;
  for (const chapter of now) {
    const before = old.find(({ index, title }) => numberedTitle(index, title) === chapter.title);
    if (before && !known.has(chapter)) known.set(chapter, before);
  }
  return known;
}

/** A new chapter goes with the one before it in the list, the first ones with the next. */
function inPlace(
  now: readonly OutlineChapter[],
  originals: Originals,
  staying: readonly OutlineChapter[],
  written: ReadonlySet<number>,
): OutlineChapter[] {
  const [first] = now.flatMap((chapter) => originals.get(chapter) ?? []);
  const lastWritten = staying.findLast(({ index }) => written.has(index));
  let place = first?.index ?? (lastWritten ? lastWritten.index + 1 : Number.POSITIVE_INFINITY);
  const entries = now.map((chapter) => {
    const old = originals.get(chapter);
    place = old?.index ?? place;
    return { chapter: old ? { ...withOldPlan(chapter, old), ...(old.id && { id: old.id }) } : chapter, place };
  });
  for (const chapter of staying) {
    const next = entries.findIndex((entry) => entry.place > chapter.index);
    entries.splice(next < 0 ? entries.length : next, 0, { chapter, place: chapter.index });
  }
  return entries.map(({ chapter }) => chapter);
}

/** What the model left out of a bare title stays; there may still be clues or beats below it. */
function withOldPlan(chapter: OutlineChapter, old: OutlineChapter): OutlineChapter {
  const { title, summary, purpose } = chapter;
  if (purpose || splitChapterSummary(summary).prose.trim()) return chapter;
  const plan = summary.trim() ? `${splitChapterSummary(old.summary).prose}\n${summary}` : old.summary;
  return { ...old, title, summary: plan };
}
