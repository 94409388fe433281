/** What the author has written lately, and how far his targets are. */
import type { Settings } from "../../ai/settings/settings-model.ts";
import {
  averageDailyWords,
  daysToFinish,
  emptyWritingStats,
  recentDaySeries,
  statsDayRows,
  todayStats,
  type WritingStats,
  writingStreak,
} from "../../project/stats/writing-stats.ts";
import { localDayKey } from "../../text/dates.ts";
import type { StudioState } from "../state-protocol.ts";

/**
 * In days; it bounds the series only, while the calendar gets a row for what the whole record
 * holds.
 */
const SERIES_DAYS = 30;

export function writingState(
  stats: WritingStats | null,
  totalWords: number,
  { bookTargetWords: bookTarget, dailyTargetWords: dailyTarget }: Settings,
): StudioState["writing"] {
  // A book without a record yet goes through the same sums as any other.
  const record = stats ?? emptyWritingStats("");
  const { net, ai, manual } = todayStats(record);
  const avgDaily = averageDailyWords(record);
  // Without a book target there is nothing to finish, hence null. With a target of 100000 and
  // 40000 words written, `daysToFinish` gets 60000 and the daily average; past the target, the
  // first number is negative.
  return {
    bookTarget,
    dailyTarget,
    totalWords,
    today: net,
    todayAi: ai,
    todayManual: manual,
    streak: writingStreak(record),
    avgDaily,
    daysToFinish: bookTarget > 0 ? daysToFinish(bookTarget - totalWords, avgDaily) : null,
    series: recentDaySeries(record, SERIES_DAYS),
    calendar: { today: localDayKey(Date.now()), days: statsDayRows(record) },
  };
}
