/**
 * The ids in an outline's text mean nothing to its author: he types over a heading together with its id, or works on the
 * text somewhere else and pastes it without any. What he left of a chapter tells which one it is.
 */
import { lineSpans } from "../../text/lines.ts";
import { stripVolumePrefix } from "../ledgers/volume-summaries.ts";
import { isChapterId, readHeadingChapterId, withHeadingChapterId } from "./chapter-id.ts";
import { hasSameSigns, ownersOfIds, pairChapters } from "./chapter-identity.ts";
import { chapterIdsInOrder, parseOutlineBlocks, plannedChapters } from "./outline-blocks.ts";
import { readHeading } from "./outline-headings.ts";

const ANY_MARKER_RE = /<!-- cid:([a-z0-9]{8}) -->/;

const readLine = (line: string) => readHeading(line.replace(/^\uFEFF/, ""));

/**
 * He notes something behind a heading's id, or a mark or a blank in front gets lost. With the id the line is a chapter's
 * heading all the same: read as anything else, the written chapter would be gone from the book.
 */
export function withMendedHeadings(text: string): string {
  const spans = lineSpans(text);
  // Without a third level the second one has the chapters.
  const level = spans.some(({ start, end }) => readLine(text.slice(start, end))?.level === 3) ? 3 : 2;
  return spans
    .map(({ start, end, next }) => {
      const line = text.slice(start, end);
      // What stands around the ids, and between any two the id.
      const parts = line.includes("<!-- cid:") ? line.split(ANY_MARKER_RE) : [];
      const id = parts.at(-2);
      const isWhole = parts.length === 3 && readLine(line)?.level === level && readHeadingChapterId(line).id;
      const heading = parts.flatMap((part, at) => (at % 2 === 0 ? part.trimEnd() : [])).join("");
      if (!id || isWhole || !heading.trimStart().startsWith("#")) return text.slice(start, next);
      const title = heading.trimStart().replace(/^#+/, "").trim();
      // "## 第二卷 出城": he makes a volume of it.
      const isVolume = level === 3 && readLine(line)?.level === 2 && stripVolumePrefix(title) !== title;
      const mended = isVolume ? `## ${title}` : withHeadingChapterId(`${"#".repeat(level)} ${title}`, id);
      return mended + text.slice(end, next);
    })
    .join("");
}

/** The typed text with the ids that got lost on the way from `before`; else only headings with an id change. */
export function withKeptChapterIds(before: string, text: string): string {
  const typed = withMendedHeadings(text);
  const blocks = parseOutlineBlocks(typed);
  const ids = chapterIdsInOrder(blocks);
  const carried = new Set(ids.filter(isChapterId));
  if (blocks.degraded || carried.size === ids.length) return typed;
  const old = parseOutlineBlocks(before);
  if (old.degraded) return typed;
  // The usual case: a new chapter, and all others as they were.
  const isCopied = ids.filter(isChapterId).length > carried.size;
  if (!isCopied && chapterIdsInOrder(old).every((id) => !isChapterId(id) || carried.has(id))) return typed;
  const now = plannedChapters(blocks);
  const owners = ownersOfIds(pairChapters([{ old: plannedChapters(old), now }]));
  const own = new Map(Array.from(owners, ([id, chapter]) => [chapter, id]));
  const kept = now.map((chapter) => {
    const owner = owners.get(chapter.id);
    // Two blocks that are still the same both keep the id: he is about to type over one of them, and it may be either.
    const isCopy = owner !== undefined && !hasSameSigns(owner, chapter);
    return own.get(chapter) ?? (isCopy ? "" : chapter.id);
  });
  return kept.some((id, at) => id !== ids[at]) ? withIds(typed, kept) : typed;
}

function withIds(text: string, ids: readonly string[]): string {
  let count = 0;
  return lineSpans(text)
    .map(({ start, end, next }) => {
      const line = text.slice(start, end);
      const isChapter = readLine(line)?.level === 3;
      const id = isChapter ? ids[count++] : undefined;
      const present = isChapter ? readHeadingChapterId(line) : undefined;
      if (!present || present.id === id) return text.slice(start, next);
      return (id ? withHeadingChapterId(line, id) : present.text) + text.slice(end, next);
    })
    .join("");
}
