/** The author's record: how much he wrote on which day, and who appears in what he wrote. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { localDayKey } from "../../../text/dates.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { chapters, panel, redraw } from "../panel.ts";
import { absentList, appearanceTable } from "./appearance-table.ts";
import {
  type CalendarDay,
  calendarMonth,
  dayLevel,
  monthOf,
  recordedDays,
  shiftMonth,
  shortWords,
} from "./calendar.ts";

const WEEKDAYS = [..."日一二三四五六"];
/** Every fifth day of the trend bears its date. */
const LABEL_STEP = 5;

/** As the author chose them; "" for none. */
const chosen = { month: "", day: "" };

function drawData(): Markup | Markup[] {
  const { state } = panel;
  if (!state?.hasProject) return html`<section class="card"><h2>当前文件夹不是小说项目</h2></section>`;
  const written = chapters().all.flatMap((chapter) => (chapter.written ? [chapter.index] : []));
  return [
    calendarCard(state.writing),
    trendCard(state.writing),
    ...(state.chaptersChecked ? [appearanceTable(state.appearances, written), absentList(state.appearances)] : []),
  ];
}

const sum = (days: readonly CalendarDay[], of: (day: CalendarDay) => number) =>
  days.reduce((total, day) => total + of(day), 0);

const split = (ai: number, manual: number) => `AI ${formatThousands(ai)} · 手写 ${formatThousands(manual)}`;

function calendarCard(writing: StudioState["writing"]): Markup {
  const { dailyTarget: target } = writing;
  const today = writing.calendar.today || localDayKey(Date.now());
  const days = recordedDays(writing);
  const { month, earliest, latest, cells, selected } = calendarMonth(days, today, chosen);
  const [year = "", number = ""] = month.split("-");
  const ofMonth = [...days].flatMap(([day, record]) => (monthOf(day) === month ? [record] : []));
  const arrow = (sign: string, label: string, action: string, disabled: boolean) =>
    actionButton(sign, action, { className: "cal-arrow", spokenName: label, title: label, disabled });
  return html`<section class="card cal">
    <div class="cal-head"><h2>码字日历</h2><span class="cal-month">
      ${arrow("‹", "上个月", "cal-prev", month <= earliest)}
      <span class="cal-caption">${year} 年 ${Number(number)} 月</span>
      ${arrow("›", "下个月", "cal-next", month >= latest)}
    </span></div>
    <div class="cal-grid">
      ${WEEKDAYS.map((name) => html`<span class="cal-weekday">${name}</span>`)}
      ${cells.map((day) => drawDay(day, days.get(day), { today, selected, target }))}
    </div>
    <p class="cal-line">${monthLine(ofMonth, month === latest ? "本月" : "当月", target)}</p>
    <p class="cal-line">${selected ? dayLine(selected, days.get(selected)) : "点日期看当天明细"}</p>
    <p class="cal-line">${recordLine([...days.values()], ofMonth, month === latest ? "本月" : "当月")}</p>
    <p class="cal-legend">少${[1, 2, 3, 4].map((level) => html`<i class="lv${level}"></i>`)}多${
      ofMonth.some(({ net }) => net < 0) && html`<i class="negative"></i>删改`
    }${target > 0 && html`<span>目标 ${formatThousands(target)} 字/天</span>`}</p>
  </section>`;
}

interface DayContext {
  today: string;
  selected: string;
  target: number;
}

function drawDay(day: string, record: CalendarDay | undefined, { today, selected, target }: DayContext): Markup {
  if (!day) return html`<span class="cal-day blank"></span>`;
  const number = Number(day.slice(-2));
  if (day > today) return html`<span class="cal-day future">${number}</span>`;
  const level = record ? dayLevel(record.net, target) : "lv0";
  const title = record
    ? `${day} · 净增 ${formatThousands(record.net)} 字（${split(record.ai, record.manual)}）· ${record.events} 次落笔`
    : `${day} · 没写`;
  return actionButton(
    html`<span>${number}</span>${record && html`<small>${shortWords(record.net)}</small>`}`,
    "cal-day",
    {
      className: `cal-day ${level}${day === today ? " today" : ""}${day === selected ? " selected" : ""}`,
      title,
      data: { day },
    },
  );
}

