/** A button at the editor's lower edge while a passage is marked: it has a model rewrite that passage alone. */
import { countWords } from "../../../text/word-count.ts";
import { postCommand, requireKey } from "../commands.ts";
import type { Feature } from "../feature.ts";
import { panel, toast } from "../panel.ts";

const WORDS_MIN = 2;
const WORDS_MAX = 1200;

const DELAY_MS = 120;
/** Phones select a word with the menu that they open for it, and some only after that. */
const AFTER_MENU_MS = [400, 900];
/** Not every phone tells when a selection in a field changes. */
const POLL_MS = 350;
/** The selection stays while the passage is being rewritten; the button must not offer it again at once. */
const MUTED_MS = 5000;

const MARGIN_PX = 8;
const TO_EDGE_PX = 10;
/** The phone's navigation lies there. */
const BOTTOM_BAR_PX = 72;

let chip: HTMLButtonElement | undefined;
let timer: number | undefined;
let poll: number | undefined;
let mutedUntil = 0;

const chapterEditor = () => document.querySelector<HTMLTextAreaElement>("textarea.chapter-paper");

interface MarkedText {
  start: number;
  end: number;
  text: string;
}

function markedText(): MarkedText | undefined {
  const { view, chapter } = panel;
  const editor = chapterEditor();
  if (view !== "chapter" || !chapter?.loaded || chapter.mode !== "edit" || !editor) return undefined;
  const { selectionStart: start, selectionEnd: end } = editor;
  if (end <= start) return undefined;
  const text = editor.value.slice(start, end);
  const words = countWords(text);
  return words >= WORDS_MIN && words <= WORDS_MAX ? { start, end, text } : undefined;
}

function removeChip(): void {
  chip?.remove();
  chip = undefined;
}

function refreshChip(): void {
  if (Date.now() < mutedUntil) return;
  const editor = chapterEditor();
  const { width = 0, height = 0 } = editor?.getBoundingClientRect() ?? {};
  if (!editor || width === 0 || height === 0 || !markedText()) {
    removeChip();
    return;
  }
  if (!chip) {
    chip = document.createElement("button");
    chip.type = "button";
    chip.className = "rewrite-chip";
    chip.textContent = "改写这段";
    chip.setAttribute("aria-label", "改写选中的这段文字");
    // On pressing: a click would come after the field has lost its selection.
    chip.addEventListener("pointerdown", (event) => {
      event.preventDefault();
      rewrite();
    });
    document.body.append(chip);
  }
  placeChip(chip, editor);
}

function placeChip({ style, offsetWidth, offsetHeight }: HTMLElement, editor: HTMLElement): void {
  const { bottom, left, width } = editor.getBoundingClientRect();
  const lowest = window.innerHeight - BOTTOM_BAR_PX - offsetHeight - MARGIN_PX;
  const widest = window.innerWidth - offsetWidth - MARGIN_PX;
  style.top = `${Math.max(MARGIN_PX, Math.min(bottom - offsetHeight - TO_EDGE_PX, lowest))}px`;
  style.left = `${Math.max(MARGIN_PX, Math.min(left + (width - offsetWidth) / 2, widest))}px`;
}

function rewrite(): void {
  const marked = markedText();
  const { chapter } = panel;
  if (!marked || !chapter) {
    removeChip();
    return;
  }
  if (chapter.dirty) {
    // The places count in the saved text.
    toast("改写用的是已保存的正文：先点上面的「保存」，再划选一次。");
    return;
  }
  if (!requireKey(rewrite)) return;
  removeChip();
  mutedUntil = Date.now() + MUTED_MS;
  postCommand("novel.rewriteSelection", {
    chapterIndex: chapter.index,
    selectionStart: marked.start,
    selectionEnd: marked.end,
    selectionText: marked.text,
  });
}

function refreshSoon(delay = DELAY_MS): void {
  window.clearTimeout(timer);
  timer = window.setTimeout(refreshChip, delay);
}

const isWriting = () => panel.view === "chapter" && panel.chapter?.mode === "edit";

document.addEventListener("selectionchange", () => {
  if (isWriting()) refreshSoon();
});
for (const type of ["pointerup", "touchend", "touchcancel", "contextmenu", "select"]) {
  document.addEventListener(type, () => refreshSoon(), { capture: true, passive: true });
}
document.addEventListener("contextmenu", () => {
  for (const delay of AFTER_MENU_MS) window.setTimeout(refreshChip, delay);
});
document.addEventListener("focusin", ({ target }) => {
  if (poll !== undefined || !(target as Element).matches(".chapter-paper")) return;
  poll = window.setInterval(() => {
    refreshChip();
    if (isWriting()) return;
    window.clearInterval(poll);
    poll = undefined;
  }, POLL_MS);
});
window.addEventListener("resize", () => {
  const editor = chapterEditor();
  if (chip && editor) placeChip(chip, editor);
});

/** Another view has no use for it. */
export const rewriteChip: Feature = {
  redrawn() {
    if (chip && !isWriting()) removeChip();
  },
};
