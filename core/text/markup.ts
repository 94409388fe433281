/**
 * The one way to turn text into elements. Whatever is put into the template is escaped unless it is markup itself, so
 * that a title, a reply or a file name can never become an element. Attribute values stand in double quotes.
 */

import { escapeHtml } from "./escape-html.ts";

const source: unique symbol = Symbol("markup");

/** Made by `html` alone: no text and no message between pages can pass for it. */
export interface Markup {
  readonly [source]: string;
}

export type MarkupValue = string | number | Markup | readonly Markup[] | null | undefined | false;

export function html(strings: TemplateStringsArray, ...values: readonly MarkupValue[]): Markup {
  return { [source]: strings.reduce((text, part, i) => text + toSource(values[i - 1]) + part) };
}

export function setMarkup(element: Element, markup: Markup): void {
  // biome-ignore lint/plugin: this is the place that the rule sends everybody to.
  element.innerHTML = markup[source];
}

/** Whether both would draw the same. */
export function sameMarkup(a: Markup, b: Markup): boolean {
  return a[source] === b[source];
}

function toSource(value: MarkupValue): string {
  if (value === null || value === undefined || value === false) return "";
  if (typeof value !== "object") return escapeHtml(String(value));
  return source in value ? value[source] : value.map((item) => item[source]).join("");
}
