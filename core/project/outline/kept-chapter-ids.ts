/**
 * The ids in an outline's text mean nothing to its author: he types over a heading together with its id, or works on the
 * text somewhere else and pastes it without any. What he left of a chapter tells which one it is.
 */
import { lineSpans } from "../../text/lines.ts";
import { isChapterId, withHeadingChapterId } from "./chapter-id.ts";
import { type ChapterBlock, parseOutlineBlocks } from "./outline-blocks.ts";
import { readHeading } from "./outline-headings.ts";
import { outlineChapters } from "./outline-model.ts";

const planOf = ({ body }: ChapterBlock) => body.join("\n").trim();

/** By title and plan, by the plan under another title, by the title over another plan. "" is no sign of a chapter. */
const SIGNS: ((chapter: ChapterBlock) => string)[] = [
  (chapter) => (planOf(chapter) ? `${chapter.title}\n${planOf(chapter)}` : ""),
  planOf,
  ({ title }) => title,
];

/** The typed text with the ids that got lost on the way from `before`; nothing else of it changes. */
export function withKeptChapterIds(before: string, typed: string): string {
  const now = parseOutlineBlocks(typed);
  const chapters = outlineChapters(now);
  let open = chapters.filter(({ id }) => !isChapterId(id));
  if (now.degraded || open.length === 0) return typed;
  const old = parseOutlineBlocks(before);
  if (old.degraded) return typed;
  const carried = new Set(chapters.map(({ id }) => id));
  let lost = outlineChapters(old).filter(({ id }) => isChapterId(id) && !carried.has(id));
  const found = new Map<ChapterBlock, string>();
  for (const signOf of SIGNS) {
    if (lost.length === 0 || open.length === 0) break;
    const candidates = bySign(open, signOf);
    for (const [sign, [chapter, ...others]] of bySign(lost, signOf)) {
      const [match, ...more] = candidates.get(sign) ?? [];
      if (chapter && match && others.length + more.length === 0) found.set(match, chapter.id);
    }
    const given = new Set(found.values());
    lost = lost.filter(({ id }) => !given.has(id));
    open = open.filter((chapter) => !found.has(chapter));
  }
  return found.size > 0 ? withIds(typed, chapters, found) : typed;
}

function bySign(
  chapters: readonly ChapterBlock[],
  signOf: (chapter: ChapterBlock) => string,
): Map<string, ChapterBlock[]> {
  const groups = new Map<string, ChapterBlock[]>();
  for (const chapter of chapters) {
    const sign = signOf(chapter);
    const group = groups.get(sign);
    if (group) group.push(chapter);
    else if (sign) groups.set(sign, [chapter]);
  }
  return groups;
}

function withIds(text: string, chapters: readonly ChapterBlock[], ids: ReadonlyMap<ChapterBlock, string>): string {
  const next = chapters.values();
  return lineSpans(text)
    .map(({ start, end, next: nextLine }) => {
      const line = text.slice(start, end);
      const chapter = readHeading(line.replace(/^\uFEFF/, ""))?.level === 3 ? next.next().value : undefined;
      const id = chapter && ids.get(chapter);
      return (id ? withHeadingChapterId(line, id) : line) + text.slice(end, nextLine);
    })
    .join("");
}
