/** An outline that was worked on elsewhere and pasted in has lost its ids, but the chapter files still have theirs. */
import { chapterFileName, chapterIndexFromFileName } from "../../../src/platform/store-paths.ts";
import { isChapterId } from "../outline/chapter-id.ts";

const numberIn = (name: string) => chapterIndexFromFileName(name) ?? 0;
const titleIn = (name: string) => name.slice(name.indexOf("-"));

/**
 * Each id that no chapter carries, with the chapter to which it goes back: the one of that title. The number decides only
 * where no chapter has an id: otherwise a file that an older outline left behind would become the text of a new chapter.
 */
export function lostChapterIds<Chapter extends { id?: string; title: string }>(
  chapters: readonly Chapter[],
  files: readonly { fileName: string; markerId: string }[],
): Map<string, Chapter> {
  const found = new Map<string, Chapter>();
  const carried = new Set(chapters.map(({ id }) => id).filter(isChapterId));
  const unclaimed = files.filter(({ markerId }) => isChapterId(markerId) && !carried.has(markerId));
  if (unclaimed.length === 0) return found;
  unclaimed.sort((a, b) => numberIn(a.fileName) - numberIn(b.fileName));
  let open = chapters.flatMap((chapter, at) =>
    isChapterId(chapter.id) ? [] : [{ chapter, name: chapterFileName(at + 1, chapter.title) }],
  );
  const filesOf = countTitles(unclaimed.map(({ fileName }) => fileName));
  const chaptersOf = countTitles(open.map(({ name }) => name));
  /** What of a file's name a chapter has to agree with, the surest sign first. Of several that do, each gets the next one. */
  const keys: ((name: string) => string | undefined)[] = [
    // Three chapters called 夜 are still these three, in their order, when all have moved by one.
    (name) => (filesOf.get(titleIn(name)) === chaptersOf.get(titleIn(name)) ? titleIn(name) : undefined),
    (name) => name,
    titleIn,
  ];
  if (carried.size === 0) keys.push((name) => String(numberIn(name)));
  for (const keyOf of keys) {
    if (open.length === 0) break;
    const byKey = new Map<string | undefined, typeof open>();
    for (const entry of open) {
      const same = byKey.get(keyOf(entry.name));
      if (same) same.push(entry);
      else byKey.set(keyOf(entry.name), [entry]);
    }
    byKey.delete(undefined);
    const given = new Set<(typeof open)[number]>();
    for (const { fileName, markerId } of unclaimed) {
      const entry = found.has(markerId) ? undefined : byKey.get(keyOf(fileName))?.shift();
      if (!entry) continue;
      found.set(markerId, entry.chapter);
      given.add(entry);
    }
    open = open.filter((entry) => !given.has(entry));
  }
  return found;
}

function countTitles(names: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const name of names) counts.set(titleIn(name), (counts.get(titleIn(name)) ?? 0) + 1);
  return counts;
}
