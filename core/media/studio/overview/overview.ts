/** The book's front page: its title, how far it is, what comes next, and what it has cost. */
import { CANON_TRIGGER_HINT_ID, type StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { parts } from "../../shared/growing-list.ts";
import { firstUnwritten } from "../chapter-list.ts";
import { editPremiseAsText } from "../editing/edit-mode.ts";
import type { Feature } from "../feature.ts";
import { anyBusy } from "../frame/busy.ts";
import { actionButton, commandButton } from "../frame/controls.ts";
import { chapters, genRunning, panel, post } from "../panel.ts";
import { parsePremiseForm } from "../premise/premise-fields.ts";
import { restAfterPress } from "../resting.ts";
import { apiKeyButtonLabel, apiKeyChip } from "./api-key.ts";
import { bookDocuments } from "./book-documents.ts";
import { noteFold, tableOfContents } from "./book-steps.ts";
import { bookSteps, currentStep } from "./steps.ts";
import { bindReset, usageFold } from "./usage-card.ts";
import { writingCards } from "./writing-cards.ts";

function drawOverview(): Markup {
  const { state } = panel;
  if (!state?.hasProject) return noBook();
  const premise = parsePremiseForm(panel.docs.get("premise")?.current ?? "");
  const page = Math.min(4, currentStep(bookSteps(state)) + 1);
  return html`<div class="ov ov-fm"${parts("overview", [
    titlePage(state, [premise.genre, premise.storyShape]),
    tableOfContents(state),
    ...writingCards(state),
    html`<div class="ov-docs"${parts("book-documents", bookDocuments(premise))}></div>`,
    usageFold(state),
    html`<footer class="fm-foot">
      ${commandButton("导入存量书稿", "novel.importBook", { className: "fm-import" })}
      ${commandButton(html`${apiKeyChip()}<span class="fm-chev" aria-hidden="true">›</span>`, "novel.setApiKey", {
        className: "fm-key",
        title: apiKeyButtonLabel(),
      })}
      <span class="fm-page" aria-hidden="true">0${page}</span>
    </footer>`,
  ])}></div>`;
}

function noBook(): Markup {
  return html`<section class="empty-card">
    <h2>当前文件夹不是小说项目</h2>
    <p>新建一个小说项目，或导入存量书稿后，流程门户会带你走完「设定 → 大纲 → 成章 → 审校」。</p>
    <div class="btn-row">
      ${commandButton("新建小说项目", "novel.initProject", { primary: true })}
      ${commandButton("导入存量书稿", "novel.importBook")}
      ${commandButton(apiKeyButtonLabel(), "novel.setApiKey")}
    </div>
    ${apiKeyChip()}
  </section>`;
}

function titlePage(state: StudioState, about: readonly string[]): Markup {
  const { title, stats, progress } = state;
  const { totalChapters, completed } = stats;
  // Rounded alone, a long book would be at 100% with chapters still to write.
  const most = completed < totalChapters ? 99 : 100;
  const percent = totalChapters > 0 ? Math.min(most, Math.round((completed / totalChapters) * 100)) : 0;
  const next = firstUnwritten(chapters());
  const stage = totalChapters === 0 ? "筹备" : completed >= totalChapters ? "已完本" : "写作中";
  const meta = about.map((text) => text.trim()).filter(Boolean);
  return html`<header class="hero fm-hero${!next && " hero--no-cta"}">
    <div class="fm-head">
      <span class="fm-kicker">小说 · ${stage}</span>
      <span class="fm-head-tools">${commandButton("封面提示词", "novel.generateCoverPrompt", {
        className: "fm-tool",
        disabled: genRunning() || anyBusy(),
        title: "按书名与设定生成番茄风封面绘图提示词（竖版 3:4），复制后到即梦/豆包等工具出图；消耗 token",
      })}</span>
    </div>
    <h2 class="fm-book">${title || "未命名"}</h2>
    <p class="fm-meta">${meta.join(" · ") || "题材未填"}</p>
    <div class="fm-rule"></div>
    <p class="fm-folio">${folio(state, percent)}</p>
    ${totalChapters > 0 && html`<div class="fm-progress"><i style="width: ${percent}%"></i></div>`}
    ${
      progress.running &&
      progress.currentTitle &&
      html`<p class="fm-live">正在生成：第${progress.currentIndex}章 ${progress.currentTitle}</p>`
    }
    ${
      next &&
      actionButton(
        html`<span class="fm-cta-l"><span class="fm-cta-k">继续写作</span><span class="fm-cta-ch">第${next.index}章 ${next.title}</span></span><span class="fm-cta-arrow" aria-hidden="true">→</span>`,
        "openChapter",
        { className: "continue-writing fm-cta primary", data: { id: next.id, index: next.index } },
      )
    }
  </header>`;
}

function folio({ volumes, stats, ready, chaptersRead }: StudioState, percent: number): Markup {
  if (stats.totalChapters === 0) return html`<span>${ready.outline ? "大纲已建，尚无章节" : "尚未建立大纲"}</span>`;
  return html`<span>${volumes.length} 卷</span><span>${formatThousands(stats.totalChapters)} 章</span>${chaptersRead && html`<span>${formatThousands(stats.totalWords)} 字</span>`}<span class="fm-percent">${percent}%</span>`;
}

export const overview: Feature = {
  screens: { overview: { draw: drawOverview, shown: bindReset } },
  actions: {
    // The click comes before the fold turns.
    "step-fold": (summary) => {
      const fold = summary.parentElement as HTMLDetailsElement;
      noteFold(panel.state?.title ?? "", Number(summary.dataset.step), !fold.open);
    },
    "premise-source": editPremiseAsText,
    "ignore-hint": () => {
      if (restAfterPress(CANON_TRIGGER_HINT_ID)) post({ type: "ignoreIssue", issueId: CANON_TRIGGER_HINT_ID });
    },
  },
};
