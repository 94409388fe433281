/** The list of the setting documents, with how much each of them says. */
import { countFilledSections } from "../../../project/bible/new-book-documents.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { DOC_HUB, DOC_HUB_NOTES, DOC_LABELS } from "../doc-table.ts";
import type { Feature } from "../feature.ts";
import { UNSAVED_MARK } from "../frame/unsaved.ts";
import { isDirty, panel } from "../panel.ts";

function renderDocsIndex(): Markup[] {
  return [
    html`<p class="docs-index__lead">设定是正文取材的地方；点一份进去编辑，或让 AI 起草。</p>`,
    html`<div class="docs-index__list">${DOC_HUB.map((kind) => {
      const filled = countFilledSections(panel.state?.docs[kind] ?? "");
      const note = DOC_HUB_NOTES[kind];
      return html`<button type="button" class="doc-row" data-action="nav" data-view="${kind}">
        <span class="doc-row__main"><span class="doc-row__title">${DOC_LABELS[kind]}</span>${note && html`<span class="doc-row__note">${note}</span>`}</span>
        ${isDirty(kind) && UNSAVED_MARK}
        <span class="doc-row__status${filled > 0 && " is-filled"}">${filled > 0 ? `已填 ${filled} 节` : "未填"}</span>
        <span class="doc-row__chev" aria-hidden="true">›</span>
      </button>`;
    })}</div>`,
  ];
}

export const documentList: Feature = { screens: { docs: { draw: renderDocsIndex } } };
