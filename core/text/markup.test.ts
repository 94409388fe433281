import { expect, test } from "vitest";
import { html, type Markup, setMarkup } from "./markup.ts";

function render(markup: Markup): string {
  const element = { innerHTML: "" };
  setMarkup(element as Element, markup);
  return element.innerHTML;
}

test("whatever is put into a template stays text, unless it is markup itself", () => {
  const title = '<img src=x onerror="1">&';
  const items = ["甲", "<乙>"].map((name) => html`<li>${name}</li>`);
  expect(render(html`<p title="${title}">${title}</p>${items}${null}${false}${0}`)).toBe(
    '<p title="&lt;img src=x onerror=&quot;1&quot;&gt;&amp;">&lt;img src=x onerror=&quot;1&quot;&gt;&amp;</p>' +
      "<li>甲</li><li>&lt;乙&gt;</li>0",
  );
});
