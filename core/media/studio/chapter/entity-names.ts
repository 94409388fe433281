/** Names of the book's people, places and things in a chapter lead to what the book says about them. */
import type { EntityNameRef } from "../../../project/bible/entities.ts";
import { html, type Markup } from "../../../text/markup.ts";
import type { DrawInline } from "../../shared/markdown.ts";

/** Made once for each list of names that arrives: a text that was drawn with it needn't be drawn again. */
const drawers = new WeakMap<readonly EntityNameRef[], DrawInline>();

export function linkifyEntities(names: readonly EntityNameRef[]): DrawInline | undefined {
  if (names.length === 0) return undefined;
  let draw = drawers.get(names);
  if (!draw) {
    draw = nameDrawer(names);
    drawers.set(names, draw);
  }
  return draw;
}

/**
 * By their first two characters: of a thousand names, hardly any begins at a given place of the text. The longest come
 * first, here as in the list.
 */
function nameDrawer(names: readonly EntityNameRef[]): DrawInline {
  const byStart = new Map<string, EntityNameRef[]>();
  for (const ref of names) {
    const start = ref.name.slice(0, 2);
    const alike = byStart.get(start);
    if (alike) alike.push(ref);
    else byStart.set(start, [ref]);
  }
  return (text) => {
    const pieces: Markup[] = [];
    let plainFrom = 0;
    for (let at = 0; at + 1 < text.length; at++) {
      const found = byStart.get(text.slice(at, at + 2))?.find(({ name }) => text.startsWith(name, at));
      if (!found) continue;
      pieces.push(html`${text.slice(plainFrom, at)}`, drawName(found));
      plainFrom = at + found.name.length;
      at = plainFrom - 1;
    }
    return html`${pieces}${text.slice(plainFrom)}`;
  };
}

function drawName({ name, title }: EntityNameRef): Markup {
  return html`<span class="entity-chip" role="link" tabindex="0" data-action="entity-chip" data-title="${title}" title="查看「${title}」的设定">${name}</span>`;
}
