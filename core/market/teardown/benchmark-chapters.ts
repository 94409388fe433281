/**
 * The text of a published book that the author has put among his materials, in reading order. Its files come from anywhere:
 * a folder is a volume, and titles stand in the first line or in the file's name.
 */

import { normalizeNewlines } from "../../text/lines.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { countWords } from "../../text/word-count.ts";
import { PICK_REASON_LABELS, type PickReason, type SamplePicks } from "./sample-plan.ts";

export interface BenchmarkChapter {
  title: string;
  body: string;
  /** The folder that holds the file; "" for one that lies directly among the chapters. */
  volume: string;
  /** Path below the folder of the chapters. */
  source: string;
}

/** A chapter that a teardown reads, by its place in the book, from 0. */
export interface PickedChapter {
  index: number;
  reason: PickReason;
}

/** A benchmark book as all steps of a teardown share it. */
export interface BenchmarkBook {
  /** Of its folder. */
  name: string;
  chapters: readonly BenchmarkChapter[];
  picks: readonly PickedChapter[];
}

const UNTITLED = "未命名";
/** Between two chapters in a request. */
const CHAPTER_GAP = "\n\n";

/** 2 before 10, in names of files and of folders. Paths come as their runs of digits and of anything else. */
function compareNaturalPaths(a: readonly string[], b: readonly string[]): number {
  const isNumber = (run: string) => /^[0-9]/.test(run);
  for (const [at, run] of a.entries()) {
    const other = b[at];
    if (other === undefined) return 1;
    if (isNumber(run) && isNumber(other)) {
      if (Number(run) !== Number(other)) return Number(run) - Number(other);
    } else if (run !== other) return run < other ? -1 : 1;
  }
  return a.length - b.length;
}

/** Blank files are no chapters. */
export function parseBenchmarkChapters(files: readonly { path: string; text: string }[]): BenchmarkChapter[] {
  return files
    .map((file) => ({ ...file, runs: file.path.match(/[0-9]+|[^0-9]+/g) ?? [] }))
    .sort((a, b) => compareNaturalPaths(a.runs, b.runs))
    .flatMap(({ path, text }) => {
      const plain = normalizeNewlines(text.replace(/^\uFEFF/, ""));
      if (!plain.trim()) return [];
      const folders = path.split("/");
      const fileName = folders.pop() ?? "";
      const lineEnd = plain.indexOf("\n");
      const firstLine = lineEnd < 0 ? plain : plain.slice(0, lineEnd);
      const heading = /^#\s+(\S.*)$/s.exec(firstLine)?.[1];
      const body = heading === undefined ? plain : plain.slice(firstLine.length);
      return {
        title: cleanTitle(heading ?? fileName.replace(/\.(?:md|txt|markdown)$/i, "")),
        body: body.replace(/^\n+/, "").trimEnd(),
        volume: folders.at(-1)?.trim() ?? "",
        source: path,
      };
    });
}

/** Without the numbers that the place in the book already gives. */
function cleanTitle(title: string): string {
  const named = title.trim().replace(/^\d{3,}-/, "");
  return named.replace(/^第\s*\d+\s*[章回节]/, "").trim() || UNTITLED;
}

/** The chapters of an earlier plan, if the book is still the one that it was made for. */
export function reuseSavedPicks(
  plan: SamplePicks | undefined,
  chapters: readonly BenchmarkChapter[],
): PickedChapter[] | undefined {
  if (!plan?.picks.length || plan.totalChapters !== chapters.length) return undefined;
  const isSame = plan.picks.every(({ index, title }) => chapters[index] && (!title || title === chapters[index].title));
  return isSame ? plan.picks.map(({ index, reason }) => ({ index, reason })) : undefined;
}

export function buildSamplePicks(
  bookTitle: string,
  chapters: readonly BenchmarkChapter[],
  picks: readonly PickedChapter[],
  kept: ReadonlySet<number>,
  stage: SamplePicks["stage"],
): SamplePicks {
  return {
    version: 1,
    bookTitle,
    createdAt: new Date().toISOString(),
    totalChapters: chapters.length,
    stage,
    picks: picks.map(({ index, reason }) => {
      const { title = "", body = "" } = chapters[index] ?? {};
      return { index, title, reason, words: countWords(body), tokens: estimateTokens(body), kept: kept.has(index) };
    }),
  };
}

/** One chapter as a request has it. */
export function renderPickedChapter(chapters: readonly BenchmarkChapter[], { index }: PickedChapter): string {
  const { title = "", body = "" } = chapters[index] ?? {};
  return `## 第${index + 1}章 ${title}\n\n${body.trim()}`;
}

export function renderPickedChapters(chapters: readonly BenchmarkChapter[], picks: readonly PickedChapter[]): string {
  return picks.map((pick) => renderPickedChapter(chapters, pick)).join(CHAPTER_GAP);
}

export function pickedChapterNames(picks: readonly PickedChapter[]): string {
  return picks.map(({ index, reason }) => `第${index + 1}章（${PICK_REASON_LABELS[reason]}）`).join("、");
}

/** How many words of each chapter, by its number, are left in a text that may have been cut. */
export function sentChapterWords(
  chapters: readonly BenchmarkChapter[],
  picks: readonly PickedChapter[],
  sent: string,
): Map<number, number> {
  let start = 0;
  return new Map(
    picks.map((pick) => {
      const block = renderPickedChapter(chapters, pick);
      const bodyStart = start + block.indexOf("\n");
      const words = countWords(sent.slice(bodyStart, start + block.length));
      start += block.length + CHAPTER_GAP.length;
      return [pick.index + 1, words];
    }),
  );
}
