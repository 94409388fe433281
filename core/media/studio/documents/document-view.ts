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

interface FirstDraft {
  title: string;
  hint: string;
  generate: string;
}

const FIRST_DRAFTS: { readonly [Kind in DocKind]?: FirstDraft } = {
  world: {
    title: "世界观还没有内容",
    hint: "可以自己写几段，也可以让 AI 先起草一版——之后的正文与大纲都会从这里取材。",
    generate: "让 AI 生成世界观",
  },
  characters: {
    title: "人物设定还没有内容",
    hint: "先立主角与主要配角，AI 写正文时才有人可用；只有骨架小标题不算填过。",
    generate: "让 AI 生成人物",
  },
  synopsis: {
    title: "故事主线还没有内容",
    hint: "主线决定卷与章的走向；也可以先在「创作要求」里写清一句话简介再生成。",
    generate: "让 AI 生成故事主线",
  },
};

/** In place of a document that is still its template: bare headings tell nobody how to begin. */
export function unwrittenDocument(kind: DocKind, text: string): Markup | undefined {
  const draft = FIRST_DRAFTS[kind];
  const generate = GEN_COMMAND[kind];
  if (!draft || !generate || countFilledSections(text) > 0) return undefined;
  return html`<section class="empty-card">
    <h2>${draft.title}</h2>
    <p>${draft.hint} 也可以点上方「编辑」手写。</p>
    <div class="btn-row">${inspireButton(draft.generate, generate, { primary: true, disabled: genRunning() })}</div>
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
  return [
    ...notes,
    documentBar(kind, session),
    unwrittenDocument(kind, session.current) ?? paper(kind, session.current),
  ];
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
