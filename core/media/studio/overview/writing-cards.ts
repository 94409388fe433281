/** How the writing goes: today, the whole book, and who has been missing from it for long. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { actionButton } from "../frame/controls.ts";

/**
 * Limits the chips only; the count behind them still covers everyone.
 */
const SHOWN_ABSENT = 5;

const dataLink = (label: string) => actionButton(label, "nav", { className: "card-link", data: { view: "data" } });

/**
 * The percentage goes into the style as it is, so callers have to bound it first.
 */
function progressBar(percent: number): Markup {
  return html`<div class="progress"><i style="width: ${percent}%"></i></div>`;
}

/**
 * Both targets must be above zero before their cards are built, since the cards divide by them.
 * The book's card also waits until the chapters are read. With nothing to show the list is empty.
 */
export function writingCards({ writing, appearances, chaptersRead }: StudioState): Markup[] {
  return [
    ...(writing.dailyTarget > 0 ? [todayCard(writing)] : []),
    ...(writing.bookTarget > 0 && chaptersRead ? [bookCard(writing)] : []),
    ...(appearances.warnings.length > 0 ? [absenceCard(appearances)] : []),
  ];
}

function todayCard({ today, dailyTarget, streak, todayAi, todayManual }: StudioState["writing"]): Markup {
  // Today's count can be negative after deletions. With a target of 2000, -300 gives an empty bar
  // and 2500 a full one.
  const percent = Math.min(100, Math.max(0, Math.round((today / dailyTarget) * 100)));
  // Done compares the words themselves: 1995 of 2000 rounds to a full bar, yet the day isn't done.
  return html`<section class="card checkin${today >= dailyTarget && " done"}">
    <div class="card-head"><h2>今日打卡</h2><span class="checkin-streak">${streak > 0 ? `连续 ${streak} 天` : "尚未连续打卡"}</span></div>
    ${progressBar(percent)}
    <p class="progress-num">${
      today < 0
        ? `今日净减 ${formatThousands(-today)} 字`
        : `今日已写 ${formatThousands(today)} / ${formatThousands(dailyTarget)} 字`
    }</p>
    <div class="card-foot">${
      today !== 0 &&
      html`<span class="checkin-split">AI ${formatThousands(todayAi)} 字 · 手写 ${formatThousands(todayManual)} 字</span>`
    }${dataLink("码字日历 →")}</div>
  </section>`;
}

function bookCard({ bookTarget, totalWords, avgDaily, daysToFinish }: StudioState["writing"]): Markup {
  // Rounding in thousandths keeps one decimal: 12,345 of 100,000 words gives 123 and then 12.3%.
  const percent = Math.min(100, Math.round((totalWords / bookTarget) * 1000) / 10);
  return html`<section class="card">
    <div class="card-head"><h2>全书进度</h2></div>
    ${progressBar(percent)}
    <p class="progress-num">${formatThousands(totalWords)} / ${formatThousands(bookTarget)} 字　${percent}%</p>
    ${
      daysToFinish !== null &&
      html`<p class="progress-num">按近 7 天日均 ${formatThousands(Math.round(avgDaily))} 字，预计约 ${formatThousands(daysToFinish)} 天完本。</p>`
    }
  </section>`;
}

/**
 * Chips follow the order of the warnings as they come. A person last seen in chapter 12 of 20 is 8
 * chapters absent. Of 7 people five get chips, and the remark says 7, not the 2 left out.
 */
function absenceCard({ warnings, currentIndex }: StudioState["appearances"]): Markup {
  return html`<section class="card">
    <div class="absence-chips">${warnings
      .slice(0, SHOWN_ABSENT)
      .map(
        ({ name, lastChapter }) =>
          html`<span class="absence-chip">${name} 已 ${currentIndex - lastChapter} 章未出场</span>`,
      )}${warnings.length > SHOWN_ABSENT && html`<span class="absence-more">等 ${warnings.length} 人</span>`}</div>
    <div class="card-foot">${dataLink("查看写作数据 →")}</div>
  </section>`;
}
