/** Dates as the author's clock shows them. */

/** YYYY-MM-DD. */
export function localDayKey(time: Date | number): string {
  const date = new Date(time);
  return `${pad(date.getFullYear(), 4)}-${pad(date.getMonth() + 1, 2)}-${pad(date.getDate(), 2)}`;
}

/** YYYY-MM-DD HH:MM. */
export function localMinute(time: Date | number = Date.now()): string {
  const date = new Date(time);
  return `${localDayKey(date)} ${pad(date.getHours(), 2)}:${pad(date.getMinutes(), 2)}`;
}

/** HH:MM. */
export function localClock(time: Date | number): string {
  return localMinute(time).slice(-5);
}

/** A stored date-time to the minute; one that can't be read stays as it is written. */
export function localStamp(stored: string): string {
  const time = Date.parse(stored);
  return Number.isNaN(time) ? stored.replace("T", " ").slice(0, 16) : localMinute(time);
}

/** YYYYMMDD-HHMMSS-mmm: names of files that sort by time. */
export function compactTimestamp(time: Date | number = Date.now()): string {
  const date = new Date(time);
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => pad(part, 2)).join("");
  return `${localDayKey(date).replaceAll("-", "")}-${clock}-${pad(date.getMilliseconds(), 3)}`;
}

const DAY_MS = 86_400_000;

/**
 * What is to be kept first, from a list that begins with the newest. A date after tomorrow comes from a clock that ran
 * ahead or from somebody else's files, and counts as the oldest: as the newest it would push out whatever comes now.
 */
export function futureLast<Item>(
  newestFirst: readonly Item[],
  isAfter: (item: Item, time: number) => boolean,
  now = Date.now(),
): Item[] {
  const isAhead = (item: Item) => isAfter(item, now + DAY_MS);
  return [...newestFirst.filter((item) => !isAhead(item)), ...newestFirst.filter(isAhead)];
}

function pad(value: number, length: number): string {
  return String(value).padStart(length, "0");
}
