/** Shows a place of a text in its editor: selected, and in view. */
import { lineSpans } from "../../../text/lines.ts";

/** Where the place comes to stand, as a part of the editor's height. */
const PLACE_SHARE = 0.4;

/** Nothing for a line that the text doesn't have. A character beyond the line's end means its end. */
export function offsetOf(text: string, line: number, character: number): number | undefined {
  const span = lineSpans(text)[line];
  return span && Math.min(span.start + Math.max(0, character), span.end);
}

export function selectInEditor(editor: HTMLTextAreaElement, start: number, end: number, share = PLACE_SHARE): void {
  editor.focus({ preventScroll: true });
  showSelected(editor, start, end, share);
  editor.scrollIntoView({ block: "nearest" });
}

/** Without the focus, which would bring up the keyboard of a phone. */
export function showSelected(editor: HTMLTextAreaElement, start: number, end: number, share = PLACE_SHARE): void {
  editor.setSelectionRange(start, end);
  editor.scrollTop = Math.max(0, heightUpTo(editor, start) - share * editor.clientHeight);
}

/** Paragraphs wrap to many lines, and differently on each screen: only a copy that ends there tells how far down it is. */
function heightUpTo(editor: HTMLTextAreaElement, offset: number): number {
  const copy = document.createElement("textarea");
  copy.className = editor.className;
  copy.value = editor.value.slice(0, offset);
  copy.style.cssText = `position: absolute; visibility: hidden; height: 0; min-height: 0; width: ${editor.offsetWidth}px`;
  editor.before(copy);
  const height = copy.scrollHeight;
  copy.remove();
  return height;
}

const RESIZED_MS = 80;

let size = { width: window.innerWidth, height: window.innerHeight };
let resized: number | undefined;

/**
 * For every time that the window changes: when the phone's keyboard has come up, or the phone was turned, the author still
 * sees where he writes. A keyboard that goes leaves him where he reads.
 */
export function keepFieldInView(): void {
  const { innerWidth: width, innerHeight: height } = window;
  const field = document.activeElement;
  const mayBeHidden = height < size.height || width !== size.width;
  size = { width, height };
  if (!mayBeHidden || !field?.matches("input, textarea")) return;
  window.clearTimeout(resized);
  resized = window.setTimeout(() => {
    field.scrollIntoView({ block: "nearest" });
    if (field instanceof HTMLTextAreaElement) showCaret(field);
  }, RESIZED_MS);
}

/** At the lower edge, below what he has just written. */
function showCaret(editor: HTMLTextAreaElement): void {
  const { scrollTop, clientHeight } = editor;
  const bottom = heightUpTo(editor, editor.selectionEnd);
  const line = Number.parseFloat(getComputedStyle(editor).lineHeight);
  if (bottom > scrollTop + clientHeight || bottom < scrollTop + 2 * line) editor.scrollTop = bottom - clientHeight;
}
