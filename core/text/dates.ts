/** Dates as the author's clock shows them. */

/** YYYY-MM-DD. */
export function localDayKey(time: Date | number): string {
  const date = new Date(time);
  return `${pad(date.getFullYear(), 4)}-${pad(date.getMonth() + 1, 2)}-${pad(date.getDate(), 2)}`;
}

/** YYYYMMDD-HHMMSS-mmm: names of files that sort by time. */
export function compactTimestamp(time: Date | number = Date.now()): string {
  const date = new Date(time);
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => pad(part, 2)).join("");
  return `${localDayKey(date).replaceAll("-", "")}-${clock}-${pad(date.getMilliseconds(), 3)}`;
}

function pad(value: number, length: number): string {
  return String(value).padStart(length, "0");
}
