/** An outline that was worked on elsewhere and pasted in has lost its ids, but the chapter files still have theirs. */
import { chapterFileName, chapterIndexFromFileName, plainChapterFileName } from "../../../src/platform/store-paths.ts";
import { isChapterId } from "../outline/chapter-id.ts";
import { stripChapterPrefix } from "../outline/outline-headings.ts";

const numberIn = (name: string) => chapterIndexFromFileName(name) ?? 0;
const titleIn = (name: string) => name.slice(name.indexOf("-"));

/**
 * Each id that no chapter carries, with the chapter to which it goes back: the one of that title. Where others have ids, a
 * file may also be what an older outline left behind, and must not become the text of a new chapter: there the number says
 * nothing, and the title only if no other chapter and no other file has it.
 */
export function lostChapterIds<Chapter extends { id?: string; title: string }>(
  chapters: readonly Chapter[],
  files: readonly { fileName: string; markerId: string }[],
): Map<string, Chapter> {
  const found = new Map<string, Chapter>();
  const carried = new Set(chapters.map(({ id }) => id).filter(isChapterId));
  const isUnclaimed = ({ markerId }: { markerId: string }) => isChapterId(markerId) && !carried.has(markerId);
  if (!files.some(isUnclaimed) || chapters.every(({ id }) => isChapterId(id))) return found;
  const named = files.map(({ fileName, markerId }) => ({ markerId, name: plainChapterFileName(fileName, markerId) }));
  const unclaimed = named.filter(isUnclaimed).sort((a, b) => numberIn(a.name) - numberIn(b.name));
  const planned = chapters.map((chapter, at) => ({ chapter, name: chapterFileName(at + 1, chapter.title) }));
  // "第3章" says no more than its number.
  const isNamed = ({ title }: Chapter) => carried.size === 0 || stripChapterPrefix(title) !== "";
  let open = planned.filter(({ chapter }) => !isChapterId(chapter.id) && isNamed(chapter));
  const filesOf = countTitles(carried.size > 0 ? named : unclaimed);
  const chaptersOf = countTitles(planned);
  const isSure = (title: string) => {
    const count = filesOf.get(title);
    return count === chaptersOf.get(title) && (count === 1 || carried.size === 0);
  };
  /** What of a file's name a chapter has to agree with, the surest sign first. Of several that do, each gets the next one. */
  const keys: ((name: string) => string | undefined)[] = [
    // Three chapters called 夜 are still these three, in their order, when all have moved by one.
    (name) => (isSure(titleIn(name)) ? titleIn(name) : undefined),
    (name) => name,
    titleIn,
    (name) => String(numberIn(name)),
  ];
  for (const keyOf of carried.size > 0 ? keys.slice(0, 1) : keys) {
    if (open.length === 0) break;
    const byKey = groupBy(open, ({ name }) => keyOf(name));
    byKey.delete(undefined);
    const given = new Set<(typeof open)[number]>();
    for (const { name, markerId } of unclaimed) {
      const entry = found.has(markerId) ? undefined : byKey.get(keyOf(name))?.shift();
      if (!entry) continue;
      found.set(markerId, entry.chapter);
      given.add(entry);
    }
    open = open.filter((entry) => !given.has(entry));
  }
  return found;
}

/**
 * A file that was worked on elsewhere may have lost its first line, and then goes by its number. Once the author has typed
 * chapters into the outline's text, or moved some, another chapter stands there: the file is that of the chapter with its
 * title, and of several each is that of the next one. Of each such file the name, with its chapter. `lost` has the chapters to
 * which other files go back.
 */
export function movedUnmarkedFiles<Chapter extends { id?: string; title: string }>(
  chapters: readonly Chapter[],
  files: readonly { fileName: string; markerId: string }[],
  lost: ReadonlyMap<string, Chapter> = new Map(),
): Map<string, Chapter> {
  const nameAt = (number: number) => chapterFileName(number, chapters[number - 1]?.title ?? "");
  const isInPlace = (name: string) => titleIn(nameAt(numberIn(name))) === titleIn(name);
  const unmarked = files.flatMap(({ fileName, markerId }) => (isChapterId(markerId) ? [] : [fileName]));
  const moved = new Map<string, Chapter>();
  // Where no file has an id, all go by their numbers until the first change of structure.
  if (unmarked.length === files.length || unmarked.every(isInPlace)) return moved;
  const marked = new Set(files.map(({ markerId }) => markerId).filter(isChapterId));
  const hasFile = new Set([...chapters.filter(({ id = "" }) => marked.has(id)), ...lost.values()]);
  const open = chapters.flatMap((chapter, at) =>
    hasFile.has(chapter) || !stripChapterPrefix(chapter.title) ? [] : at + 1,
  );
  const places = groupBy(open, (place) => titleIn(nameAt(place)));
  const claims = new Map<number, string>();
  const staying: string[] = [];
  for (const [title, names] of groupBy(unmarked, titleIn)) {
    names.sort((a, b) => numberIn(a) - numberIn(b));
    const own = places.get(title) ?? [];
    if (own.length !== names.length) staying.push(...names);
    else for (const [at, place] of own.entries()) claims.set(place, names[at] ?? "");
  }
  // One that stays where it is keeps others from its place, and these stay, too.
  for (const name of staying) {
    const turnedAway = claims.get(numberIn(name));
    if (turnedAway === undefined) continue;
    claims.delete(numberIn(name));
    staying.push(turnedAway);
  }
  for (const [place, name] of claims) {
    const chapter = chapters[place - 1];
    if (chapter && place !== numberIn(name)) moved.set(name, chapter);
  }
  return moved;
}

function groupBy<Key, Item>(items: readonly Item[], keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>();
  for (const item of items) {
    const group = groups.get(keyOf(item));
    if (group) group.push(item);
    else groups.set(keyOf(item), [item]);
  }
  return groups;
}

function countTitles(named: readonly { name: string }[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { name } of named) counts.set(titleIn(name), (counts.get(titleIn(name)) ?? 0) + 1);
  return counts;
}
