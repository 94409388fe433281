/** What the recaps tell of the story so far. */
import { formatRecapLines, pickRecapEntries, toldChapters } from "../../../../core/project/ledgers/recap.ts";
import { isVolumeSummaryStale } from "../../../../core/project/ledgers/volume-summaries.ts";
import { outlineChapters } from "../../../../core/project/outline/outline-model.ts";
import type { Project } from "../../../platform/book/project.ts";
import type { RetrievedSource } from "./chapter-sources.ts";

/**
 * Bounds how much recap text goes into the prompt, whereas the next constant asks for the latest
 * entries by number.
 */
const RECAP_TOKENS = 800;
const NEWEST_ENTRIES = 8;

type ToldBook = Pick<Project, "recap" | "volumeSummaries" | "outline" | "timeline">;

/** 0 when there is none. */
export function lastRecappedChapter(book: ToldBook): number {
  // A summary without `toChapter` counts as 0 and so can't raise the maximum.
  const summarized = book.volumeSummaries.map(({ toChapter }) => toChapter ?? 0);
  const told = [...toldChapters(book).map(({ index }) => index), ...summarized];
  return told.reduce((last, chapter) => Math.max(last, chapter), 0);
}

/** Up to this chapter. */
export function buildRecapSource(book: ToldBook, last: number): RetrievedSource | undefined {
  const picked = pickRecapEntries(toldChapters(book), last + 1, RECAP_TOKENS, { guaranteeRecentCount: NEWEST_ENTRIES });
  const newest = picked.at(-1);
  if (!newest) return undefined;
  // `last` counts from 1 and the position from 0, so this finds the volume of the chapter after
  // `last`. With volumes of 3 and 3 chapters, `last` = 2 gives volume 1, and `last` = 3 already
  // gives volume 2.
  const volumeIndex = volumeIndexAtPosition(book.outline.volumes, last) + 1;
  const told = book.volumeSummaries.find((entry) => entry.volumeIndex === volumeIndex);
  const volume = book.outline.volumes[volumeIndex - 1];
  // A summary that reaches beyond `last` would tell of later chapters, so it is left out like a
  // stale one.
  const isCurrent = told && volume && !isVolumeSummaryStale(told, volume) && (told.toChapter ?? 0) <= last;
  const summary = isCurrent ? told.summary.trim() : "";
  const lines = formatRecapLines(picked);
  const chapter = outlineChapters(book.outline).find(({ index }) => index === last);
  return {
    promptText: summary ? `当前卷摘要（第 ${volumeIndex} 卷）：${summary}\n${lines}` : lines,
    source: {
      index: 0,
      label: "前情提要（逐章）",
      kind: "设定",
      group: "canon",
      target: { kind: "chapter", index: last, id: chapter?.id ?? "" },
      line: 0,
      character: 0,
      length: 0,
      lineText: newest.title,
      snippet: `最近 ${picked.length} 章提要`,
      needle: "",
    },
  };
}

/** Of the volume with the chapter at this place, counted from 0; beyond the end it is the last volume. */
function volumeIndexAtPosition(volumes: readonly { chapters: readonly unknown[] }[], position: number): number {
  // `end` is the running total of chapters. For volumes of 3 and 2 it becomes 3, then 5: position
  // 3 gives index 1, and position 5 matches nothing and falls back to index 1. An empty volume
  // never matches, and without volumes the result is 0.
  let end = 0;
  const index = volumes.findIndex(({ chapters }) => {
    end += chapters.length;
    return end > position;
  });
  return index < 0 ? Math.max(0, volumes.length - 1) : index;
}
