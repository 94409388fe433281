/** The editor of a document, and what stands above it while the author types. */

import type { DocKind } from "../../../studio/studio-protocol.ts";
import { normalizeNewlines } from "../../../text/lines.ts";
import { html, type Markup, setMarkup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { countWords } from "../../../text/word-count.ts";
import { actionButton } from "../frame/controls.ts";
import { panel, persist, redraw, sessionOf } from "../panel.ts";
import { showSelected } from "../reveal/editor-place.ts";
import { caretAfter, type EditKind, type EditSession, typeText } from "./edit-session.ts";

/** A long text is counted when the author pauses. */
const COUNT_DELAY_MS = 300;
const LONG_TEXT = 50_000;

/** "保存" and "取消", then the place of the status line. */
export function editorBar(kind: EditKind, more?: Markup): Markup {
  return html`<div class="editor-bar">
    ${actionButton("保存", "save", { primary: true, title: "保存（Ctrl+S）", data: { kind } })}
    ${actionButton("取消", "cancel", { data: { kind } })}
    <span class="edit-meta" data-status="${kind}"></span>${more}
  </div>`;
}

export function editorBlock(kind: DocKind, label: string, placeholder = ""): Markup {
  return html`<section class="doc-editor">
    ${editorBar(kind)}
    <textarea class="paper doc-paper" data-editor="${kind}" aria-label="${label}" placeholder="${placeholder}" spellcheck="false" autocomplete="off"></textarea>
  </section>`;
}

function drawStatus(kind: EditKind, { dirty, serverChanged }: EditSession, words: number): Markup {
  const target = kind === "chapter" && ` / 目标 ${formatThousands(panel.state?.stats.targetWords ?? 0)}`;
  return html`${dirty ? "● 有未保存修改" : "已保存"}　${kind === "chapter" ? words : formatThousands(words)}${target} 字${
    serverChanged && html`　<span class="warn-chip">磁盘已更新，保存时会请你确认</span>`
  }`;
}

const counts = new Map<EditKind, { text: string; words: number }>();
let countTimer: number | undefined;

function wordsOf(kind: EditKind, text: string): number {
  const known = counts.get(kind);
  if (known?.text === text) return known.words;
  if (known && text.length > LONG_TEXT) {
    window.clearTimeout(countTimer);
    countTimer = window.setTimeout(() => {
      counts.delete(kind);
      showStatus(kind);
    }, COUNT_DELAY_MS);
    return known.words;
  }
  const words = countWords(text);
  counts.set(kind, { text, words });
  return words;
}

function showStatus(kind: EditKind): void {
  const session = sessionOf(kind);
  if (!session) return;
  for (const place of document.querySelectorAll<HTMLElement>("[data-status]")) {
    if (place.dataset.status === kind) setMarkup(place, drawStatus(kind, session, wordsOf(kind, session.current)));
  }
}

const sessionIn = new WeakMap<HTMLTextAreaElement, EditSession>();

/** Before the page is drawn anew: an editor that it doesn't show any more forgets where the author was. */
export function keepCarets(root: ParentNode): void {
  for (const field of root.querySelectorAll<HTMLTextAreaElement>("[data-editor]")) {
    const session = sessionIn.get(field);
    if (session) session.caret = field.selectionEnd;
  }
}

/** Gives every editor of the page its text. One that has it already keeps its caret and its undo history. */
export function fillEditors(root: ParentNode): void {
  for (const drawn of root.querySelectorAll<HTMLTextAreaElement>("[data-editor]")) {
    const kind = drawn.dataset.editor as EditKind;
    const session = sessionOf(kind);
    if (!session) continue;
    let field = drawn;
    // "Undo" in one chapter must not bring back the text of another.
    if ((sessionIn.get(drawn) ?? session) !== session) {
      field = drawn.cloneNode() as HTMLTextAreaElement;
      drawn.replaceWith(field);
    }
    const isNew = !sessionIn.has(field);
    sessionIn.set(field, session);
    const text = normalizeNewlines(session.current);
    if (field.value !== text) {
      const caret = caretAfter(field.value, text, field.selectionEnd);
      field.value = text;
      // Else it goes to the end, and so does what he writes next.
      if (!isNew) field.setSelectionRange(caret, caret);
    }
    // It may take a line of its own from the editor.
    showStatus(kind);
    if (isNew && session.caret) showSelected(field, session.caret, session.caret);
  }
}

export function typeInEditor(field: HTMLTextAreaElement): void {
  const kind = field.dataset.editor as EditKind;
  const session = sessionOf(kind);
  if (!session) return;
  const wasDirty = session.dirty;
  typeText(session, field.value);
  if (session === panel.chapter) panel.chapter.place = field.selectionEnd;
  persist();
  showStatus(kind);
  // The navigation marks sections with unsaved edits.
  if (wasDirty !== session.dirty) redraw();
}
