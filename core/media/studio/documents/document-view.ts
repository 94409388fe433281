/** A setting document: to be read, to be edited, or still to be written. */
import { countFilledSections } from "../../../project/bible/new-book-documents.ts";
import type { DocKind } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { DOC_LABELS, GEN_COMMAND } from "../doc-table.ts";
import { editorBlock } from "../editing/document-editor.ts";
import type { EditSession } from "../editing/edit-session.ts";
import type { Feature, Screen } from "../feature.ts";
import { actionButton, inspireButton } from "../frame/controls.ts";
import { LOADING } from "../frame/loading.ts";
import { genRunning, panel } from "../panel.ts";
import { paper } from "../text-paper.ts";
import { fandomNotes } from "./fandom-notes.ts";

/** `more` are further ways to begin, between the model's and the author's own. */
export function emptyDocument(kind: DocKind, more?: Markup): Markup {
  const generate = GEN_COMMAND[kind];
  return html`<section class="empty-card">
    <p>还没有${DOC_LABELS[kind]}内容。</p>
    <div class="btn-row">
      ${generate && inspireButton("现在生成", generate, { primary: true, disabled: genRunning() })}${more}
      ${actionButton(`手写${DOC_LABELS[kind]}`, "edit", { data: { kind } })}
    </div>
  </section>`;
}

function documentBar(kind: DocKind, { current }: EditSession): Markup {
  const filled = countFilledSections(current);
  const generate = GEN_COMMAND[kind];
  return html`<div class="doc-bar">
    <span class="doc-bar-meta">${filled > 0 ? `已填 ${filled} 节` : "只有骨架"}</span>
    <span class="doc-bar-acts">
      ${actionButton("编辑", "edit", { primary: true, data: { kind } })}
      ${generate && (kind === "fandom" || filled > 0) && inspireButton("重新生成", generate, { disabled: genRunning() })}
    </span>
  </div>`;
}

function renderDocView(kind: DocKind): Markup | Markup[] {
  const session = panel.docs.get(kind);
  if (!session || !panel.state) return LOADING;
  if (session.mode === "edit") return editorBlock(kind, DOC_LABELS[kind]);
  const notes = kind === "fandom" ? [fandomNotes(panel.state.fandomResearch)] : [];
  if (!session.current.trim()) return [...notes, emptyDocument(kind)];
  return [...notes, documentBar(kind, session), paper(kind, session.current)];
}

const documentScreen = (kind: DocKind): Screen => ({ draw: () => renderDocView(kind) });

export const documentViews: Feature = {
  screens: {
    fandom: documentScreen("fandom"),
    world: documentScreen("world"),
    synopsis: documentScreen("synopsis"),
    state: documentScreen("state"),
  },
};
