/**
 * How many words each day brought, split into the model's and the author's own, and what the studio reads from that.
 * Days are those of the author's clock.
 */
import { localDayKey } from "../../text/dates.ts";
import { isRecord, parseJsonRecord } from "../../text/json-record.ts";

export interface StatsDay {
  /** Words added minus words removed. */
  net: number;
  /** How many changes were recorded. */
  events: number;
  /** The part of `net` from accepted model output. */
  ai: number;
  /** The part of `net` that the author wrote. */
  manual: number;
}

export type WritingSource = "ai" | "manual";

export interface WritingStats {
  version: 2;
  /** ISO 8601, UTC. */
  updatedAt: string;
  /** By day key, YYYY-MM-DD. */
  days: Record<string, StatsDay>;
}

export const DAY_KEY_PATTERN = /^([0-9]{4})-([0-9]{2})-([0-9]{2})$/;

const NO_WORDS: StatsDay = { net: 0, events: 0, ai: 0, manual: 0 };

export function emptyWritingStats(updatedAt = new Date().toISOString()): WritingStats {
  return { version: 2, updatedAt, days: {} };
}

/** Anything that is no record of this kind reads as an empty one; days that can't be read are left out. */
export function parseWritingStats(text: string): WritingStats {
  const file = parseJsonRecord(text);
  if (!file) return emptyWritingStats();
  const days = Object.entries(isRecord(file.days) ? file.days : {}).flatMap(([key, value]) => {
    const day = DAY_KEY_PATTERN.test(key) && readStatsDay(value);
    return day ? [[key, day] as const] : [];
  });
  return {
    ...emptyWritingStats(typeof file.updatedAt === "string" ? file.updatedAt : undefined),
    days: Object.fromEntries(days),
  };
}

function readStatsDay(value: unknown): StatsDay | null {
  if (!isRecord(value)) return null;
  const net = finiteOrNull(value.net);
  if (net === null) return null;
  const ai = finiteOrNull(value.ai);
  const manual = finiteOrNull(value.manual);
  // Records from before the split knew only accepted chapters.
  const isOld = ai === null && manual === null;
  return { net, events: finiteOrNull(value.events) ?? 0, ai: isOld ? net : (ai ?? 0), manual: manual ?? 0 };
}

function finiteOrNull(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}

export function serializeWritingStats(stats: WritingStats): string {
  return `${JSON.stringify(stats, null, 2)}\n`;
}

export function addWritingDelta(
  stats: WritingStats,
  delta: number,
  time: Date | number,
  source: WritingSource,
): WritingStats {
  if (delta === 0) return stats;
  const key = localDayKey(time);
  const day = stats.days[key] ?? NO_WORDS;
  return {
    version: 2,
    updatedAt: new Date(time).toISOString(),
    days: {
      ...stats.days,
      [key]: { ...day, net: day.net + delta, events: day.events + 1, [source]: day[source] + delta },
    },
  };
}

/** The day key that many calendar days later; null for a key that is none. */
export function shiftDayKey(key: string, days: number): string | null {
  const [, year, month, day] = DAY_KEY_PATTERN.exec(key) ?? [];
  return year ? localDayKey(new Date(Number(year), Number(month) - 1, Number(day) + days)) : null;
}

export function isActiveDay(day: StatsDay | undefined): boolean {
  return day !== undefined && (day.events > 0 || day.net !== 0);
}

export function todayStats(stats: WritingStats, now: Date | number = Date.now()): StatsDay {
  return { ...NO_WORDS, ...stats.days[localDayKey(now)] };
}

/** Consecutive active days up to today. A day on which nothing has been written yet doesn't break the streak. */
export function writingStreak(stats: WritingStats, now: Date | number = Date.now()): number {
  const today = localDayKey(now);
  let day: string | null = isActiveDay(stats.days[today]) ? today : shiftDayKey(today, -1);
  let streak = 0;
  while (day && isActiveDay(stats.days[day])) {
    streak++;
    day = shiftDayKey(day, -1);
  }
  return streak;
}

function recordedDayCount(stats: WritingStats): number {
  return Object.keys(stats.days).length;
}

/** 0 until enough days are recorded for an average to mean something. */
export function averageDailyWords(
  stats: WritingStats,
  days = 7,
  now: Date | number = Date.now(),
  minimumDays = 3,
): number {
  if (days <= 0 || recordedDayCount(stats) < minimumDays) return 0;
  return recentDaySeries(stats, days, now).reduce((sum, { net }) => sum + net, 0) / days;
}

export function daysToFinish(remainingWords: number, dailyAverage: number): number | null {
  return remainingWords > 0 && dailyAverage > 0 ? Math.ceil(remainingWords / dailyAverage) : null;
}

/** The last days up to today, oldest first. */
export function recentDaySeries(
  stats: WritingStats,
  days: number,
  now: Date | number = Date.now(),
): { day: string; net: number }[] {
  const today = localDayKey(now);
  return Array.from({ length: days }, (_, position) => {
    const day = shiftDayKey(today, position + 1 - days) ?? today;
    return { day, net: stats.days[day]?.net ?? 0 };
  });
}

export type StatsDayRow = [day: string, net: number, ai: number, manual: number, events: number];

/** The active days in order, for the calendar. */
export function statsDayRows(stats: WritingStats): StatsDayRow[] {
  return Object.entries(stats.days)
    .filter(([, day]) => isActiveDay(day))
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, { net, ai, manual, events }]) => [key, net, ai, manual, events]);
}
