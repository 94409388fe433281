/** The workbench's page with screens that only have what its frame works on. */

import { renderMarkdown } from "../../core/media/shared/markdown.ts";
import { editorBar, editorBlock } from "../../core/media/studio/document-editor.ts";
import type { Feature } from "../../core/media/studio/feature.ts";
import { actionButton } from "../../core/media/studio/frame/controls.ts";
import { FRAME_FEATURES } from "../../core/media/studio/frame/frame-features.ts";
import { startPage } from "../../core/media/studio/frame/page-frame.ts";
import { overviewGuide } from "../../core/media/studio/guide/overview-guide.ts";
import { menuEntry, moreMenu } from "../../core/media/studio/menus.ts";
import { chapters, openChapter, panel } from "../../core/media/studio/panel.ts";
import { swipeHint } from "../../core/media/studio/reading/chapter-swipe.ts";
import { readingSettingsButton } from "../../core/media/studio/reading/reading-settings.ts";
import { html, type Markup } from "../../core/text/markup.ts";

const paragraph = (text: string) => html`<p>${text}</p>`;

function drawWorld(): Markup {
  const world = panel.docs.get("world");
  if (world?.mode === "edit") return editorBlock("world", "世界观设定");
  return html`<article class="md">${renderMarkdown(world?.current ?? "")}</article>`;
}

function drawChapter(): Markup[] {
  const { chapter } = panel;
  if (!chapter) return [paragraph("请从书架选择一章。")];
  if (chapter.mode === "edit") {
    return [
      html`<section class="reader-editor">${editorBar("chapter", readingSettingsButton())}<textarea class="chapter-paper" data-editor="chapter" aria-label="正文"></textarea></section>`,
    ];
  }
  const turn = (label: string, by: number) => {
    const neighbour = chapters().atIndex(chapter.index + by);
    return actionButton(label, "openChapter", {
      disabled: !neighbour,
      data: { id: neighbour?.id, index: neighbour?.index },
    });
  };
  return [
    html`<div class="reader-meta has-prefs">${readingSettingsButton()}<span>${chapter.current.length} 字</span></div>`,
    swipeHint() ?? html``,
    html`<article class="reader">${renderMarkdown(chapter.current)}</article>`,
    html`<nav class="reader-nav">${turn("← 上一章", -1)}${turn("下一章 →", 1)}</nav>`,
  ];
}

const section = (title: string, text: string) =>
  html`<section class="checks-section"><div class="checks-section-head"><h2 class="checks-title">${title}</h2></div><div class="checks-empty">${text}</div></section>`;

const screens: Feature = {
  screens: {
    overview: {
      draw: () => html`<div class="ov ov-fm">
        <div class="hero fm-hero"><h2 class="fm-book">${panel.state?.title}</h2></div>
        <div class="wizard ov-toc">${["设定", "大纲", "逐章生成", "审校"].map(
          (step, at) =>
            html`<details class="wizard-step${at === 1 && " current"}"><summary class="ws-summary"><span class="ws-title">${step}</span></summary></details>`,
        )}</div>
      </div>`,
    },
    checks: {
      draw: () => [
        html`<nav class="checks-jump"><button type="button">AI 评审</button></nav>`,
        section(
          "签约评估",
          "还没有签约评估报告。点顶栏「签约评估…」，AI 会以签约编辑视角通读开篇正文：三档判定、否决项核查与维度评分，评分≤6 的维度必须给引文。结果写入 contract-review.md，可手改。",
        ),
      ],
    },
    world: { draw: drawWorld },
    chapter: { draw: drawChapter },
    outline: {
      draw: () =>
        chapters().all.map(
          ({ id, index, title }) =>
            html`<article class="cc-card"><div class="cc-main">第${index}章 ${title}</div>${moreMenu("chapter-card", { title: "本章操作", data: { id, index } })}</article>`,
        ),
    },
    material: { draw: () => paragraph(panel.material?.current ?? "") },
    materials: { draw: () => paragraph("素材") },
    shelf: { draw: () => chapters().all.map(({ title }) => html`<p class="chapter-row">${title}</p>`) },
  },
  messages: { revealLocation: ({ id, index }) => openChapter(id, index) },
  menus: {
    "chapter-card": ({ dataset }) =>
      menuEntry("打开", "openChapter", { data: { id: dataset.id, index: dataset.index } }),
  },
};

startPage([...FRAME_FEATURES, screens, overviewGuide]);
