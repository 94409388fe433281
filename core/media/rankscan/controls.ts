/** The parts that every zone is drawn with. */

import type { RankscanRequest } from "../../market/desk/rankscan-protocol.ts";
import { html, type Markup, type MarkupValue } from "../../text/markup.ts";
import { renderMarkdown } from "../shared/markdown.ts";
import { busy } from "./desk.ts";

// Buttons

export interface ButtonOptions {
  primary?: boolean | undefined;
  disabled?: boolean | undefined;
  title?: string | undefined;
  /** Said instead of the label. */
  spokenName?: string | undefined;
  /** Something would be lost: only a second press counts. A text is what the button then reads. */
  confirm?: boolean | string | undefined;
  /** Can be pressed while the host is at work. */
  always?: boolean | undefined;
  /** Whether it is the one that holds, in a group of buttons. */
  pressed?: boolean | undefined;
}

function drawButton(label: string, attributes: Markup, options: ButtonOptions): Markup {
  const { primary, title, spokenName, confirm, always, pressed } = options;
  const disabled = options.disabled || (!always && busy());
  return html`<button type="button" class="${primary ? "primary" : "secondary"}"${attributes}${
    title && html` title="${title}"`
  }${spokenName && html` aria-label="${spokenName}"`}${confirm && html` data-confirm="${confirm === true ? "再点一次确认" : confirm}"`}${
    pressed !== undefined && html` aria-pressed="${String(pressed)}"`
  }${disabled && html` disabled`}>${label}</button>`;
}

/** Asks the host for something, and rests until it has answered. */
export function requestButton(label: string, request: RankscanRequest, options: ButtonOptions = {}): Markup {
  return drawButton(label, html` data-request="${JSON.stringify(request)}"`, options);
}

/** Something that the page knows how to do; `subject` says with what. */
export function actionButton(
  label: string,
  action: string,
  { subject, ...options }: ButtonOptions & { subject?: string | number } = {},
): Markup {
  const about = subject !== undefined && html` data-subject="${subject}"`;
  return drawButton(label, html` data-action="${action}"${about}`, options);
}

export function buttonRow(...buttons: readonly (Markup | false | undefined)[]): Markup {
  return html`<div class="r-buttons">${buttons.flatMap((button) => button || [])}</div>`;
}

/** A field whose text is put in after it is drawn. */
export function field(name: string, label: string, placeholder = "", maxLength?: number): Markup {
  return html`<input type="text" data-field="${name}" aria-label="${label}" placeholder="${placeholder || label}" autocomplete="off"${
    maxLength !== undefined && html` maxlength="${maxLength}"`
  }${busy() && html` disabled`}>`;
}

// Texts

export type BadgeKind = "streaming" | "done" | "truncated" | "error" | "pending";

export function badge(text: string, kind: BadgeKind = "pending", title?: string): Markup {
  return html`<span class="r-badge ${kind}"${title && html` title="${title}"`}>${text}</span>`;
}

export function note(text: MarkupValue): Markup {
  return html`<p class="r-note">${text}</p>`;
}

export function warning(text: MarkupValue): Markup {
  return html`<p class="r-warning">${text}</p>`;
}

export function failure(text: string): Markup {
  return html`<p class="r-failure" role="alert">${text}</p>`;
}

export function warnings(texts: readonly string[]): Markup {
  return html`${texts.map(warning)}`;
}

/** A labelled value, where there is one. */
export function row(label: string, value: MarkupValue): Markup | false {
  return value ? html`<div class="r-row"><b>${label}</b><span>${value}</span></div>` : false;
}

export function rows(...items: readonly (Markup | false)[]): Markup {
  return html`<div class="r-rows">${items.flatMap((item) => item || [])}</div>`;
}

export function joined(texts: readonly string[]): string {
  return texts.join("；");
}

export function prose(text: string): Markup {
  return html`<div class="r-prose">${renderMarkdown(text, undefined, "-*·")}</div>`;
}

/** Text as it came, with its line breaks. */
export function verbatim(text: string): Markup {
  return html`<pre class="r-verbatim">${text}</pre>`;
}

// Folds

interface FoldOptions {
  /** As long as the author hasn't opened or closed it. */
  open?: boolean | undefined;
  className?: string | undefined;
}

/** The page remembers by its key whether the author wants it open. Without a body it is the head of what follows it. */
export function fold(key: string, summary: MarkupValue, body: MarkupValue, options: FoldOptions = {}): Markup {
  return html`<details class="r-fold ${options.className ?? ""}" data-key="${key}" data-open="${String(options.open ?? false)}">
    <summary>${summary}</summary>
    ${body !== undefined && html`<div class="r-inside">${body}</div>`}
  </details>`;
}

/** A reply from which not all could be read. */
export function rawFold(key: string, title: string, { parsed, raw }: { parsed: boolean; raw: string }): Markup | false {
  return !parsed && raw !== "" && fold(key, `${title}（解析降级）`, verbatim(raw));
}
