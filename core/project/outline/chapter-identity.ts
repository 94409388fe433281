/**
 * Which chapter of a changed outline is which one of the outline before. The author types over a heading together with its
 * id, and a model returns none; written texts, notes and ledgers go where this says.
 */
import { lettersOf } from "../../text/letters.ts";
import { closestFinder, tellTheSame } from "../../text/old-versions.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { isChapterId, newChapterId } from "./chapter-id.ts";
import { splitNumberedTitle } from "./outline-headings.ts";
import { withoutPlaceholder } from "./outline-model.ts";
import type { ChapterIdSource } from "./structure-ops.ts";
import { plotLines } from "./summary-lines.ts";

/** What a chapter is known by. */
export interface ChapterSigns {
  id?: string;
  title: string;
  summary?: string;
  purpose?: string;
}

/** Chapters that may take each other's places: those of a volume, of a range, of the book. */
export interface Stretch<Old, Now> {
  old: readonly Old[];
  now: readonly Now[];
}

/** "" for a heading that is only a number. */
export function titleOf({ title }: ChapterSigns): string {
  return collapseBlanks(splitNumberedTitle(title).name);
}

/** A model copies “姐姐” as "姐姐": of an imported chapter the title is the only sign. */
function titleLettersOf(chapter: ChapterSigns): string {
  return lettersOf(titleOf(chapter));
}

function plotOf({ summary = "" }: ChapterSigns): string[] {
  return plotLines(withoutPlaceholder(summary));
}

/** What happens in the chapter, else what it is for: scenes and foreshadowing get written and left out along the way. */
export function planOf(chapter: ChapterSigns): string {
  return plotOf(chapter).join("") || lettersOf(chapter.purpose ?? "");
}

const SHORTEST_LEAD = 6;

/** How the plot begins. The author's notes may stand right below that, and a model leaves them out. */
function leadOf(chapter: ChapterSigns): string {
  const [lead = ""] = plotOf(chapter);
  // 过渡章 is said of many.
  return lead.length < SHORTEST_LEAD ? "" : lead;
}

/** "" where there is neither. */
function titleAndPlanOf(chapter: ChapterSigns): string {
  return `${titleOf(chapter)}\n${planOf(chapter)}`.trimStart();
}

/** False for a chapter that only stands in the other one's place. */
export function isKnownAgain(now: ChapterSigns, old: ChapterSigns): boolean {
  return titleOf(now) === titleOf(old) || haveSamePlan(now, old);
}

/** Polished, or with a note more, it is the same. */
export function haveSamePlan(one: ChapterSigns, other: ChapterSigns): boolean {
  const [plan, otherPlan] = [planOf(one), planOf(other)];
  if (Math.min(plan.length, otherPlan.length) < 2) return plan !== "" && plan === otherPlan;
  const [lead, otherLead] = [leadOf(one) || plan, leadOf(other) || otherPlan];
  return plan === otherPlan || tellTheSame(plan, otherPlan) || tellTheSame(lead, otherLead);
}

/** True for a copied block that nobody has typed into yet. */
export function hasSameSigns(one: ChapterSigns, other: ChapterSigns): boolean {
  return titleAndPlanOf(one) === titleAndPlanOf(other);
}

interface PairingOptions<Old, Now> {
  /**
   * For outlines that were written anew: there a chapter with another title and another plan is the one in whose place it
   * stands. "counted" goes by the place only among chapters of one title, and only where there are as many as before.
   */
  byPlace?: boolean | "counted";
  /** Pairs that are settled already. */
  known?: ReadonlyMap<Now, Old>;
}

/**
 * Each new chapter with the old one that it is. The surest signs come first, and what they have settled is out of reach for
 * the others.
 */
