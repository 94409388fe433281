/** People who speak of what they can't know yet. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { commandButton } from "../frame/controls.ts";
import { genRunning } from "../panel.ts";
import { checksSection, hint, issueGroup, nothingFound } from "./checks-section.ts";
import { ignoreButton, issueCard, placeButtons } from "./issue-card.ts";

/**
 * Draws one of three bodies, asked for in a fixed order. No registered chapters comes before no
 * findings, because a total of 0 proves nothing while there is no record to compare the prose
 * with.
 */
export function knowledgeSection({ knowledge, stats }: StudioState): Markup {
  const { issues, total, registeredChapters, knownCount, unknownCount } = knowledge;
  const noted = `已登记 ${registeredChapters} 章（已知 ${knownCount} 条 / 未知 ${unknownCount} 条）`;
  const body =
    registeredChapters === 0
      ? nothingFound(
          "还没有登记知情边界。写完一章后，章后记账会顺手登记「谁得知了什么 / 谁仍不知道什么」；这一章没有可登记的变化时会空着，不提示也不多花调用。",
        )
      : total === 0
        ? nothingFound(
            `${noted}：未发现「人名 + 事实关键词同句」的提前知情。只说明没撞上本地能判的字面组合，不代表人物关系没问题。`,
          )
        : html`${hint(`${noted}。下面是「人物名与仍不知道的事实在同一句里出现」的条目；本地对账不认得转述、假设与反讽——确认后请改正文；刻意保留可「忽略」。`)}${issueGroup(
            "knowledge",
            "",
            total,
            issues,
            ({ id, person, fact, quote, message, occurrences }) =>
              issueCard({
                level: "medium",
                badge: "提前知情",
                kind: `${person} · 仍不知道「${fact}」`,
                actions: [ignoreButton(id)],
                quote,
                message,
                places: placeButtons(id, occurrences),
              }),
          )}`;
  // With 12 chapters completed and 9 registered, 3 are offered for backfilling. The difference is
  // held at 0 or above because `backfill` is silent only at exactly 0: 5 completed and 6
  // registered would otherwise offer a button for -1 chapters.
  return checksSection({
    title: "知情边界",
    count: total,
    body: [body, backfill(stats.completed, Math.max(0, stats.completed - registeredChapters))],
  });
}

/**
 * `written` serves the sentence alone, `missing` decides whether anything is drawn. The button is
 * disabled while a generation runs.
 */
function backfill(written: number, missing: number): Markup {
  if (missing === 0) return html``;
  return html`<div class="cs-more"><p class="cs-note">已成章 ${written} 章，其中 ${missing} 章还没有登记——「章后记账」只登记成章那一刻，写在它上线之前的老章不会自动有。补登记会按章各跑一次记账调用（只读正文、不改章节，失败或取消的章下次还能再补），补完生成时就会注入这一节。</p>${commandButton(`补登记 ${missing} 章`, "novel.backfillKnowledge", { className: "mini", disabled: genRunning() })}</div>`;
}
