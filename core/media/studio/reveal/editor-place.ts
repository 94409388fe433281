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
