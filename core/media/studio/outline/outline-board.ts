/** The outline as cards: volumes with their chapters, to be arranged by hand or worked on by a model. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { planContext } from "../chapter/context-section.ts";
import { DOC_LABELS } from "../doc-table.ts";
import { editorBlock } from "../editing/document-editor.ts";
import type { Feature } from "../feature.ts";
import { actionButton, commandButton, inspireButton } from "../frame/controls.ts";
import { LOADING } from "../frame/loading.ts";
import { menuEntry, moreMenu } from "../frame/menus.ts";
import { chapters, genRunning, panel } from "../panel.ts";
import { foldVolumes, volumeCard } from "./volume-card.ts";

/** At a time: the further ahead a plan reaches, the less of it comes true. */
const RANGE_MAX = 20;

function drawBoard(): Markup | Markup[] {
  const session = panel.docs.get("outline");
  const { state } = panel;
  if (!session || !state) return LOADING;
  if (session.mode === "edit") return editorBlock("outline", DOC_LABELS.outline);
  if (state.volumes.length === 0) return emptyBoard();
  return [
    state.ready.outline ? frontierLine(state) : firstStep(),
    html`<div class="board-bar">${addVolume()}${moreMenu("outline-board", { title: "更多大纲操作" })}</div>`,
    planContext("outline") ?? html``,
    ...state.volumes.map(volumeCard),
  ];
}

const addVolume = () => actionButton("新增卷", "st-add-volume", { primary: true });

function emptyBoard(): Markup {
  const disabled = genRunning();
  return html`<section class="empty-card">
    <h2>大纲里还没有章节</h2>
    <p>先生成大纲，或新增空卷 / 手写 Markdown（卷标题以「## 」开头，章标题以「### 」开头）；也可以先扫热门榜单拆几本对标书。</p>
    <div class="btn-row">
      ${inspireButton("生成/重写大纲", "novel.generateOutline", { primary: true, disabled })}
      ${commandButton("扫热榜拆书", "novel.rankScanBook", { disabled })}
      ${addVolume()}
      ${actionButton("编辑 Markdown", "edit", { data: { kind: "outline" } })}
    </div>
  </section>`;
}

/** A new book has one card, which waits for an outline. */
function firstStep(): Markup {
  const generate = inspireButton("生成大纲", "novel.generateOutline", { className: "mini", disabled: genRunning() });
  return html`<p class="frontier"><span>大纲还是空的：先让 AI 生成，或点右上角「⋯ → 编辑」自己写。</span>${generate}</p>`;
}

function frontierLine({ frontier, volumes }: StudioState): Markup {
  if (!frontier.line) return html``;
  const missing = frontier.written + frontier.window - chapters().all.length;
  return html`<p class="frontier"><span>${frontier.line}</span>${
    missing > 0 &&
    commandButton("续排补齐", "novel.extendOutlineRange", {
      className: "mini",
      title: "按进度补齐：从最后一卷卷尾往后排几章，前面的章不动（走 diff 确认）",
      data: { volume: volumes.length - 1, rangeCount: Math.min(RANGE_MAX, missing) },
    })
  }</p>`;
}

function boardMenu(): Markup {
  const disabled = genRunning();
  return html`${[
    menuEntry("全部折叠", "board-collapse-all"),
    menuEntry("全部展开", "board-expand-all"),
    menuEntry("头脑风暴", "command", { disabled, data: { command: "novel.brainstorm" } }),
    menuEntry("扫热榜拆书", "command", { disabled, data: { command: "novel.rankScanBook" } }),
  ]}`;
}

export const outlineBoard: Feature = {
  screens: { outline: { draw: drawBoard } },
  menus: { "outline-board": boardMenu },
  actions: {
    "board-collapse-all": () => foldVolumes((panel.state?.volumes ?? []).keys()),
    "board-expand-all": () => foldVolumes([]),
  },
};
