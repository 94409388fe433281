/** The look of a step of the overview's contents, and of what stands in it when it is open. */
import type { CommandId } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { actionButton, type ButtonOptions, commandButton } from "../frame/controls.ts";
import type { ViewId } from "../views.ts";
import type { BookStep, StepStatus } from "./steps.ts";

/**
 * Indexed by the zero-based position of a step, so step 0 shows 一. There is one numeral for each
 * of the four steps that bookSteps returns; a fifth step needs a fifth numeral here.
 */
const NUMERALS = ["一", "二", "三", "四"] as const;
/**
 * Spoken form of the status: the numeral and the mark in the row are aria-hidden, so this text
 * carries the state for screen readers.
 */
const STATUS_TEXTS: Readonly<Record<StepStatus, string>> = { done: "已完成", doing: "进行中", todo: "未开始" };

export interface StepRow {
  at: number;
  step: BookStep;
  isCurrent: boolean;
  isOpen: boolean;
  items: readonly Markup[];
  actions?: readonly Markup[];
}

export function stepRow({ at, step, isCurrent, isOpen, items, actions = [] }: StepRow): Markup {
  const { title, status, summary, openItems } = step;
  // Open items outrank the tick. A review that is done but still has 6 entries in review.total
  // shows "!", because those entries don't hold its status back.
  const alert = openItems.length > 0;
  return html`<details class="wizard-step ${status}${isCurrent && " current"}${alert && " has-alert"}"${isOpen && html` open`}>
    <summary class="ws-summary" data-action="step-fold" data-step="${at}">
      <span class="fm-n" aria-hidden="true">${NUMERALS[at]}</span>
      <span class="ws-title">${title}</span>
      <span class="fm-mark" aria-hidden="true">${alert ? "!" : status === "done" && "✓"}</span>
      <span class="fm-leader"></span>
      <span class="ws-sum">${summary}</span>
      <span class="fm-sr">${STATUS_TEXTS[status]}</span>
      <span class="ws-chevron" aria-hidden="true">▾</span>
    </summary>
    <div class="ws-body">${items}${actions.length > 0 && html`<div class="btn-row">${actions}</div>`}</div>
  </details>`;
}

interface StepItem {
  label: string;
  /** Nothing for an item that only tells something. */
  ok?: boolean;
  note: string;
  links?: readonly (Markup | false)[];
}

export function stepItem({ label, ok, note, links = [] }: StepItem): Markup {
  // Callers may pass `condition && link`. Dropping the false ones first lets [false, false] count
  // as empty, so no bare wrapper is drawn.
  const shown = links.filter((link) => link !== false);
  // Undefined is tested before truthiness, or an item that only informs would get the "off" mark.
  return html`<div class="ws-item">
    <span class="mark ${ok === undefined ? "mark--plain" : ok ? "on" : "off"}"></span>
    <span class="ws-item-label">${label}</span>
    ${shown.length > 0 && html`<span class="ws-item-acts">${shown}</span>`}
    ${note && html`<span class="ws-item-note">${note}</span>`}
  </div>`;
}

/**
 * Options are spread last, so a className given by the caller replaces "ws-btn" instead of joining
 * it.
 */
export const stepLink = (label: string, action: string, options: ButtonOptions = {}): Markup =>
  actionButton(label, action, { className: "ws-btn", ...options });

export const viewLink = (label: string, view: ViewId): Markup => stepLink(label, "nav", { data: { view } });

export const commandLink = (label: string, command: CommandId, options: ButtonOptions = {}): Markup =>
  commandButton(label, command, { className: "ws-btn", ...options });
