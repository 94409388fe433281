/*
 * Compares the markup drawn for short texts with the exact HTML expected, for whole texts and
 * block by block.
 */
import { expect, test } from "vitest";
import { html, type Markup, setMarkup } from "../../text/markup.ts";
import { readMarkdown, renderMarkdown } from "./markdown.ts";

function source(markup: Markup): string {
  // A plain object stands in for the element, since only what is written to its `innerHTML` gets
  // read; no DOM is needed.
  const element = { innerHTML: "" };
  setMarkup(element as Element, markup);
  return element.innerHTML;
}

test.each([
  ["closing marks are no part of a heading", "## 人物 **林青** ##", "<h2>人物 <strong>林青</strong></h2>"],
  [
    "a quote keeps its stars and its paragraphs",
    "> **甲**\n> 乙\n>\n>丙",
    "<blockquote><p>**甲**<br>乙</p><p>丙</p></blockquote>",
  ],
  ["items lose their bullets", "- **甲**\n  * 乙", "<ul><li><strong>甲</strong></li><li>乙</li></ul>"],
  [
    "lines stay lines, and the author's own indentation is told from none",
    "　　他说：\n“走。”",
    '<p class="indented">　　他说：<br>“走。”</p>',
  ],
  [
    "links, code and markup are text",
    '[a](b) `c` <img src="x"> & _d_',
    "<p>[a](b) `c` &lt;img src=&quot;x&quot;&gt; &amp; _d_</p>",
  ],
  ["a bold that never ends is none", "**甲", "<p>**甲</p>"],
])("%s", (_, text, expected) => expect(source(renderMarkdown(text))).toBe(expected));

// The blank line makes two blocks. Only a line behind a break can get the `line-indent` element,
// and 丙 gets none because it brings its own wide space.
test("each line of a chapter begins with one indent, the author's own or ours", () => {
  const { blocks, draw } = readMarkdown("甲\n乙\n　　丙\n\n　　丁\n戊", undefined, undefined, true);
  expect(blocks.map((_, at) => source(draw(at)))).toEqual([
    '<p>甲<br><i class="line-indent"></i>乙<br>　　丙</p>',
    '<p class="indented">　　丁<br><i class="line-indent"></i>戊</p>',
  ]);
});

// Bold is split off first, so the drawer gets 乙 and 丙 separately; the empty piece behind the
// closing stars never reaches it, or a stray `[]` would show.
test("running text can be drawn another way, headings not", () => {
  const name = (text: string) => html`[${text}]`;
  expect(source(renderMarkdown("# 甲\n乙**丙**\n\n> 丁\n\n- 戊", name))).toBe(
    "<h1>甲</h1><p>[乙]<strong>[丙]</strong></p><blockquote><p>[丁]</p></blockquote><ul><li>[戊]</li></ul>",
  );
});
