/*
 * Builds panel pages as text and checks their markup by searching it: order and escaping, the
 * script nonce, and the refusal of texts that can't be inlined.
 */
import { expect, test } from "vitest";
import { buildPanelSrcdoc } from "./panel-page.ts";

const assets = { title: "设置", cssTexts: ["a{}", "b{}"], jsText: "run()" };

test("the page holds every text as it is, in order", () => {
  // `$&` and its like are replacement patterns of `String.replace`; they must come through
  // unexpanded.
  const page = buildPanelSrcdoc({ title: `<"&">`, cssTexts: ["a{}", "b{}"], jsText: `"$& $' $\`"` }, "00ff");
  expect(page).toContain("<title>&lt;&quot;&amp;&quot;&gt;</title>");
  expect(page).toContain(`"$& $' $\`"`);
  const order = ["charset", "Content-Security-Policy", "a{}", "b{}", 'id="app"', '"00ff"', "acquireVsCodeApi", "$&"];
  const places = order.map((text) => page.indexOf(text));
  expect(places).toEqual(places.toSorted((a, b) => a - b));
  // A missing first text would give -1, which still sorts correctly.
  expect(places).not.toContain(-1);
});

test("only the page's own scripts may run, under a word that nobody can guess", () => {
  const nonces = [buildPanelSrcdoc(assets, ""), buildPanelSrcdoc(assets, "")].map((page) => {
    const [, nonce] = /script-src 'nonce-([0-9a-f]{32})'/.exec(page) ?? [];
    // Three script elements split the page into four pieces.
    expect(page.split(`<script nonce="${nonce}">`)).toHaveLength(4);
    return nonce;
  });
  expect(nonces[0]).not.toBe(nonces[1]);
});

test("a text that would end its own element is refused", () => {
  expect(() => buildPanelSrcdoc({ ...assets, jsText: "'</SCRIPT>'" }, "")).toThrow(
    "面板脚本含 </script> 序列，无法内联进 srcdoc。",
  );
  // The message counts from one: index 1 is reported as 2.
  expect(() => buildPanelSrcdoc({ ...assets, cssTexts: ["a{}", "</style>"] }, "")).toThrow(
    "面板样式（第 2 份）含 </style> 序列，无法内联进 srcdoc。",
  );
});
