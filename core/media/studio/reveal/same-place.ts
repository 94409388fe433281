/**
 * The reader of a chapter and its editor show the same place: a slip that the author finds while reading is mended where it
 * stands, and after saving he reads where he wrote.
 */
import type { ChapterSession } from "../editing/edit-session.ts";
import { panel } from "../panel.ts";
import { readPaper } from "../text-paper.ts";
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
  const { blocks } = readPaper(panel.chapter.current);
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

let edited: ChapterSession | undefined;

/** For every time that a chapter is drawn. */
export function readWhereHeWrote(content: HTMLElement): void {
  const { chapter } = panel;
  const before = edited;
  edited = chapter?.mode === "edit" ? chapter : undefined;
  const reader = readerIn(content);
  if (!reader || !chapter?.caret || before !== chapter) return;
  const { blocks } = readPaper(chapter.current);
  const line = lineAt(chapter.current, chapter.caret);
  const paragraph = paragraphOf(reader, blocks, line);
  if (!paragraph) return;
  const block = blocks.find(({ lastLine }) => line <= lastLine);
  const ends = lineEnds(paragraph);
  const end = ends[line - (block?.firstLine ?? line)] ?? ends.at(-1) ?? 0;
  const { top, bottom } = content.getBoundingClientRect();
  if (end > bottom) content.scrollTop += end - bottom + BELOW_PX;
  else if (end < top + BELOW_PX) content.scrollTop -= top + BELOW_PX - end;
}
