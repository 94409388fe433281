/** Whether the book's ledgers keep up with it: cards that never reached a prompt, clues changed by hand, promises due. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { post } from "../panel.ts";
import { isResting, restAfterPress } from "../resting.ts";
import { checksSection, hint, issueGroup, nothingFound } from "./checks-section.ts";
import { chapterJump, issueCard } from "./issue-card.ts";

/**
 * The early returns go from the least knowledge to the most: injection switched off, no record
 * yet, a record without complaints. Only after them do the numbers mean something, so a new case
 * belongs at its place in this order.
 */
export function canonInjectionSection({ canonInjection }: StudioState): Markup {
  const { enabled, hasRecord, checked, total, items, overflow, alwaysIncludeCount } = canonInjection;
  const title = "按需注入体检";
  if (!enabled) {
    return checksSection({
      title,
      body: nothingFound(
        "设定按需注入当前关闭（设置 → 设定按需注入）：人物卡整份进提示词，不存在漏注入，这张卡只在开启时统计。",
      ),
    });
  }
  if (!hasRecord) {
    return checksSection({
      title,
      count: total,
      body: nothingFound(
        "还没有记过注入：写一章（或续写、批量生成）之后，这里会记下这一章实际注入了哪些人物卡，并与正文里谁出场对账。",
      ),
    });
  }
  // Both lists must be empty for the quiet line. A card squeezed out by the token limit is no
  // missed injection and isn't in `total`'s group, so with a total of 0 and one such card the full
  // section is still drawn, for the sake of its closing note.
  if (total === 0 && overflow.length === 0) {
    return checksSection({
      title,
      body: nothingFound(`已对账 ${checked} 章：正文里出场过的人物，提示词里都有卡（或被你的常驻名单兜住）。`),
    });
  }
  // Two squeezed cards read 甲（第3、5章）；乙（第7章）, chapters joined within a card and cards joined to
  // each other by different marks.
  const squeezed = overflow.map(({ name, chapters }) => `${name}（第${chapters.join("、")}章）`).join("；");
  return checksSection({
    title,
    count: total,
    body: [
      hint(
        `已对账 ${checked} 章 · 常驻名单 ${alwaysIncludeCount} 人。触发词只看「本章梗概 / 卷手记 / 前文」，正文写得比梗概丰富是常态——这里报的是「值得看一眼」，不是判决。点「加入常驻」后这个人以后每章都注入（全局设置，所有书生效）。`,
      ),
      issueGroup("canon injection", "", total, items, ({ name, chapters }) =>
        issueCard({
          level: "medium",
          badge: "漏注入",
          kind: `出场 ${chapters.length} 章`,
          actions: [
            actionButton("加入常驻", "cs-canon-always", {
              className: "mini",
              disabled: isResting(`always ${name}`),
              data: { name },
            }),
          ],
          title: name,
          message: "这几章正文点了他的名，但注入了的卡里没有他。",
          places: chapters.map((chapter) => chapterJump(chapter)),
        }),
      ),
      html`${
        overflow.length > 0 &&
        html`<p class="cs-note">另有 ${overflow.length} 张卡命中了却被「注入卡 token 上限」挤掉：${squeezed}。调大设置里的「注入卡 token 上限」，或把这张卡写短一点。</p>`
      }`,
    ],
  });
}

/**
 * Compares the ledger with the machine's snapshot and draws one of four bodies: nothing recorded,
 * no snapshot, agreement, or a list of differences. The rebuild button is offered in the second
 * and the last, where a new snapshot is what helps.
 */
