/** An outline that was worked on elsewhere and pasted in has lost its ids, but the chapter files still have theirs. */
import { chapterFileName, chapterIndexFromFileName } from "../../../src/platform/store-paths.ts";
import { isChapterId } from "../outline/chapter-id.ts";

/** What of a file's name a chapter has to agree with, the surest sign first. */
const NAME_KEYS = [(name: string) => name, (name: string) => name.slice(name.indexOf("-"))];
const numberKey = (name: string) => String(chapterIndexFromFileName(name));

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
  let open = chapters.flatMap((chapter, at) =>
    isChapterId(chapter.id) ? [] : [{ chapter, name: chapterFileName(at + 1, chapter.title) }],
  );
  for (const keyOf of carried.size > 0 ? NAME_KEYS : [...NAME_KEYS, numberKey]) {
    if (open.length === 0) break;
    const byKey = new Map([...open].reverse().map((entry) => [keyOf(entry.name), entry]));
    const given = new Set<(typeof open)[number]>();
    for (const { fileName, markerId } of unclaimed) {
      const entry = found.has(markerId) ? undefined : byKey.get(keyOf(fileName));
      if (!entry || given.has(entry)) continue;
      found.set(markerId, entry.chapter);
      given.add(entry);
    }
    open = open.filter((entry) => !given.has(entry));
  }
  return found;
}
