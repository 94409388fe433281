/** Where the book has left its outline: what to change in the outline, and what was changed so far. */
import type { OutlineSyncEntry } from "../../../../src/platform/book/project-meta.ts";
import type { OutlineProposalState, StudioState } from "../../../studio/studio-protocol.ts";
import { localStamp } from "../../../text/dates.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { foldSection } from "../folds.ts";
import { anyBusy } from "../frame/busy.ts";
import { commandButton } from "../frame/controls.ts";
import { checksSection, hint, issueGroup, nothingFound } from "./checks-section.ts";
import { ignoreButton, issueCard, writtenChapters } from "./issue-card.ts";

/**
 * Only the badge's text comes from here. A severity missing from the map is shown as 中 by
 * `drawProposal`, while its raw value still goes to the card as its level.
 */
const SYNC_SEV_LABEL: ReadonlyMap<string, string> = new Map([
  ["high", "高"],
  ["medium", "中"],
  ["info", "微调"],
]);

/**
 * Keeps apart two kinds of nothing: no detection has given a signal yet, or signals exist but no
 * proposal is left open. The first text tells how to get a signal, the second that there is
 * nothing to do.
 */
export function outlineWriteBackSection({ outlineSync }: StudioState): Markup {
  const { hasSignal, proposals, total, checkedThrough } = outlineSync;
  // A range of 0 gives an empty string, so the hint that ends with it simply stops one sentence
  // earlier.
  const through = checkedThrough > 0 ? `检测范围：已写至第 ${checkedThrough} 章。` : "";
  const body = !hasSignal
    ? nothingFound(
        "还没有可回写的检测信号。大纲回写依据「正文↔大纲漂移检测」（写章后自动跑）与「主线偏差体检」的待处理条目：跑一次体检或继续写作，命中后这里会汇总成提案。",
      )
    : total === 0
      ? nothingFound("两路检测都没有待回写的提案（其余条目已忽略或判定正常）。")
      : [
          hint(
            `共 ${total} 条提案。点「回写大纲」逐条勾选，AI 只输出受影响的卷，修订稿经 diff 确认才写入；落盘后自动伏笔对账与全纲复检，并在回写前留一份大纲快照。${through}`,
          ),
          issueGroup("proposals", "", total, proposals, drawProposal),
        ];
  // The button for writing back appears only while proposals are open, and is disabled while
  // anything is busy.
  return checksSection({
    title: "大纲回写",
    count: total,
    extras: [total > 0 && commandButton("回写大纲", "novel.outlineSync", { className: "mini", disabled: anyBusy() })],
    body,
  });
}

/**
 * Turns a proposal into the common card. Of the chapters it mentions, only those already written
 * become jump buttons, since the others have no text to open.
 */
function drawProposal(proposal: OutlineProposalState): Markup {
  const { id, source, severity, kind, title, detail, suggestion, chapters } = proposal;
  return issueCard({
    level: severity,
    badge: SYNC_SEV_LABEL.get(severity) ?? "中",
    kind: `${source === "drift" ? "漂移" : "体检"}·${kind}`,
    actions: [ignoreButton(id)],
    title,
    message: detail,
    advice: `改法：${suggestion}`,
    places: writtenChapters(chapters),
  });
}

/**
 * Past write-backs are drawn apart from the open proposals, so they stay within reach when no
 * proposal is left. An empty history draws nothing.
 */
export function writeBackHistory({ outlineSync: { history } }: StudioState): Markup {
  if (history.length === 0) return html``;
  return foldSection({
    key: "outline-sync-history",
    label: "回写历史",
    meta: history.length,
    body: () => html`${history.map(drawEntry)}`,
  });
}

/**
 * One row reads time · 漂移·体检 · 第3~5章 · 应用了 2 条. A `to` of 0 means that no chapters were located,
 * and the range is replaced by words.
 */
function drawEntry({ at, sources, from, to, applied, snapshot }: OutlineSyncEntry): Markup {
  const said = [
    localStamp(at),
    sources.map((source) => (source === "drift" ? "漂移" : "体检")).join("·"),
    to > 0 ? `第${from}~${to}章` : "未定位章节",
    `应用了 ${applied} 条`,
  ].join(" · ");
  // The commands get the entry's own `at`, not the formatted stamp shown in the row: it tells them
  // which snapshot is meant. Both buttons share these options, and both are left out when the
  // entry has no snapshot.
  const options = { className: "mini", data: { snapshotAt: at } };
  return html`<div class="checks-ignored-row"><span>${said}</span>${
    snapshot &&
    html`<span class="cs-acts">${commandButton("查看快照", "novel.outlineSyncSnapshotView", options)}${commandButton("恢复此版本", "novel.outlineSyncSnapshotRestore", options)}</span>`
  }</div>`;
}
