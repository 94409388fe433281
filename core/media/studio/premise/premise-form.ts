/** The premise as a form: a field for each of its sections. What is typed changes the document at once, section by section. */
import { html, type Markup, setMarkup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { countWords } from "../../../text/word-count.ts";
import { type EditSession, typeText } from "../editing/edit-session.ts";
import type { Feature, Field } from "../feature.ts";
import { isBusy } from "../frame/busy.ts";
import { LOADING } from "../frame/loading.ts";
import { panel, persist, redraw } from "../panel.ts";
import {
  editPremise,
  PREMISE_CHAPTER_TITLE,
  PREMISE_FIELDS,
  type PremiseValues,
  parsePremiseForm,
  premiseCountInvalidMessage,
  premiseFieldHint,
  premiseFieldTitle,
  SINGLE_LINE_FIELDS,
} from "./premise-fields.ts";

type FieldKey = keyof PremiseValues;

/** What stands in the fields, while it says the same as the text of the session. */
let typed: { text: string; values: PremiseValues } | undefined;

function valuesOf({ current, baseline }: EditSession): PremiseValues {
  if (typed?.text !== current) typed = { text: current, values: parsePremiseForm(current, baseline) };
  return typed.values;
}

function drawForm(): Markup {
  const session = panel.docs.get("premise");
  if (!session) return LOADING;
  const saved = parsePremiseForm(session.baseline);
  return html`<div class="premise-form">
    ${
      isBusy("cmd:novel.generatePremise") &&
      html`<p class="pf-gen-status" role="status"><span class="spinner"></span>AI 正在起草创作要求…可以离开本页，草稿回来会先给你预览。</p>`
    }
    <p class="pf-meta" data-premise-status></p>
    <p class="pf-intro">逐字段填写创作要求，保存后写回 premise.md；未改动的字段不动原文。</p>
    ${PREMISE_FIELDS.map((field) => drawField(field, session, saved[field].includes("\n")))}
    <label class="pf-field">
      <span class="pf-label">${PREMISE_CHAPTER_TITLE}</span>
      <span class="pf-hint">全书预计多少章，填纯数字即可（如 150）；留空表示未定。</span>
      <input class="pf-input pf-single" type="text" inputmode="numeric" autocomplete="off" data-input="premise-field" data-field="chapterCount">
      <span class="pf-error" role="alert" data-premise-error hidden></span>
    </label>
  </div>`;
}

/** A field of one line would run the lines together that the author has written in the document. */
function drawField(field: (typeof PREMISE_FIELDS)[number], session: EditSession, hasLines: boolean): Markup {
  const title = premiseFieldTitle(field, session.baseline, panel.state?.premiseHookTitle);
  const attributes = html`data-input="premise-field" data-field="${field}" spellcheck="false" autocomplete="off"`;
  return html`<label class="pf-field">
    <span class="pf-label">${title}</span>
    <span class="pf-hint">${premiseFieldHint(field, title)}</span>
    ${
      SINGLE_LINE_FIELDS.has(field) && !hasLines
        ? html`<input class="pf-input pf-single" type="text" ${attributes}>`
        : html`<textarea class="pf-input pf-multi" rows="3" ${attributes}></textarea>`
    }
    ${field === "summary" && html`<span class="pf-req-note" data-premise-note hidden>一句话简介是生成大纲的唯一必填项，建议先填。</span>`}
  </label>`;
}

/** Fields that say something else get their text; the others keep their caret. */
function fillForm(content: HTMLElement): void {
  const session = panel.docs.get("premise");
  if (!session) return;
  const values = valuesOf(session);
  for (const field of content.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>(
    '[data-input="premise-field"]',
  )) {
    const value = values[field.dataset.field as FieldKey];
    if (field.value !== value) field.value = value;
  }
  showFacts(content, session, values);
}

function showFacts(root: ParentNode, session: EditSession, { chapterCount, summary }: PremiseValues): void {
  const status = root.querySelector("[data-premise-status]");
  const error = root.querySelector<HTMLElement>("[data-premise-error]");
  const note = root.querySelector<HTMLElement>("[data-premise-note]");
  if (status) {
    setMarkup(
      status,
      html`${session.dirty ? "● 有未保存修改" : "已保存"}　${formatThousands(countWords(session.current))} 字${
        session.serverChanged && html`　<span class="warn-chip">磁盘已更新，保存时会请你确认</span>`
      }`,
    );
  }
  if (error) setPremiseFieldError(error, premiseCountInvalidMessage(chapterCount));
  if (note) note.hidden = summary.trim() !== "";
}

function setPremiseFieldError(line: HTMLElement, message: string): void {
  const isNew = line.hidden && message !== "";
  line.textContent = message;
  line.hidden = message === "";
  // While he types the number: it stands below the form's last field, and says why 保存 rests.
  if (isNew && line.parentElement?.contains(document.activeElement)) line.scrollIntoView({ block: "nearest" });
}

function typeField({ dataset, value }: Field): void {
  const session = panel.docs.get("premise");
  if (!session) return;
  const values = { ...valuesOf(session), [dataset.field as FieldKey]: value };
  typeText(session, editPremise(session, values, panel.state?.premiseHookTitle));
  typed = { text: session.current, values };
  persist();
  // The top bar's save button rests while the count can't be read; the fields stay as they are.
  redraw();
}

export const premiseForm: Feature = {
  screens: { "premise-edit": { draw: drawForm, shown: fillForm } },
  inputs: { "premise-field": typeField },
};
