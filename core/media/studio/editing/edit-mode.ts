/** Beginning and ending an edit, the same for documents, chapters and materials. */

import { DOC_KIND_VIEW, type DocKind } from "../../../studio/studio-protocol.ts";
import { openChapter, openMaterial, panel, persist, redraw, requestText, sessionOf, show, toast } from "../panel.ts";
import { editWhereHeRead, linesInReader } from "../reveal/same-place.ts";
import { viewOf } from "../views.ts";
import {
  type ChapterSession,
  chapterKey,
  dropEdits,
  type EditKind,
  type EditSession,
  type MaterialSession,
  materialKey,
  noteFound,
  restoreEdits,
} from "./edit-session.ts";
import { keepInVersions } from "./saving.ts";

export function startEdit(kind: EditKind): void {
  const session = sessionOf(kind);
  if (!session) return;
  const read = kind === "chapter" ? linesInReader() : undefined;
  session.mode = "edit";
  delete session.openedByJump;
  if (kind !== "chapter" && kind !== "material") panel.editedDoc = kind;
  if (kind === "premise") {
    panel.premiseAsText = false;
    show("premise-edit");
  } else {
    persist();
    redraw();
  }
  focusEditor(kind);
  if (read) editWhereHeRead(read);
}

/** On the overview, as the file has it: the form leaves out what the author added under headings of his own. */
export function editPremiseAsText(): void {
  const session = panel.docs.get("premise");
  if (!session) return;
  session.mode = "edit";
  delete session.openedByJump;
  panel.premiseAsText = true;
  redraw();
  focusEditor("premise");
}

/**
 * Takes the edits back without a question: the text is what the file says. "取消" lies beside "保存", so a slip of the thumb
 * must not cost what was typed.
 */
export function cancelEdit(kind: EditKind): void {
  const session = sessionOf(kind);
  if (!session) return;
  const { current, baseline, dirty } = session;
  const isDoc = kind !== "chapter" && kind !== "material";
  keepInVersions(kind, session);
  dropEdits(session, isDoc ? panel.state?.docs[kind] : undefined);
  if (panel.chapter === session) noteFound(panel.chapter);
  else if (panel.material === session) noteFound(panel.material);
  // What the page held may be older than the file.
  if (!isDoc) requestText();
  persist();
  redraw();
  if (dirty) toast("没保存的修改已放弃。", { undo: () => bringBack(kind, session, { current, baseline }) });
}

/** Wherever the author is by now. */
function bringBack(kind: EditKind, session: EditSession, edits: Pick<EditSession, "current" | "baseline">): void {
  // He has begun anew: what he types now isn't to be replaced.
  if (session.dirty) return;
  restoreEdits(session, edits);
  const { chapters, materials } = panel;
  if (kind === "chapter") {
    const chapter = session as ChapterSession;
    chapters.set(chapterKey(chapter), chapter);
    openChapter(chapter.id, chapter.index);
  } else if (kind === "material") {
    const material = session as MaterialSession;
    materials.set(materialKey(material), material);
    openMaterial(material);
  } else {
    showDocument(kind);
    startEdit(kind);
  }
}

/** On the screen that has it. */
export function showDocument(kind: DocKind): void {
  panel.charactersTab = "doc";
  show(viewOf(DOC_KIND_VIEW[kind]));
}

/** The premise has its form, or its text. */
function focusEditor(kind: EditKind): void {
  const fields = [...document.querySelectorAll<HTMLElement>("[data-editor]")];
  const form = kind === "premise" ? document.querySelector<HTMLElement>(".premise-form [data-input]") : undefined;
  const wanted = form ?? fields.find((field) => field.dataset.editor === kind);
  wanted?.focus({ preventScroll: form === undefined });
  // The overview has it between other things, and the button that opens it may stand far above.
  wanted?.closest(".doc-editor")?.scrollIntoView({ block: "nearest" });
}
