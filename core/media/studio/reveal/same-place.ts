/**
 * The reader of a chapter and its editor show the same place: a slip that the author finds while reading is mended where it
 * stands, and after saving he reads where he wrote.
 */
import { normalizeNewlines } from "../../../text/lines.ts";
import type { ChapterSession } from "../editing/edit-session.ts";
import { panel } from "../panel.ts";
import { blocksOf } from "../text-paper.ts";
import { offsetOf, selectInEditor } from "./editor-place.ts";
import { paragraphOf, paragraphs } from "./paper-place.ts";

/** How far down the editor the place comes to stand, so that the sentence before it shows as well. */
const READING_SHARE = 0.2;

/** Between the line that was written last and the edge of the window. */
const BELOW_PX = 48;

interface Lines {
  first: number;
  last: number;
}

const readerIn = (page: ParentNode) => page.querySelector<HTMLElement>(":scope > .reader");
const lineAt = (text: string, offset: number) => text.slice(0, offset).split("\n").length - 1;

/** A text without blank lines is one paragraph: its lines end where it breaks. */
function lineEnds(paragraph: Element): number[] {
  const ends = [...paragraph.querySelectorAll("br")].map((end) => end.getBoundingClientRect().bottom);
  return [...ends, paragraph.getBoundingClientRect().bottom];
}

/** The lines of the open chapter that begin in the part of it that the reader shows now. */
export function linesInReader(): Lines | undefined {
  const content = document.querySelector<HTMLElement>(".content");
  const reader = content && readerIn(content);
  if (!reader || !panel.chapter) return undefined;
  const blocks = blocksOf(panel.chapter.current);
  const { top, bottom } = content.getBoundingClientRect();
  const lines = paragraphs(reader).flatMap((paragraph, at) => {
    const tops = [paragraph.getBoundingClientRect().top, ...lineEnds(paragraph).slice(0, -1)];
    return tops.map((place, below) => ({ line: (blocks[at]?.firstLine ?? 0) + below, place }));
  });
  const begun = lines.filter(({ place }) => place < bottom);
  const last = begun.at(-1);
  // A line may fill the window and begin above it.
  const first = begun.find(({ place }) => place >= top) ?? last;
  if (!first || !last) return undefined;
  // Blank lines may follow the last one that is drawn.
  const isEnd = last.line >= (blocks.at(-1)?.lastLine ?? 0);
  return { first: first.line, last: isEnd ? Number.POSITIVE_INFINITY : last.line };
}

/** The caret stays where he last wrote, if he had that before his eyes. Whoever has read to the end writes on there. */
export function editWhereHeRead({ first, last }: Lines): void {
  const editor = document.querySelector<HTMLTextAreaElement>(".chapter-paper");
  if (!editor) return;
  const { value, selectionEnd: caret } = editor;
  const line = lineAt(value, caret);
  if (line >= first && line <= last) selectInEditor(editor, caret, caret);
  else if (last === Number.POSITIVE_INFINITY) selectInEditor(editor, value.length, value.length);
  else {
    const start = offsetOf(value, first, 0);
    if (start !== undefined) selectInEditor(editor, start, start, READING_SHARE);
  }
}

/**
 * For the next page, which goes on where this one ended. One without a height shows nothing: the author is where he was when
 * it still did.
 */
export function notePlace(): void {
  const { chapter, view } = panel;
  const content = document.querySelector<HTMLElement>(".content");
  if (view !== "chapter" || !chapter || !content?.clientHeight) return;
  const editor = content.querySelector<HTMLTextAreaElement>(".chapter-paper");
  const read = editor ? undefined : linesInReader();
  if (editor) chapter.place = editor.selectionEnd;
  else if (read) chapter.place = placeIn(normalizeNewlines(chapter.current), read, chapter.caret);
}

/** Where he last wrote, if he has that before his eyes, else how far he has read. */
function placeIn(text: string, { first, last }: Lines, caret?: number): number | undefined {
  const written = caret === undefined ? -1 : lineAt(text, caret);
  if (written >= first && written <= last) return caret;
  return last === Number.POSITIVE_INFINITY ? text.length : offsetOf(text, last, 0);
}

let edited: ChapterSession | undefined;

/** For every time that a chapter is drawn. */
export function readWhereHeWrote(content: HTMLElement): void {
  const { chapter } = panel;
  const before = edited;
  edited = chapter?.mode === "edit" ? chapter : undefined;
  const reader = readerIn(content);
  if (!reader || !chapter?.caret || (before !== chapter && !chapter.isReturning)) return;
  delete chapter.isReturning;
  const text = normalizeNewlines(chapter.current);
  const blocks = blocksOf(chapter.current);
  const written = lineAt(text, chapter.caret);
  // He may have ended with a blank line: what he wrote stands above it.
  const block = blocks.findLast(({ firstLine }) => firstLine <= written);
  const line = Math.min(written, block?.lastLine ?? 0);
  const paragraph = block && paragraphOf(reader, blocks, line);
  if (!paragraph) return;
  const ends = lineEnds(paragraph);
  const at = line - block.firstLine;
  const { top, bottom } = content.getBoundingClientRect();
  if (line === written && chapter.caret === offsetOf(text, line, 0)) {
    // So far he had read: the line comes back as far as it was in view, or each return would take him further down.
    const start = ends[at - 1] ?? paragraph.getBoundingClientRect().top;
    const row = Number.parseFloat(getComputedStyle(paragraph).lineHeight);
    if (start >= bottom) content.scrollTop += Math.floor(start + row - bottom);
    else if (start < top) content.scrollTop -= top - start;
    return;
  }
  const end = ends[at] ?? ends.at(-1) ?? 0;
  if (end > bottom) content.scrollTop += end - bottom + BELOW_PX;
  else if (end < top + BELOW_PX) content.scrollTop -= top + BELOW_PX - end;
}
