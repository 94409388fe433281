/** Lists that stay folded until the author wants them. They stay as he left them as long as the page lives. */
import { html, type Markup } from "../../text/markup.ts";
import type { Feature } from "./feature.ts";
import { redraw } from "./panel.ts";

const open = new Set<string>();

export function isFoldOpen(key: string): boolean {
  return open.has(key);
}

export function setFold(key: string, isOpen: boolean): void {
  if (isOpen) open.add(key);
  else open.delete(key);
}

interface Fold {
  key: string;
  label: string;
  /** Beside the label: how many there are, or what they say in short. */
  meta?: string | number;
  title?: string;
  /** Drawn only while the fold is open. */
  body(): Markup;
  /** Shown below the label in any case. */
  note?: Markup | false;
}

export function foldSection({ key, label, meta, title, body, note }: Fold): Markup {
  const isOpen = open.has(key);
  return html`<section class="fold-section${!isOpen && " collapsed"}">
    <button type="button" class="fold-toggle" data-action="ignored-toggle" data-key="${key}" aria-expanded="${String(isOpen)}"${title && html` title="${title}"`}>
      <span class="fold-chevron" aria-hidden="true">▾</span><span class="fold-label">${label}</span>${meta !== undefined && html`<span class="fold-meta">${meta}</span>`}
    </button>
    ${note}${isOpen && html`<div class="fold-body">${body()}</div>`}
  </section>`;
}

export const folds: Feature = {
  actions: {
    "ignored-toggle": ({ dataset: { key = "" } }) => {
      setFold(key, !open.has(key));
      redraw();
    },
  },
};
