/**
 * The whole page of a panel as one text. Panels show text from books, the web and models beside a stored API key, so
 * the page allows no script but its own three and loads nothing: markup that slipped through an escape stays dead.
 */
import { escapeHtml } from "../../core/text/escape-html.ts";
import { breaksOutOf } from "./inline-text.ts";
import type { PanelAssets } from "./panel-assets.ts";
import bootstrap from "./panel-bootstrap.ts?page-script";
import { randomHex } from "./panel-ids.ts";

export function buildPanelSrcdoc({ title, cssTexts, jsText }: PanelAssets, token: string): string {
  const fault = breaksOutOf("script", jsText);
  if (fault) throw new Error(`面板脚本含 ${fault} 序列，无法内联进 srcdoc。`);
  for (const [index, text] of cssTexts.entries()) {
    const styleFault = breaksOutOf("style", text);
    if (styleFault) throw new Error(`面板样式（第 ${index + 1} 份）含 ${styleFault} 序列，无法内联进 srcdoc。`);
  }

  const nonce = randomHex(16);
  const policy = [
    "default-src 'none'",
    `script-src 'nonce-${nonce}'`,
    "style-src 'unsafe-inline'",
    "img-src data:",
    "font-src data:",
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");
  const script = (text: string) => `<script nonce="${nonce}">${text}</script>`;
  return [
    "<!doctype html>",
    '<html lang="zh-CN">',
    "<head>",
    '<meta charset="UTF-8">',
    `<meta http-equiv="Content-Security-Policy" content="${policy}">`,
    '<meta name="viewport" content="width=device-width, initial-scale=1.0, viewport-fit=cover, interactive-widget=resizes-content">',
    `<title>${escapeHtml(title)}</title>`,
    ...cssTexts.map((text) => `<style>${text}</style>`),
    "</head>",
    "<body>",
    '<div id="app"></div>',
    script(`window.__panelToken = ${JSON.stringify(token)};`),
    script(bootstrap),
    script(jsText),
    "</body>",
    "</html>",
  ].join("\n");
}