export function ledgerSyncSection({ ledgerSync }: StudioState): Markup {
  const { hasSnapshot, stateRevision, ledgerEntries, lastCommittedChapter, drift, editedSinceSnapshot } = ledgerSync;
  const rebuild = actionButton("以台账为准重建快照", "cs-ledger-rebuild", {
    className: "mini",
    disabled: isResting("ledger rebuild"),
  });
  // Null, for nothing committed yet, becomes 0, and 0 leaves out the words that name a chapter in
  // both texts below.
  const through = lastCommittedChapter ?? 0;
  // An empty ledger counts as unused only if there is no drift either. Where entries are gone but
  // the drift is above 0, the case falls through to the later branches instead of being told as a
  // fresh start.
  const body =
    ledgerEntries === 0 && drift.total === 0
      ? nothingFound(
          "伏笔台账还是空的。台账里出现第一条伏笔后，机器每次自动回写都会记一份快照，这张卡用来对账「你有没有手改过、机器字段有没有落后」。",
        )
      : !hasSnapshot
        ? nothingFound(
            `台账有 ${ledgerEntries} 条，但还没有机器快照（旧版本项目，或这一版台账从没被自动回写过）。重建一次即可对齐，台账内容不会被改动。`,
            rebuild,
          )
        : drift.total === 0
          ? nothingFound(
              `台账与机器快照一致：${ledgerEntries} 条 · 修订 ${stateRevision}${through > 0 ? ` · 最后写回第${through}章` : ""}。${editedSinceSnapshot ? "内容字段有手改，机器字段没变，不影响后续自动回写。" : ""}`,
            )
          : html`
            <p class="cs-note">台账与机器快照有 ${drift.total} 处不一致${through > 0 && `（快照停在写回第${through}章时）`}：手改的标题会让后续自动回写按旧标题找不到条目，所以改完标题要重建一次快照。重建只写快照，台账内容不动。</p>
            <ul class="cs-lines">${driftLines(drift).map((line) => html`<li>· ${line}</li>`)}</ul>
            ${rebuild}`;
  return checksSection({ title: "台账同步", count: drift.total, body });
}

/**
 * Flattens the three kinds of difference into one list of sentences, always changed fields first,
 * then titles only the ledger has, then titles only the snapshot has. A changed field reads
 * 「title」field：old → new.
 */
function driftLines({ changed, added, removed }: StudioState["ledgerSync"]["drift"]): string[] {
  return [
    ...changed.map(({ title, field, from, to }) => `「${title}」${field}：${from} → ${to}`),
    ...added.map((title) => `台账新增「${title}」（快照里没有）`),
    ...removed.map((title) => `快照里的「${title}」已不在台账（改名或删除）`),
  ];
}

/**
 * Without a card or without expectations the section is left out altogether, unlike its
 * neighbours, which explain their emptiness. The count in its head is that of the overdue ones, so
 * 20 expectations of which 2 are late show 2.
 */
export function expectationsSection({ expectationsCard: card }: StudioState): Markup {
  if (!card || card.total === 0) return html``;
  const { total, open, resolved, shelved, currentChapter, overdue, issues } = card;
  return checksSection({
    title: "期待线",
    count: overdue,
    body: html`
      <p class="cs-note">共 ${total} 条期待（开着 ${open}、已还 ${resolved}${shelved > 0 && `、搁置 ${shelved}`}）${currentChapter > 0 && ` · 已写到第${currentChapter}章`}${overdue > 0 && html` · <strong class="cs-warn">逾期 ${overdue} 条</strong>`}。</p>
      ${
        issues.length > 0
          ? html`<ul class="cs-lines">${issues.map(
              ({ severity, where, message, suggestion }) =>
                html`<li>${severity === "warn" ? "⚠" : "ℹ"} ${where}：${message}建议：${suggestion}</li>`,
            )}</ul>`
          : html`<p class="cs-note">欠账节奏在建议范围内。</p>`
      }`,
  });
}

export const ledgerChecks: Feature = {
  actions: {
    "cs-canon-always": ({ dataset: { name = "" } }) => {
      // The key is the very string that the button hands to `isResting`, name included, so one
      // person's button rests without the others. Change both together, or the pressed button no
      // longer shows that it rests.
      if (restAfterPress(`always ${name}`)) post({ type: "canonAlwaysInclude", name });
    },
    "cs-ledger-rebuild": () => {
      // There is one snapshot for the whole ledger, so the key needs no name in it. It must match
      // the one used in `ledgerSyncSection`.
      if (restAfterPress("ledger rebuild")) post({ type: "ledgerTrackingRebuild" });
    },
  },
};
