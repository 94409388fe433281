/**
 * Puts the chapters that a model lists into the volumes that they are for. It rarely writes all of them down:
 *
 * 1. What a list names is changed as it says. In one as long as before, a new title is that of the chapter in whose place
 *    it stands.
 * 2. What it is silent about stays or goes as the reply says. Where that says neither, the author decides: on the plans, and
 *    on written chapters where nothing else is missing.
 * 3. What is new stands behind its neighbour in the list. Without one it goes by its number, else behind what is written or is
 *    said to stay.
 */
import { newChapterId } from "./chapter-id.ts";
import { hasSameSigns, isKnownAgain, pairChapters, titleOf } from "./chapter-identity.ts";
import { asksForFewer, namedIn, placeIn } from "./chapter-wish.ts";
import {
  addedChapters,
  type ChapterList,
  findOriginals,
  type ListRevision,
  type Originals,
} from "./listed-chapters.ts";
import { chapterNumbersIn } from "./omitted-chapters.ts";
import { splitNumberedTitle, withoutNumber } from "./outline-headings.ts";
import type { OutlineChapter } from "./outline-model.ts";
import { splitChapterSummary } from "./scene-beats.ts";

interface ReadList {
  now: readonly OutlineChapter[];
  originals: Originals;
  /** Listed chapters that may be any of several old ones. */
  unclear: readonly OutlineChapter[];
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
  return readLists(lists, revision).map((list) => {
    const staying = list.silent.filter((chapter) => keepsOpen || !list.open.includes(chapter));
    return inPlace(list, staying, revision);
  });
}

/** The chapters that are for the author to decide on. */
export function openChapters(lists: readonly ChapterList[], revision: ListRevision): OutlineChapter[] {
  return readLists(lists, revision).flatMap(({ open }) => open);
}

/** The lists of which nobody can tell what they change: one of several chapters with the same title, or with none. */
export function unclearLists(lists: readonly ChapterList[], revision: ListRevision): ChapterList[] {
  const read = readLists(lists, revision);
  return lists.filter((_, at) => read[at]?.unclear.length);
}

function readLists(lists: readonly ChapterList[], revision: ListRevision): ReadList[] {
  const atHome = new Set(lists.flatMap((list) => [...pairChapters([list]).keys()]));
  const moved = new Set([...pairChapters(lists)].flatMap(([chapter, old]) => (atHome.has(chapter) ? [] : old)));
  return lists.map(({ old, now }) => readList({ old: old.filter((chapter) => !moved.has(chapter)), now }, revision));
}

function readList(list: ChapterList, revision: ListRevision): ReadList {
  const { instruction = "", written } = revision;
  const added = addedChapters(list.now, revision);
  const mayBeOld = list.now.filter((chapter) => !added.has(chapter));
  const { originals, unclear } = findOriginals({ ...list, now: mayBeOld }, revision);
  // Without an id of their own they would get the texts of chapters that are gone from their places.
  const now = list.now.map((chapter) => (added.has(chapter) ? { ...chapter, id: newChapterId() } : chapter));
  const named = new Set(originals.values());
  const isGone = removedIn(list.old, revision);
  const missing = list.old.filter((chapter) => !named.has(chapter) && !isGone(chapter));
  // 第5章和第6章之间加一章 names two that are to stay.
  const told = new Set(asksForFewer(instruction) ? missing.filter(namedIn(instruction)) : []);
  const hasMost = originals.size > missing.length;
  const isPart = !hasMost && originals.size === now.length && revision.instruction !== undefined;
  const kept = revision.kept.filter((one) => one !== "noted" || isPart);
  // Whoever gives most of them, or copies what stays, leaves out on purpose what he was told of.
  const hasCopies = [...originals].some(([chapter, before]) => hasSameSigns(chapter, before));
  const isMeant = kept.length === 0 && (hasMost || (hasCopies && told.size === missing.length));
  const silent = isMeant ? missing.filter((chapter) => !told.has(chapter)) : missing;
  // 其余章节保持不变 is also said below a whole list that lacks what he wanted gone.
  const unsaid = silent.filter((chapter) => told.has(chapter) || !isSaidToStay(chapter, { kept, written }));
  const plans = unsaid.filter(({ index }) => !written.has(index));
  // A list that knows none of them is of what comes next.
  const isForPlans = plans.length > 0 || originals.size === 0 || !instruction;
  return { now, originals, unclear, silent, open: isForPlans ? plans : unsaid };
}

