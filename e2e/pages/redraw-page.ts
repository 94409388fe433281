/** Put into an empty page by a test: the body as a region of a panel's page. */
import { redraw } from "../../core/media/shared/redraw.ts";
import { html } from "../../core/text/markup.ts";

const EDITOR = html`<section><textarea data-action="type"></textarea></section>`;
const FIND = html`<label>找<input data-action="find"></label>`;

const kit = {
  /** An editor above cards with these texts; a card can be opened, and has a button. */
  showCards(texts: readonly string[]): void {
    const cards = texts.map(
      (text) =>
        html`<details><summary>详情</summary><button data-name="${text.slice(0, 1)}">${text}</button></details>`,
    );
    redraw(document.body, [EDITOR, ...cards], (block) => {
      for (const button of block.querySelectorAll("button")) button.className = "prepared";
    });
  },
  /** A button that rests while its request is under way. */
  showRequest(isUnderWay: boolean): void {
    redraw(document.body, [html`<p><button data-action="ask"${isUnderWay && html` disabled`}>问</button></p>`]);
  },
  /** The same field, in a block that changes with the number. */
  showFinder(count: number): void {
    redraw(document.body, [html`<div>${FIND}<output>${count}</output></div>`]);
  },
};

declare global {
  interface Window {
    redrawKit: typeof kit;
  }
}
window.redrawKit = kit;