export function pairChapters<Old extends ChapterSigns, Now extends ChapterSigns>(
  stretches: readonly Stretch<Old, Now>[],
  { byPlace = false, known: settled = new Map() }: PairingOptions<Old, Now> = {},
): Map<Now, Old> {
  const pairs = new Map<Now, Old>();
  const book = { old: stretches.flatMap(({ old }) => old), now: stretches.flatMap(({ now }) => now) };
  const open = { old: new Set(book.old), now: new Set(book.now) };
  const isOpen = { old: (chapter: Old) => open.old.has(chapter), now: (chapter: Now) => open.now.has(chapter) };
  const pair = (now: Now | undefined, old: Old | undefined) => {
    if (!now || !old) return;
    pairs.set(now, old);
    open.now.delete(now);
    open.old.delete(old);
  };
  /** In their order, as far as there are chapters on both sides. */
  const pairInOrder = (now: readonly Now[], old: readonly Old[]) => {
    for (const [at, chapter] of now.entries()) pair(chapter, old[at]);
  };
  const pairBySign = (
    { old, now }: Stretch<Old, Now>,
    signOf: (chapter: ChapterSigns) => string,
    isClear: (old: readonly Old[], now: readonly Now[], sign: string) => boolean,
  ) => {
    if (!open.old.size || !open.now.size) return;
    const candidates = bySign(now.filter(isOpen.now), signOf);
    for (const [sign, before] of bySign(old.filter(isOpen.old), signOf)) {
      const after = candidates.get(sign) ?? [];
      if (isClear(before, after, sign)) pairInOrder(after, before);
    }
  };

  for (const [now, old] of settled) pair(now, old);
  const copies = bySign(book.now, ({ id = "" }) => id);
  const known = bySign(book.old, ({ id = "" }) => id);
  for (const [id, bearers] of copies) {
    const [old] = known.get(id) ?? [];
    if (old) pair(bearers.length > 1 ? originalOf(bearers, old) : bearers[0], old);
    // A chapter that was cut out a while ago and put back, or got its id a moment ago: it is none of these.
    else if (isChapterId(id)) open.now.delete(bearers[0] as Now);
  }

  const isOnlyOne = (old: readonly Old[], now: readonly Now[]) => old.length === 1 && now.length === 1;
  pairBySign(book, titleAndPlanOf, isOnlyOne);
  // 待补 stands in many chapters: what is left of them when others are found says nothing.
  for (const signOf of [planOf, leadOf, titleOf, titleLettersOf]) {
    if (!open.old.size || !open.now.size) return pairs;
    const all = { old: bySign(book.old, signOf), now: bySign(book.now, signOf) };
    pairBySign(book, signOf, (_old, _now, sign) => isOnlyOne(all.old.get(sign) ?? [], all.now.get(sign) ?? []));
  }

  const found = new Set([...pairs].flat().map(titleOf));
  const foundPlans = new Set([...pairs].flat().map(planOf));
  for (const stretch of stretches) {
    const areAsMany = (old: readonly Old[], now: readonly Now[]) => old.length === now.length;
    pairBySign(stretch, titleAndPlanOf, areAsMany);
    pairBySign(stretch, planOf, (old, now, plan) => areAsMany(old, now) && !foundPlans.has(plan));
    if (!byPlace) continue;
    const before = openPlaces(stretch.old, isOpen.old, (chapter) => chapter);
    const places = openPlaces(stretch.now, isOpen.now, (chapter) => pairs.get(chapter)).map((place) => ({
      old: before.filter((old) => isSamePlace(old, place)).flatMap(({ chapters }) => chapters),
      now: place.chapters,
    }));
    // A new one among them must not take the next one's text. No title is a title, too: imported chapters have no other sign.
    const titleOrNone = (chapter: ChapterSigns) => titleOf(chapter) || "-";
    for (const place of places) pairBySign(place, titleOrNone, areAsMany);
    // Where a chapter that was between two of a title has moved, they are still in their order.
    pairBySign(stretch, titleOrNone, (old, now, title) => areAsMany(old, now) && !found.has(title));
    if (byPlace === "counted") continue;
    const pairRetold = ({ old, now }: Stretch<Old, Now>) => {
      for (const [chapter, before] of retold(old.filter(isOpen.old), now.filter(isOpen.now))) pair(chapter, before);
    };
    for (const place of places) pairRetold(place);
    if (stretch.old.some(isOpen.old) && stretch.now.some(isOpen.now)) {
      const isAlike = alikeWith(stretch.old.filter((chapter) => !isOpen.old(chapter)));
      pairRetold({ old: stretch.old, now: stretch.now.filter((chapter) => isOpen.now(chapter) && !isAlike(chapter)) });
    }
    for (const { old, now } of places) pairInOrder(now.filter(isOpen.now), old.filter(isOpen.old));
    pairBySign(stretch, titleOf, (_old, _now, title) => !found.has(title));
  }
  return pairs;
}

/** Two have changed places, with new titles and in new words. Where all tell much the same, each stays where it is. */
function retold<Old extends ChapterSigns, Now extends ChapterSigns>(old: readonly Old[], now: readonly Now[]) {
  if (!old.length || !now.length) return [];
  const [before, after] = [old.map(planOf), now.map(planOf)];
  const [closestOld, closestNow] = [closestFinder(before), closestFinder(after)];
  return now.flatMap((chapter, at): [Now, Old][] => {
    const inPlace = old[at];
    const place = inPlace && haveSamePlan(chapter, inPlace) ? at : (closestOld(after[at] ?? "") ?? -1);
    const original = old[place];
    // 待补 stands in many, and says nothing.
    const isCopy = after[at] === before[place];
    const isSame = original && !isCopy && haveSamePlan(chapter, original) && closestNow(before[place] ?? "") === at;
    return isSame ? [[chapter, original]] : [];
  });
}

