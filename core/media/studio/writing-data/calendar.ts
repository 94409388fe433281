/** The writing calendar: which months and days it shows, and how much each day counts. */
import { DAY_KEY_PATTERN } from "../../../project/stats/writing-stats.ts";
import type { StudioState } from "../../../studio/studio-protocol.ts";

export interface CalendarDay {
  net: number;
  ai: number;
  manual: number;
  /** How often something was written. */
  events: number;
}

/** By day key. */
export function recordedDays({ calendar }: StudioState["writing"]): Map<string, CalendarDay> {
  return new Map(calendar.days.map(([day, net, ai, manual, events]) => [day, { net, ai, manual, events }]));
}

export const monthOf = (day: string): string => day.slice(0, 7);

export function shiftMonth(month: string, by: number): string {
  const [year = 0, number = 1] = month.split("-").map(Number);
  const shifted = new Date(Date.UTC(year, number - 1 + by, 1));
  return shifted.toISOString().slice(0, 7);
}

interface CalendarMonth {
  month: string;
  earliest: string;
  latest: string;
  /** Day keys in rows of seven from Sunday on; "" for cells of other months. */
  cells: string[];
  /** "" for none. */
  selected: string;
}

export function calendarMonth(
  days: ReadonlyMap<string, CalendarDay>,
  today: string,
  wanted: { month: string; day: string },
): CalendarMonth {
  const latest = monthOf(today);
  const first = [...days.keys()].reduce((earliest, day) => (day < earliest ? day : earliest), today);
  const earliest = monthOf(first);
  const asked = /^\d{4}-\d{2}$/.test(wanted.month) ? wanted.month : latest;
  // Months of two digits sort as texts do.
  const [, month = latest] = [earliest, asked, latest].sort();
  const recorded = [...days.keys()].filter((day) => monthOf(day) === month).sort();
  const selected = monthOf(wanted.day) === month ? wanted.day : month === latest ? today : (recorded.at(-1) ?? "");
  return { month, earliest, latest, cells: monthCells(month), selected };
}

function monthCells(month: string): string[] {
  const [, year = 0, number = 1] = (DAY_KEY_PATTERN.exec(`${month}-01`) ?? []).map(Number);
  const blanks = new Date(Date.UTC(year, number - 1, 1)).getUTCDay();
  const length = new Date(Date.UTC(year, number, 0)).getUTCDate();
  const cells = [
    ...Array<string>(blanks).fill(""),
    ...Array.from({ length }, (_, at) => `${month}-${String(at + 1).padStart(2, "0")}`),
  ];
  while (cells.length % 7 !== 0) cells.push("");
  return cells;
}

type DayLevel = "negative" | "lv0" | "lv1" | "lv2" | "lv3" | "lv4";

export function dayLevel(net: number, target: number): DayLevel {
  if (net < 0) return "negative";
  if (net === 0) return "lv0";
  const [full, most, some] = target > 0 ? [target, target * 0.6, target * 0.3] : [5000, 2000, 500];
  return net >= full ? "lv4" : net >= most ? "lv3" : net >= some ? "lv2" : "lv1";
}

/** 25000 is "2.5万", 3000 "3k": a cell of the calendar has room for four characters. */
export function shortWords(words: number): string {
  const size = Math.abs(words);
  const [unit, sign] = size >= 10_000 ? [10_000, "万"] : size >= 1000 ? [1000, "k"] : [1, ""];
  return unit === 1 ? String(words) : `${Number((words / unit).toFixed(1))}${sign}`;
}
