/** What to know before writing on, in five slots whose places never change. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { isFoldOpen } from "../folds.ts";
import { checksSection, hint } from "./checks-section.ts";
import { continuitySummary } from "./finding-texts.ts";

const FOLD_KEY = "continuity";

type Card = StudioState["continuityCard"];

export function continuitySection(card: Card): Markup {
  const { chapterIndex, slots, bytes, maxBytes, trimmed } = card;
  const isOpen = isFoldOpen(FOLD_KEY);
  return checksSection({
    title: "连续性卡",
    extras: [html`<span class="cs-kind">第${chapterIndex}章</span>`],
    body: html`
      <button type="button" class="cs-fold-toggle" data-action="ignored-toggle" data-key="${FOLD_KEY}" aria-expanded="${String(isOpen)}"><span aria-hidden="true">${isOpen ? "▾" : "▸"}</span><span class="cs-fold-summary">${continuitySummary(card)}</span><span class="cs-fold-cue">${isOpen ? "收起" : "看五栏"}</span></button>
      ${
        isOpen &&
        html`${hint("开写前速览（0 token，只给你看，卡全文不进正文提示词）：固定 5 栏，栏位不随章节漂移。超上限时先裁「活跃伏笔」里最近才提及的，逾期未回收的优先留下。")}
        <dl class="cs-slots">${slots.map(
          ({ label, lines, dropped }) =>
            html`<div class="cs-slot"><dt>${label}</dt><dd>${lines.map((line) => html`<p>${line.replace(/^- /, "")}</p>`)}${dropped > 0 && html`<p class="cs-rest">另 ${dropped} 条按本栏上限未列入</p>`}</dd></div>`,
        )}</dl>
        <p class="cs-rest">正文 ${(bytes / 1024).toFixed(1)} KB / 上限 ${Math.round(maxBytes / 1024)} KB${trimmed && " · 已按沉睡优先裁剪"}</p>`
      }`,
  });
}
