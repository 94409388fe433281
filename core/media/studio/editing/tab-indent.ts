/** In a chapter, Tab begins a paragraph as Chinese authors do. Whoever has no mouse gets out of the text with Escape before it. */
import { isForInputMethod } from "../../shared/input-method.ts";

const INDENT = "　　";

let isLeaving = false;

/** For every key that is pressed. */
export function indentWithTab(event: KeyboardEvent): void {
  if (isForInputMethod(event)) return;
  const { key, target, altKey, ctrlKey, metaKey, shiftKey } = event;
  const wasLeaving = isLeaving;
  isLeaving = key === "Escape";
  if (key !== "Tab" || wasLeaving || altKey || ctrlKey || metaKey || shiftKey) return;
  if (!(target instanceof HTMLTextAreaElement) || target.dataset.editor !== "chapter") return;
  event.preventDefault();
  // The one way to type for him that "undo" takes back. It would also replace what he has selected.
  if (target.selectionStart === target.selectionEnd) document.execCommand("insertText", false, INDENT);
}
