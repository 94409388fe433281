/**
 * Leads to a search hit in a document, a material or the ideas. What a screen draws of a document is not always its text:
 * where the hit's line can't be told for certain on the screen, it is shown in the document's editor.
 */
import type { DocKind, PlaceTarget } from "../../../studio/studio-protocol.ts";
import { fieldLine } from "../../../text/field-lines.ts";
import { splitLines } from "../../../text/lines.ts";
import { growAll } from "../../shared/growing-list.ts";
import { isDocKind } from "../doc-table.ts";
import { editPremiseAsText, showDocument, startEdit } from "../editing/edit-mode.ts";
import type { Feature, MessageOf } from "../feature.ts";
import { setFold } from "../folds.ts";
import { openMaterial, panel, show, toast } from "../panel.ts";
import { readPaper } from "../text-paper.ts";
import { offsetOf, selectInEditor } from "./editor-place.ts";
import { findText, flash, markRange } from "./find-text.ts";
import { showInPaper } from "./paper-place.ts";

const LONGEST_WAIT_MS = 15_000;

type Hit = MessageOf<"revealHit">;

/**
 * One hit at a time: a newer one replaces it. `isOpen` tells whether its screen has been asked for
 * already.
 */
let pending: { hit: Hit; since: number; isOpen: boolean } | undefined;

function revealHit(hit: Hit): void {
  const { target } = hit;
  if (target.kind === "chapter" || (target.kind === "doc" && !isDocKind(target.docKind))) return;
  if (target.kind === "material" && !target.name) return;
  pending = { hit, since: Date.now(), isOpen: false };
  consumePendingHitReveal();
}

/**
 * An idea may lie under either fold, so both are opened before the page is shown.
 */
function openPlaceOf(target: Exclude<PlaceTarget, { kind: "chapter" }>): void {
  if (target.kind === "material") openMaterial(target);
  else if (target.kind === "inbox") {
    setFold("inbox", true);
    setFold("inbox-done", true);
    show("materials");
  } else showDocument(target.docKind);
}

/** Called whenever the page was drawn: what the hit waits for may have arrived. */
function consumePendingHitReveal(): void {
  // Without a state the hit stays pending, and the next redraw tries again. No timer runs: a hit
  // that is too old is dropped without a word at the first redraw after its time.
  if (!pending || !panel.state) return;
  const { hit, since } = pending;
  const { target } = hit;
  if (target.kind === "chapter" || Date.now() - since > LONGEST_WAIT_MS) {
    pending = undefined;
    return;
  }
  if (!pending.isOpen) {
    // Has to be set before the place is opened: the redraw comes back into this function, which
    // would otherwise open the place again and again.
    pending.isOpen = true;
    // Draws the page, which asks again.
    openPlaceOf(target);
    return;
  }
  if (target.kind === "material") {
    const { material } = panel;
    // While another material is shown or this one still loads, the hit keeps waiting. Only a
    // loaded material that wasn't found ends it with a message.
    if (material?.name !== target.name || !material.loaded) return;
    if (!material.found) {
      pending = undefined;
      toast(`找不到素材文件「${target.name}」。`);
      return;
    }
  }
  // Cleared before the search, since that may open an editor and so redraw the page, which would
  // start the same hit once more.
  pending = undefined;
  requestAnimationFrame(() => {
    if (!tryRevealHit(hit)) toast(`已打开「${hit.anchor || "目标"}」，但没找到原句（可能已改写）。`);
  });
}

const editorOf = (kind: string) =>
  [...document.querySelectorAll<HTMLTextAreaElement>("[data-editor]")].find(({ dataset }) => dataset.editor === kind);

/**
 * Tries the places from the surest to the last resort: an open editor, then the drawn text, then
 * cards or fields, then an editor opened for the purpose. The first two are final: if they fail,
 * the answer is false and the caller says so.
 */