/** 已删除「夜」一章 takes away the only one of that title, not all of several. */
function removedIn(old: readonly OutlineChapter[], { removed }: ListRevision): (chapter: OutlineChapter) => boolean {
  const numbers = removed.flatMap((one) => {
    if (typeof one === "number") return one;
    const [found, another] = old.filter((chapter) => isKnownAgain({ title: one }, chapter));
    return found && !another ? found.index : [];
  });
  return ({ index }) => numbers.includes(index);
}

function isSaidToStay({ index }: OutlineChapter, { kept, written }: Pick<ListRevision, "kept" | "written">): boolean {
  return kept.some((one) => (one === "written" ? written.has(index) : typeof one === "string" || one === index));
}

/**
 * A new chapter goes with the one before it in the list, the first ones with the next. What ends the list of a volume that is
 * planned anew comes behind all that is written.
 */
function inPlace(
  { now, originals }: ReadList,
  staying: readonly OutlineChapter[],
  revision: ListRevision,
): OutlineChapter[] {
  const { written, instruction } = revision;
  const [first] = now.flatMap((chapter) => originals.get(chapter) ?? []);
  const end = instruction === undefined ? now.findLastIndex((chapter) => originals.has(chapter)) + 1 : now.length;
  const lastWritten = staying.findLast(({ index }) => written.has(index));
  let place = first?.index ?? placeOfNew(now, staying, revision);
  const entries = now.map((chapter, at) => {
    const old = originals.get(chapter);
    if (old) place = old.index;
    else if (at >= end && lastWritten) place = Math.max(place, lastWritten.index + 1);
    return { chapter: old ? withOldPlan(chapter, old) : { ...chapter, title: withoutNumber(chapter.title) }, place };
  });
  for (const chapter of staying) {
    const next = entries.findIndex((entry) => entry.place > chapter.index);
    entries.splice(next < 0 ? entries.length : next, 0, { chapter, place: chapter.index });
  }
  return entries.map(({ chapter }) => chapter);
}

/** For a list of new chapters alone: where he or the reply says, its number, else behind all that is written or said to stay. */
function placeOfNew(
  [first]: readonly OutlineChapter[],
  staying: readonly OutlineChapter[],
  revision: ListRevision,
): number {
  const { instruction = "", lead = "" } = revision;
  const place = placeIn(instruction, staying) ?? placeIn(lead, staying);
  if (place) return place;
  const { number } = splitNumberedTitle(first?.title ?? "");
  // 第1章 may only count the list.
  if (staying[0] && number > staying[0].index) return number;
  const told = Math.max(0, ...chapterNumbersIn(lead));
  if (told) return told + 1;
  const before = staying.findLast((one) => revision.written.has(one.index) || isSaidToStay(one, revision));
  return before ? before.index + 1 : Number.POSITIVE_INFINITY;
}

/** What the model left out of a bare title stays; there may still be clues or beats below it. */
function withOldPlan(chapter: OutlineChapter, old: OutlineChapter): OutlineChapter {
  const { summary, purpose } = chapter;
  // A number in the author's own title is a part of it.
  const isSame = !titleOf(chapter) || chapter.title === old.title;
  const title = isSame ? old.title : withoutNumber(chapter.title);
  if (purpose || splitChapterSummary(summary).prose.trim()) return { ...chapter, title, ...(old.id && { id: old.id }) };
  const plan = summary.trim() ? `${splitChapterSummary(old.summary).prose}\n${summary}` : old.summary;
  return { ...old, title, summary: plan };
}