/** In a story of duels a new one tells much the same as those that are found: it needn't be the one that is gone. */
function alikeWith(others: readonly ChapterSigns[]): (chapter: ChapterSigns) => boolean {
  const closest = closestFinder(others.map(planOf));
  return (chapter) => {
    const other = others[closest(planOf(chapter)) ?? -1];
    return other !== undefined && haveSamePlan(chapter, other);
  };
}

/** Of blocks with one id: he copied one and typed over the other. */
function originalOf<Now extends ChapterSigns>(copies: readonly Now[], old: ChapterSigns): Now | undefined {
  const withSign = (signOf: (chapter: ChapterSigns) => string) => {
    const sign = signOf(old);
    return sign ? copies.find((copy) => signOf(copy) === sign) : undefined;
  };
  return withSign(titleAndPlanOf) ?? withSign(planOf) ?? withSign(titleOf) ?? copies[0];
}

/** "" is no sign of a chapter. */
function bySign<Chapter>(chapters: readonly Chapter[], signOf: (chapter: Chapter) => string): Map<string, Chapter[]> {
  const groups = new Map<string, Chapter[]>();
  for (const chapter of chapters) {
    const sign = signOf(chapter);
    const group = groups.get(sign);
    if (group) group.push(chapter);
    else if (sign) groups.set(sign, [chapter]);
  }
  return groups;
}

/** The old chapter that stands there; undefined for one that is new. */
type Neighbour<Old> = Old | "start" | "end" | undefined;

/** Open chapters in a row, with what stands on either side. */
interface Place<Chapter, Old> {
  before: Neighbour<Old>;
  chapters: Chapter[];
  behind: Neighbour<Old>;
}

function openPlaces<Chapter, Old>(
  chapters: readonly Chapter[],
  isOpen: (chapter: Chapter) => boolean,
  oldOf: (chapter: Chapter) => Old | undefined,
): Place<Chapter, Old>[] {
  const places: Place<Chapter, Old>[] = [];
  let place: Place<Chapter, Old> = { before: "start", chapters: [], behind: undefined };
  const close = (behind: Neighbour<Old>) => {
    if (place.chapters.length) places.push({ ...place, behind });
    place = { before: behind, chapters: [], behind: undefined };
  };
  for (const chapter of chapters) {
    if (isOpen(chapter)) place.chapters.push(chapter);
    else close(oldOf(chapter));
  }
  close("end");
  return places;
}

/** One neighbour is enough: the other may be new, or gone. Both may also have changed places. */
function isSamePlace<Old>(old: Place<Old, Old>, now: Place<unknown, Old>): boolean {
  return (
    old.before === now.before || old.behind === now.behind || (old.before === now.behind && old.behind === now.before)
  );
}

/** The same; each new chapter gets that one's id, else one that nobody has. */
export function inheritIds<Old extends ChapterSigns, Now extends ChapterSigns>(
  stretches: readonly Stretch<Old, Now>[],
  {
    byPlace = false,
    used = [],
    newId = (ids) => newChapterId(ids),
  }: { byPlace?: boolean; used?: Iterable<string>; newId?: ChapterIdSource } = {},
): Map<Now, Old> {
  const pairs = pairChapters(stretches, { byPlace });
  const chapters = stretches.flatMap(({ now }) => now);
  const old = new Set(stretches.flatMap((stretch) => stretch.old.map(({ id = "" }) => id)));
  const owners = ownersOfIds(pairs);
  for (const chapter of chapters) {
    const { id } = chapter;
    if (isChapterId(id) && !old.has(id) && !owners.has(id)) owners.set(id, chapter);
  }
  const ids = new Map(Array.from(owners, ([id, chapter]) => [chapter, id]));
  const taken = new Set([...used, ...old, ...owners.keys()]);
  for (const chapter of chapters) {
    chapter.id = ids.get(chapter) ?? newId(taken);
    taken.add(chapter.id);
  }
  return pairs;
}

/** Each old id with the chapter that has it now. Of two old chapters with one id the surer find has it. */
export function ownersOfIds<Now>(pairs: ReadonlyMap<Now, ChapterSigns>): Map<string, Now> {
  const owners = new Map<string, Now>();
  for (const [chapter, { id }] of pairs) if (id && !owners.has(id)) owners.set(id, chapter);
  return owners;
}
