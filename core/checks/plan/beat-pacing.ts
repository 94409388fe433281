/** Reads the rise and fall of a book from the beats in its outline: payoffs without a low before them wear out. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { type Outline, type OutlineChapter, outlineChapters } from "../../project/outline/outline-model.ts";
import { splitChapterSummary } from "../../project/outline/scene-beats.ts";
import type { PacingIssue } from "../../project/review/check-issue.ts";

/** 0 or false switches a rule off. */
interface PacingOptions {
  /**
   * So many payoff chapters in a row make one finding.
   */
  climaxRunCount: number;
  noLowland: boolean;
  /**
   * The largest distance that still passes; one chapter more is reported.
   */
  lowlandGapChapters: number;
}

export function pacingLintOptions(ctx: ProjectContext): PacingOptions {
  const settings = getSettings(ctx);
  return {
    climaxRunCount: settings.lintClimaxRunCount,
    noLowland: settings.lintNoLowland,
    lowlandGapChapters: settings.lintLowlandGapChapters,
  };
}

interface ChapterMarks {
  /**
   * Tells a chapter with flat beats from one without beats, which matters when a whole volume has
   * none.
   */
  hasBeats: boolean;
  isClimax: boolean;
  isLow: boolean;
}

/** By summary, of the outline asked about last: every change of the book asks about thousands of unchanged chapters. */
let remembered = new Map<string, ChapterMarks>();

/**
 * Marks are keyed by the summary's text, so equal summaries share an entry and an edited one is
 * read anew. The function returned keeps its own map, and a later call for another outline doesn't
 * disturb it.
 */
function readMarks(outline: Outline): (chapter: OutlineChapter) => ChapterMarks {
  const marks = new Map<string, ChapterMarks>();
  for (const { summary } of outlineChapters(outline)) {
    if (!marks.has(summary)) marks.set(summary, remembered.get(summary) ?? marksOf(summary));
  }
  // Replaced, not added to: summaries that are gone from the outline drop out, and the memory
  // stays as large as one outline.
  remembered = marks;
  return ({ summary }) => marks.get(summary) ?? marksOf(summary);
}

/**
 * One beat is enough for either mark, so a chapter can be payoff and low at once.
 */
function marksOf(summary: string): ChapterMarks {
  const { beats } = splitChapterSummary(summary);
  return {
    hasBeats: beats.length > 0,
    isClimax: beats.some((beat) => beat.isClimax),
    isLow: beats.some((beat) => beat.isLow),
  };
}

export function outlineHasBeats(outline: Outline): boolean {
  const marks = readMarks(outline);
  return outlineChapters(outline).some((chapter) => marks(chapter).hasBeats);
}

/** Volume by volume; volumes without beats are not judged. */
export function checkPacing(outline: Outline, options: PacingOptions, ignored: readonly string[] = []): PacingIssue[] {
  const marks = readMarks(outline);
  const dismissed = new Set(ignored);
  return outline.volumes
    .flatMap(({ title, chapters }, at) => {
      const marked = chapters.map((chapter) => ({ index: chapter.index, ...marks(chapter) }));
      // Without this, a volume that has no beats yet would be reported for lacking a low.
      if (!marked.some(({ hasBeats }) => hasBeats)) return [];
      const volume = at + 1;
      return [
        ...climaxRuns(volume, marked, options.climaxRunCount),
        ...missingLow(volume, title, marked, options.noLowland),
        ...lateRebound(volume, marked, options.lowlandGapChapters),
      ];
    })
    .filter(({ id }) => !dismissed.has(id));
}

type MarkedChapter = ChapterMarks & { index: number };

function climaxRuns(volume: number, chapters: readonly MarkedChapter[], limit: number): PacingIssue[] {
  if (limit <= 0) return [];
  const issues: PacingIssue[] = [];
  let first = 0;
  let run = 0;
  for (const { index, isClimax, isLow } of chapters) {
    // A low in the same chapter breaks the run even if there is a payoff too, and so does a
    // chapter without beats.
    if (!isClimax || isLow) {
      run = 0;
      continue;
    }
    if (run === 0) first = index;
    run += 1;
    if (run < limit) continue;
    issues.push({
      id: `pacing:climaxRun:${volume}:${index}`,
      severity: "warning",
      rule: "climaxRun",
      message: `第${first}~${index}章连续${run}章爽点、中间无低谷回落：一直爽易审美疲劳，可在爽点之间插一拍低谷（节拍行尾加 ｜ 低谷）蓄势`,
      chapter: index,
    });
    // Starts over after a finding: with a limit of 4, eight payoffs give 1~4 and 5~8, not one
    // finding for each chapter from the fourth on.
    run = 0;
  }
  return issues;
}

function missingLow(
  volume: number,
  title: string,
  chapters: readonly MarkedChapter[],
  isWanted: boolean,
): PacingIssue[] {
  const [first] = chapters;
  if (!isWanted || !first || chapters.some(({ isLow }) => isLow)) return [];
  // 正文 counts as no name, so the message then gives the volume's number alone.
  const name = title && title !== "正文" ? `「${title}」` : "";
  return [
    {
      id: `pacing:noLowland:${volume}`,
      severity: "warning",
      rule: "noLowland",
      message: `第${volume}卷${name}全卷无低谷节拍：深渊期是共情弹药库，卷中可为主角安排一拍最受挫的低谷（节拍行尾加 ｜ 低谷），为后续反弹蓄势`,
      chapter: first.index,
    },
  ];
}

function lateRebound(volume: number, chapters: readonly MarkedChapter[], limit: number): PacingIssue[] {
  const low = chapters.findLast(({ isLow }) => isLow);
  if (limit <= 0 || !low) return [];
  // The last payoff of the volume, not the next one after the low: with the last low in chapter 8
  // and payoffs in 9 and 20, the gap is 20 − 8 = 12. A payoff in the low's own chapter is no
  // rebound.
  const rebound = chapters.findLast(({ isClimax, index }) => isClimax && index > low.index);
  // Where no payoff follows, the gap runs to the volume's last chapter, and the message says 卷末
  // instead of 爽点.
  const end = rebound ?? chapters.at(-1) ?? low;
  const gap = end.index - low.index;
  if (gap <= limit) return [];
  return [
    {
      id: `pacing:lowlandGap:${volume}`,
      severity: "info",
      rule: "lowlandGap",
      message: `第${low.index}章低谷距其后反弹（第${end.index}章${rebound ? "爽点" : "卷末"}）间隔${gap}章：弹药库离决战太远，结尾爆发力易不足，可在反弹前再压一拍低谷`,
      chapter: low.index,
    },
  ];
}
