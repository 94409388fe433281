/** Shows what a model drafted for the premise, field by field, before any of it enters the form. */
import { html, type Markup } from "../../../text/markup.ts";
import { type Dialog, openWhenFree } from "../dialogs/dialog-layer.ts";
import { sameText, typeText } from "../editing/edit-session.ts";
import type { Feature } from "../feature.ts";
import { flushMemory, panel, post, show, toast } from "../panel.ts";
import {
  editPremise,
  mergePremiseValues,
  PREMISE_CHAPTER_TITLE,
  PREMISE_FIELDS,
  type PremiseValues,
  parsePremiseForm,
  premiseFieldTitle,
} from "./premise-fields.ts";

/** It was paid for and is in no file: only 采用 and 丢弃 take it away. */
let draft: string | undefined;
let shown = false;

function makeDialog(): Dialog | undefined {
  const session = panel.docs.get("premise");
  const text = draft;
  if (text === undefined || !session) return undefined;
  shown = true;
  const drafted = parsePremiseForm(text);
  const current = parsePremiseForm(session.current, session.baseline);
  return {
    title: "AI 草稿 · 创作要求",
    hint: "AI 已起草创作要求。逐字段核对后采用；草稿未填的字段不会改动你的内容。",
    draw: () => drawRows(drafted, current),
    confirmLabel: "采用草稿",
    cancelLabel: "丢弃",
    submit() {
      adopt(drafted);
      settle(text);
      return undefined;
    },
    cancelled: () => settle(text),
    dismissed() {
      shown = false;
    },
  };
}

function drawRows(drafted: PremiseValues, current: PremiseValues): Markup {
  const rows = [
    ...PREMISE_FIELDS.map((field) => [premiseFieldTitle(field, ""), field] as const),
    [PREMISE_CHAPTER_TITLE, "chapterCount"] as const,
  ];
  return html`<div class="premise-form pf-draft"><div class="pf-draft-rows">${rows.map(
    ([title, field]) => html`<div class="pf-draft-row">
      <span class="pf-draft-label">${title}</span>
      <span class="pf-draft-val">${drafted[field].trim() ? drafted[field] : html`<span class="muted">（未填）</span>`}</span>
      ${drafted[field] && !sameText(drafted[field], current[field]) && drawChange(current[field])}
    </div>`,
  )}</div></div>`;
}

/** With what the author has there now: 采用 puts the draft in its place. */
function drawChange(own: string): Markup {
  return html`<span class="pf-changed">改动</span>${own.trim() && html`<span class="pf-draft-own">原来：${own}</span>`}`;
}

/** The draft is done with, unless another has come while the author looked at this one. */
function settle(text: string): void {
  shown = false;
  if (draft !== text) {
    openPremiseDraftPreview();
    return;
  }
  draft = undefined;
  // What he has taken over is safe before the host lets go of its copy.
  flushMemory();
  post({ type: "docDraftSettled", kind: "premise" });
}

function adopt(drafted: PremiseValues): void {
  const session = panel.docs.get("premise");
  if (!session) return;
  const values = mergePremiseValues(parsePremiseForm(session.current, session.baseline), drafted);
  session.serverChanged = false;
  typeText(session, editPremise(session, values, panel.state?.premiseHookTitle));
  session.mode = "edit";
  show("premise-edit");
  toast("AI 草稿已填入表单，点「保存」才写入 premise.md。");
}

/** Called when the form opens, too: a draft that was put aside comes back there. */
function openPremiseDraftPreview(): void {
  if (draft !== undefined && !shown) openWhenFree(makeDialog);
}

let lastView = "";

export const premiseDraft: Feature = {
  messages: {
    docDraft: ({ kind, text }) => {
      if (kind !== "premise" || typeof text !== "string") return;
      draft = text;
      openPremiseDraftPreview();
    },
  },
  redrawn() {
    if (panel.view === "premise-edit" && lastView !== panel.view) openPremiseDraftPreview();
    lastView = panel.view;
  },
};
