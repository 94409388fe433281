/**
 * Leads to a place of a chapter: a finding, a search hit, a source that the assistant names. The text arrives after the
 * chapter is opened, so the place waits for it.
 */
import type { ChapterSession } from "../editing/edit-session.ts";
import type { Feature, MessageOf } from "../feature.ts";
import { openChapter, panel, toast } from "../panel.ts";
import { blocksOf } from "../text-paper.ts";
import { offsetOf, selectInEditor } from "./editor-place.ts";
import { showInPaper, type TextPlace } from "./paper-place.ts";

/** Whoever has waited this long is doing something else. */
const LONGEST_WAIT_MS = 15_000;

let pending: ({ chapter: ChapterSession; since: number } & TextPlace) | undefined;

function revealLocation({ id, index, line, character, length }: MessageOf<"revealLocation">): void {
  if (!Number.isInteger(index) || index < 1) return;
  pending = undefined;
  openChapter(id, index);
  if (!panel.chapter) return;
  pending = {
    chapter: panel.chapter,
    line: line || 0,
    character: character || 0,
    length: length || 0,
    since: Date.now(),
  };
  consumePendingJump();
}

function consumePendingJump(): void {
  const place = pending;
  if (!place || panel.view !== "chapter" || panel.chapter !== place.chapter || !place.chapter.loaded) return;
  pending = undefined;
  if (Date.now() - place.since > LONGEST_WAIT_MS) return;
  if (!place.chapter.found && place.chapter.mode === "view") toast(`第${place.chapter.index}章还没有正文。`);
  else if (place.length > 0) requestAnimationFrame(() => revealInChapter(place.chapter, place));
}

function revealInChapter(chapter: ChapterSession, place: TextPlace): void {
  if (panel.chapter !== chapter) return;
  const editor = document.querySelector<HTMLTextAreaElement>(".chapter-paper");
  if (editor) {
    const start = offsetOf(editor.value, place.line, place.character);
    if (start !== undefined) selectInEditor(editor, start, Math.min(start + place.length, editor.value.length));
    return;
  }
  const reader = document.querySelector<HTMLElement>(".content > .reader");
  if (reader) showInPaper(reader, chapter.current, blocksOf(chapter.current), place);
}

export const chapterJump: Feature = { messages: { revealLocation }, redrawn: consumePendingJump };
