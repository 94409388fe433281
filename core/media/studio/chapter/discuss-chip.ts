/** A button under a passage that the author marks while he reads: it takes the passage to the assistant. */
import { collapseBlanks } from "../../../text/one-line.ts";
import { cutToLength } from "../../../text/word-count.ts";
import { postCommand } from "../commands.ts";
import type { Feature } from "../feature.ts";
import { chapters, panel } from "../panel.ts";

const QUOTE_MIN = 4;
const QUOTE_MAX = 1200;
/** A selection grows word by word while a finger or the mouse moves. */
const DELAY_MS = 250;

const MARGIN_PX = 8;
const HEIGHT_PX = 34;
const HALF_WIDTH_PX = 70;
const ROOM_PX = 150;
const ABOVE_PX = 42;

let chip: HTMLButtonElement | undefined;
let timer: number | undefined;

interface Passage {
  text: string;
  range: Range;
}

function markedPassage(): Passage | undefined {
  const { view, chapter } = panel;
  const selection = document.getSelection();
  if (view !== "chapter" || !chapter?.loaded || chapter.mode !== "view" || !selection?.rangeCount) return undefined;
  const range = selection.getRangeAt(0);
  const reader = document.querySelector(".content > .reader");
  if (range.collapsed || !reader?.contains(range.commonAncestorContainer)) return undefined;
  const text = cutToLength(collapseBlanks(selection.toString()), QUOTE_MAX);
  return text.length >= QUOTE_MIN ? { text, range } : undefined;
}

function removeChip(): void {
  chip?.remove();
  chip = undefined;
}

function refreshChip(): void {
  removeChip();
  const passage = markedPassage();
  const { bottom = 0, top = 0 } = passage?.range.getBoundingClientRect() ?? {};
  if (!passage || bottom < 0 || top > window.innerHeight) return;
  chip = document.createElement("button");
  chip.type = "button";
  chip.className = "discuss-chip";
  chip.textContent = "💬 就这段讨论";
  chip.setAttribute("aria-label", "就这段找创作助手讨论");
  chip.addEventListener("click", discuss);
  const { left, width } = passage.range.getBoundingClientRect();
  const below = bottom + MARGIN_PX;
  const y = below + HEIGHT_PX > window.innerHeight - MARGIN_PX ? top - ABOVE_PX : below;
  chip.style.left = `${Math.max(MARGIN_PX, Math.min(left + width / 2 - HALF_WIDTH_PX, window.innerWidth - ROOM_PX))}px`;
  chip.style.top = `${Math.max(MARGIN_PX, y)}px`;
  document.body.append(chip);
}

function discuss(): void {
  const passage = markedPassage();
  const { chapter } = panel;
  removeChip();
  document.getSelection()?.removeAllRanges();
  if (!passage || !chapter) return;
  const { id, index } = chapter;
  const chapterTitle = chapters().atIndex(index)?.title ?? "";
  postCommand("novel.openAssistant", { quote: passage.text, chapterIndex: index, chapterId: id, chapterTitle });
}

document.addEventListener("selectionchange", () => {
  window.clearTimeout(timer);
  timer = window.setTimeout(refreshChip, DELAY_MS);
});
// The chip doesn't move with the text.
document.addEventListener("scroll", () => chip && refreshChip(), { capture: true, passive: true });

/** A passage that leaves the page with its view is not always reported as a change of the selection. */
export const discussChip: Feature = {
  redrawn() {
    if (chip && !markedPassage()) removeChip();
  },
};
