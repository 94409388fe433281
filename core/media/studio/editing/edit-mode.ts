/** Beginning and ending an edit, the same for documents, chapters and materials. */

import { panel, persist, redraw, requestText, sessionOf, show } from "../panel.ts";
import { editWhereHeRead, linesInReader } from "../reveal/same-place.ts";
import { dropEdits, type EditKind, noteFound } from "./edit-session.ts";

export function startEdit(kind: EditKind): void {
  const session = sessionOf(kind);
  if (!session) return;
  const read = kind === "chapter" ? linesInReader() : undefined;
  session.mode = "edit";
  if (kind !== "chapter" && kind !== "material") panel.editedDoc = kind;
  if (kind === "premise") show("premise-edit");
  else {
    persist();
    redraw();
  }
  focusEditor(kind);
  if (read) editWhereHeRead(read);
}

/** Takes the edits back without a question: the text is what the file says. */
export function cancelEdit(kind: EditKind): void {
  const session = sessionOf(kind);
  if (!session) return;
  const isDoc = kind !== "chapter" && kind !== "material";
  dropEdits(session, isDoc ? panel.state?.docs[kind] : undefined);
  if (panel.chapter === session) noteFound(panel.chapter);
  else if (panel.material === session) noteFound(panel.material);
  // What the page held may be older than the file.
  if (!isDoc) requestText();
  persist();
  redraw();
}

function focusEditor(kind: EditKind): void {
  const fields = [...document.querySelectorAll<HTMLElement>("[data-editor], .premise-form [data-input]")];
  const wanted = kind === "premise" ? fields[0] : fields.find((field) => field.dataset.editor === kind);
  wanted?.focus({ preventScroll: kind !== "premise" });
}
