/** When a version was kept: exactly, and as one speaks of it. */
import { shiftDayKey } from "../../../core/project/stats/writing-stats.ts";
import { localDayKey, localMinute } from "../../../core/text/dates.ts";

export function formatHistoryTime(at: number | undefined): string {
  return at === undefined || Number.isNaN(new Date(at).getTime()) ? "未知时间" : localMinute(at);
}

/** By the calendar: what was kept shortly before midnight is yesterday's a minute later. */
export function formatVersionTime(at: number, now = Date.now()): string {
  const [day = "", clock = ""] = localMinute(at).split(" ");
  const today = localDayKey(now);
  if (day === today) return `今天 ${clock}`;
  if (day === shiftDayKey(today, -1)) return `昨天 ${clock}`;
  return `${day.slice("2026-".length)} ${clock}`;
}
