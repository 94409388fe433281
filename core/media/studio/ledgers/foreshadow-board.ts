/** The clues of the book by what has become of them. Those that readers may have forgotten come first. */
import { OVERDUE_AFTER_CHAPTERS } from "../../../project/ledgers/foreshadow-ledger.ts";
import type { ForeshadowState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { growing } from "../../shared/growing-list.ts";
import { chapterJump } from "../checks-centre/issue-card.ts";
import { DOC_LABELS } from "../doc-table.ts";
import { editorBlock } from "../editing/document-editor.ts";
import { PLACEHOLDERS } from "../editing/document-templates.ts";
import type { Feature } from "../feature.ts";
import { actionButton, ledgerButton } from "../frame/controls.ts";
import { LOADING } from "../frame/loading.ts";
import { genRunning, panel } from "../panel.ts";
import { longestAsleepFirst } from "./ledger-order.ts";

/**
 * A status that isn't listed here is drawn with the class "unknown" by `drawClue`.
 */
const STATUS_CLASSES: ReadonlyMap<string, string> = new Map([
  ["埋设", "plant"],
  ["铺垫", "build"],
  ["回收", "resolved"],
  ["废弃", "abandoned"],
]);

function drawBoard(): Markup | Markup[] {
  const session = panel.docs.get("foreshadowing");
  const { entries = [], currentIndex = 0 } = panel.state?.foreshadow ?? {};
  if (!session) return LOADING;
  // Asked before the check for entries: otherwise a ledger begun by hand would show the empty card
  // in place of its editor.
  if (session.mode === "edit") {
    return editorBlock("foreshadowing", DOC_LABELS.foreshadowing, PLACEHOLDERS.foreshadowing);
  }
  if (entries.length === 0) return emptyBoard();
  // Closed clues keep the order in which the state has them.
  const closed = (status: string) => entries.filter((entry) => entry.status === status);
  // Chosen by exclusion, so a clue with an unknown status lands in the first column and doesn't
  // vanish. `filter` makes a new array, which is why the sort below may work in place without
  // touching the state.
  const open = entries.filter(({ status }) => status !== "回收" && status !== "废弃");
  return [
    html`<p class="fs-hint">当前进度：第 ${currentIndex} 章。未回收条目超过 ${OVERDUE_AFTER_CHAPTERS} 章未被提及时标红，成章时会优先提醒。</p>`,
    html`<div class="fs-board">
      ${drawColumn("未回收（埋设 · 铺垫）", open.sort(longestAsleepFirst))}
      ${drawColumn("已回收", closed("回收"))}
      ${drawColumn("废弃", closed("废弃"))}
    </div>`,
  ];
}

/**
 * Offers two ways to begin. Extraction is barred while a generation runs; writing by hand stays
 * possible.
 */
function emptyBoard(): Markup {
  return html`<section class="empty-card">
    <h2>还没有伏笔台账</h2>
    <p>从故事主线的「关键转折与伏笔」提取初始台账；成章时会自动注入本章安排与未回收提醒，成章后按正文证据更新状态。</p>
    <div class="btn-row">
      ${ledgerButton("从故事主线提取", "foreshadowing", { primary: true, disabled: genRunning() })}
      ${actionButton("手写台账", "edit", { data: { kind: "foreshadowing" } })}
    </div>
  </section>`;
}

/**
 * The heading counts all entries, however many cards are drawn so far. The title is part of the
 * list's key, which keeps the three columns apart.
 */
function drawColumn(title: string, entries: readonly ForeshadowState[]): Markup {
  // Called with an index by the growing list; one past the end gives empty markup.
  const draw = (at: number) => {
    const entry = entries[at];
    return entry ? drawClue(entry) : html``;
  };
  return html`<section class="fs-col"><h2 class="fs-col-title">${title}<span>${entries.length}</span></h2>${
    entries.length > 0
      ? html`<div${growing(`clues ${title}`, { count: entries.length, draw })}></div>`
      : html`<p class="fs-none">无</p>`
  }</section>`;
}

function drawClue(entry: ForeshadowState): Markup {
  // How long a clue has slept and whether it is overdue come ready from the state; nothing is
  // reckoned here.
  const { kind, title, status, plantedAt, lastMentionAt, resolvedAt, related, content, dormant, overdue } = entry;
  // A missing planting chapter is shown as a question mark, while a missing last mention or
  // resolution leaves out its whole phrase. Related clues and content are left out when empty.
  return html`<article class="fs-card${overdue && " overdue"}">
    <div class="fs-badges"><span class="fs-kind ${kind === "悬念" ? "suspense" : "clue"}">${kind}</span><span class="fs-status ${STATUS_CLASSES.get(status) ?? "unknown"}">${status}</span>${overdue && html`<span class="fs-overdue">已沉睡 ${dormant} 章，优先回收</span>`}</div>
    <h3 class="fs-title">${title}</h3>
    <p class="fs-meta">埋设于 ${chapterLink(plantedAt)}${lastMentionAt !== null && html` · 最近提及 ${chapterLink(lastMentionAt)}`}${resolvedAt !== null && html` · 回收于 ${chapterLink(resolvedAt)}`}</p>
    ${related && html`<p class="fs-meta">关联：${related}</p>`}
    ${content && html`<p class="fs-content">${content}</p>`}
  </article>`;
}

/**
 * Takes null, since the chapter of the planting may be unknown; there is no jump then.
 */
function chapterLink(chapter: number | null): Markup {
  return chapter === null ? html`？` : chapterJump(chapter, `第 ${chapter} 章`, "inline-jump");
}

export const foreshadowBoard: Feature = { screens: { foreshadowing: { draw: drawBoard } } };