function monthLine(days: readonly CalendarDay[], label: string, target: number): string {
  const net = sum(days, (day) => day.net);
  const average = days.length > 0 ? ` · 日均 ${formatThousands(Math.round(net / days.length))} 字` : "";
  const reached = target > 0 ? ` · 达标 ${days.filter((day) => day.net >= target).length} 天` : "";
  return `${label} ${formatThousands(net)} 字 · 码字 ${days.length} 天${average}${reached}`;
}

function dayLine(day: string, record: CalendarDay | undefined): Markup {
  const [, month, date] = day.split("-").map(Number);
  if (!record) return html`<strong>${month} 月 ${date} 日</strong> · 没写`;
  const { net, ai, manual, events } = record;
  const change = net < 0 ? `净减 ${formatThousands(-net)} 字` : `净增 ${formatThousands(net)} 字`;
  return html`<strong>${month} 月 ${date} 日</strong> · ${change}（${split(ai, manual)}）· ${events} 次落笔`;
}

function recordLine(all: readonly CalendarDay[], ofMonth: readonly CalendarDay[], label: string): string {
  if (all.length === 0) return "还没有写作记录：接受一次 AI 产出或手写保存都会记进日历。";
  const [ai, manual] = [sum(ofMonth, (day) => day.ai), sum(ofMonth, (day) => day.manual)];
  const parts = ai !== 0 || manual !== 0 ? `（${label} ${split(ai, manual)}）` : "";
  return `累计净增 ${formatThousands(sum(all, (day) => day.net))} 字 · 有记录 ${all.length} 天${parts}`;
}

function trendCard({ series }: StudioState["writing"]): Markup {
  const highest = Math.max(0, ...series.map(({ net }) => Math.abs(net)));
  if (highest === 0) {
    return html`<section class="card"><h2>近 30 天字数趋势</h2><p class="data-empty">还没有写作记录。</p></section>`;
  }
  return html`<section class="card">
    <h2>近 30 天字数趋势</h2>
    <div class="trend">${series.map(({ day, net }) => {
      const size = Math.abs(net);
      // Of the half that the column may fill.
      const height = Math.max(2, Math.round((size / highest) * 100)) / 2;
      return html`<span class="trend-day${net < 0 && " negative"}" title="${day.slice(5)} · ${net < 0 ? "−" : "+"}${formatThousands(size)} 字">${net !== 0 && html`<i style="height: ${height}%"></i>`}</span>`;
    })}</div>
    <div class="trend-labels" aria-hidden="true">${series.map(
      ({ day }, at) => html`<span>${(at % LABEL_STEP === 0 || at === series.length - 1) && day.slice(5)}</span>`,
    )}</div>
  </section>`;
}

function turnMonth(by: number): void {
  const { writing } = panel.state ?? {};
  if (!writing) return;
  const today = writing.calendar.today || localDayKey(Date.now());
  chosen.month = shiftMonth(calendarMonth(recordedDays(writing), today, chosen).month, by);
  redraw();
}

const shownTables = new WeakSet<Element>();

/** On a phone a few chapters have room: first the latest ones. */
function showLatest(content: HTMLElement): void {
  const table = content.querySelector(".heat-scroll");
  if (!table || shownTables.has(table)) return;
  shownTables.add(table);
  table.scrollLeft = table.scrollWidth;
}

export const dataView: Feature = {
  screens: { data: { draw: drawData, shown: showLatest } },
  actions: {
    "cal-prev": () => turnMonth(-1),
    "cal-next": () => turnMonth(1),
    "cal-day": ({ dataset: { day = "" } }) => {
      chosen.day = day;
      redraw();
    },
  },
};
