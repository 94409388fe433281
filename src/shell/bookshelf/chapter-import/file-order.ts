/** File dialogs hand over what was picked by name, 第10章 before 第2章, or in no order at all. */
import { NUMERAL_PATTERN, parseChineseNumber } from "../../../../core/text/chinese-number.ts";

const VOLUME_RE = new RegExp(`第\\s*(${NUMERAL_PATTERN})\\s*[卷部集]`);
const CHAPTER_RE = new RegExp(`第\\s*(${NUMERAL_PATTERN})\\s*[章回节]`);
const DIGITS_RE = /[0-9]{1,6}/;
const CHAPTERS_PER_VOLUME = 1_000_000;

/** By the numbers in their names, when each has one of its own; else as they came. */
export function inNumberedOrder<Named extends { name: string }>(files: readonly Named[]): readonly Named[] {
  const places = new Map(files.map((file) => [file, placeOf(file.name)]));
  const numbers = new Set(places.values());
  if (numbers.has(undefined) || numbers.size < files.length) return files;
  return [...files].sort((a, b) => (places.get(a) ?? 0) - (places.get(b) ?? 0));
}

function placeOf(name: string): number | undefined {
  const volume = VOLUME_RE.exec(name)?.[1];
  const chapter = CHAPTER_RE.exec(name)?.[1] ?? (volume ? "0" : DIGITS_RE.exec(name)?.[0]);
  if (chapter === undefined) return undefined;
  return (parseChineseNumber(volume ?? "0") ?? 0) * CHAPTERS_PER_VOLUME + (parseChineseNumber(chapter) ?? 0);
}