function tryRevealHit(hit: Hit): boolean {
  const { target } = hit;
  if (target.kind === "inbox") return showIdea(hit);
  const kind = target.kind === "material" ? "material" : target.kind === "doc" ? target.docKind : undefined;
  if (!kind) return false;
  const editor = editorOf(kind);
  if (editor) return revealHitInTextarea(editor, hit);
  const text = (kind === "material" ? panel.material : panel.docs.get(kind))?.current ?? "";
  const paper = document.querySelector<HTMLElement>(".content > .md");
  if (paper) return showInPaper(paper, text, readPaper(text).blocks, hit);
  if (kind === "material") return false;
  if (kind === "premise") return showPiece(".fm-doc-field, .fm-doc-lead", hit) || showInEditor(kind, hit);
  return showCard(text, hit) || showInEditor(kind, hit);
}

function showIdea({ line }: Hit): boolean {
  // A long list may be drawn only in part, so it is grown to its end before the row is looked up
  // by its line.
  const content = document.querySelector(".content");
  if (content) growAll(content);
  const row = [...document.querySelectorAll<HTMLElement>(".inbox-row")].find(
    ({ dataset }) => Number(dataset.line) === line,
  );
  if (row) flash(row);
  return row !== undefined;
}

/**
 * Looks for the editor right after asking for it, so it counts on the page being redrawn by then;
 * with no editor there the answer is false.
 */
function showInEditor(kind: DocKind, hit: Hit): boolean {
  if (kind === "premise") editPremiseAsText();
  else startEdit(kind);
  const session = panel.docs.get(kind);
  if (session) session.openedByJump = true;
  const editor = editorOf(kind);
  return editor !== undefined && revealHitInTextarea(editor, hit);
}

function revealHitInTextarea(editor: HTMLTextAreaElement, { line, character, length, needle }: Hit): boolean {
  const start = offsetOf(editor.value, line, character);
  if (start === undefined) return false;
  const end = Math.min(start + length, editor.value.length);
  // A hit with a length is selected as it stands: start 120 and length 5 give 120 to 125. With no
  // length, or at the very end of the text, the needle is searched from the start onwards; without
  // a needle there is nothing to select.
  const at = end > start ? start : needle ? editor.value.indexOf(needle, start) : -1;
  if (at < 0) return false;
  selectInEditor(editor, at, end > start ? end : at + needle.length);
  return true;
}

/** The line as a card shows it: without bullet, heading marks and the field's label. */
function wordsOf(line: string): string {
  const words = fieldLine(line.trim())?.value ?? line.replace(/^\s*(?:#+|[-*>])\s*/, "");
  return words.replaceAll("**", "").trim();
}

const CARDS = ".fs-card, .tl-card, .cs-card, .cc-card, .vol-card";

/** Cards show a section each: the right one holds its title, too. */
function showCard(text: string, hit: Hit): boolean {
  const lines = splitLines(text).slice(0, hit.line + 1);
  const headingLine = lines.findLastIndex((line) => /^#{2,}\s/.test(line));
  const heading = lines[headingLine] ?? "";
  // Drops a trailing comment and the label before the name, which a card needn't repeat: "##
  // 第三章：归来" is looked for as "归来".
  const title = wordsOf(heading.replace(/<!--.*$/, "")).replace(/^(?:伏笔|悬念|第[^章]{1,12}章)[：:\s]*/, "");
  const content = document.querySelector(".content");
  if (!title || !content) return false;
  growAll(content);
  // A card words its heading in its own way.
  return showPiece(CARDS, hit, title, headingLine === hit.line ? title : undefined);
}

/**
 * An empty title fits every piece. Passing undefined for `words` brings in the default, the words
 * of the hit's own line.
 */
function showPiece(
  selector: string,
  { lineText, needle }: Hit,
  title = "",
  words = wordsOf(lineText.replace(/<!--.*$/, "")),
): boolean {
  // Pieces that hold another match are passed over, so the innermost one is marked. Where the
  // line's words contain the needle, the whole line is searched and only the needle marked: for
  // "门" in "她推开门" that is the last character, not an earlier "门" elsewhere in the piece. Otherwise
  // the needle is searched alone.
  for (const piece of document.querySelectorAll(selector)) {
    const text = piece.textContent ?? "";
    if (!words || !text.includes(title) || piece.querySelector(selector)) continue;
    const range = words.includes(needle) ? findText(piece, words, { part: needle || words }) : findText(piece, needle);
    if (!range) continue;
    markRange(range, piece);
    return true;
  }
  return false;
}

export const documentHit: Feature = { messages: { revealHit }, redrawn: consumePendingHitReveal };
