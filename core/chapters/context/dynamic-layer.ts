/**
 * Fills what the fixed sections leave of the budget with the book so far: the most condensed and oldest first, then as
 * many whole chapters as there is room for.
 */
import { type ExpectationEntry, expectationChapterLines } from "../../project/ledgers/expectations.ts";
import type { ForeshadowEntry } from "../../project/ledgers/foreshadow-ledger.ts";
import { formatForeshadowForWriting, pickForeshadowForWriting } from "../../project/ledgers/foreshadow-lines.ts";
import {
  excludeCoveredRecap,
  formatRecapLines,
  pickRecapEntries,
  RECAP_GUARANTEED_RECENT,
  type RecapEntry,
} from "../../project/ledgers/recap.ts";
import {
  formatVolumeSummaryLines,
  isVolumeSummaryStale,
  pickVolumeSummaries,
  summarizableVolumes,
  type VolumeSummary,
} from "../../project/ledgers/volume-summaries.ts";
import type { Outline } from "../../project/outline/outline-model.ts";
import { estimateTokens, tailByTokens } from "../../text/token-budget.ts";

const VOLUME_SUMMARY_MAX_TOKENS = 2000;
const RECAP_MAX_TOKENS = 3000;
const OPEN_FORESHADOW_MAX_TOKENS = 800;
const EXPECTATION_MAX_TOKENS = 400;
/** The end of a chapter is worth having from here on. */
const PARTIAL_TAIL_MIN_TOKENS = 200;

interface RecentChapter {
  index: number;
  text: string;
  tokens: number;
}

interface DynamicMaterial {
  chapter: number;
  outline: Outline;
  /** Nearest first. */
  recent: readonly RecentChapter[];
  recapEntries: readonly RecapEntry[];
  /** Absent where volume summaries take no part. */
  volumes?: { summaries: readonly VolumeSummary[]; written: ReadonlySet<number> };
  foreshadowEntries: readonly ForeshadowEntry[];
  /** Have a section of their own. */
  plannedForeshadow: readonly ForeshadowEntry[];
  expectationEntries: readonly ExpectationEntry[];
}

export interface DynamicLayer {
  volumeSummaryText: string;
  volumeSummaryVolumes: number[];
  recapText: string;
  /** Of the recap lines, ascending. */
  recapChapters: number[];
  foreshadowOpenText: string;
  expectationText: string;
  recentText: string;
  includedRecentChapters: number;
  previousChapterInFull: boolean;
  /** Of the budget; below 0 when there was none. */
  left: number;
}

/** `tail` is the previous chapter's end, when it stands among the fixed sections already. */
export function fitDynamicLayer(material: DynamicMaterial, budget: number, tail: string): DynamicLayer {
  const { chapter, recent, recapEntries, foreshadowEntries, plannedForeshadow, expectationEntries } = material;
  let left = budget;
  const share = (most: number, part: number) => Math.max(0, Math.min(most, Math.floor(left * part)));
  const spend = (text: string) => {
    left -= estimateTokens(text);
    return text;
  };

  const { picked: volumes, coveredChapters } = pickVolumes(material, share(VOLUME_SUMMARY_MAX_TOKENS, 0.25));
  const volumeSummaryText = spend(formatVolumeSummaryLines(volumes));

  const uncovered = excludeCoveredRecap(recapEntries, coveredChapters);
  // What the window of whole chapters may hold is not told twice.
  const windowStart = recent.at(-1)?.index ?? chapter;
  const recapShare = share(RECAP_MAX_TOKENS, 0.5);
  const options = { excludeRecentCount: chapter - windowStart, guaranteeRecentCount: RECAP_GUARANTEED_RECENT };
  let recaps = recapShare > 0 ? pickRecapEntries(uncovered, chapter, recapShare, options) : [];
  left -= estimateTokens(formatRecapLines(recaps));

  const openShare = share(OPEN_FORESHADOW_MAX_TOKENS, 0.2);
  const open = openShare > 0 ? pickForeshadowForWriting(foreshadowEntries, chapter, openShare, plannedForeshadow) : [];
  const foreshadowOpenText = spend(formatForeshadowForWriting(open, chapter));

  const hasRoom = share(EXPECTATION_MAX_TOKENS, 0.1) > 0;
  const expected = hasRoom ? expectationChapterLines(expectationEntries, { chapterIndex: chapter }) : [];
  const expectationText = spend(expected.join("\n").trim());

  const included: { index: number; text: string }[] = [];
  let previousChapterInFull = false;
  for (const { index, text, tokens } of recent) {
    if (left <= 0) break;
    if (tokens <= left) {
      if (included.length === 0) previousChapterInFull = true;
      included.push({ index, text });
      left -= tokens;
      continue;
    }
    if (included.length === 0 && left > PARTIAL_TAIL_MIN_TOKENS && !tail.trim()) {
      included.push({ index, text: spend(tailByTokens(text, left)) });
    }
    break;
  }

  // Chapters that found no place as text are told in a line each, as far as there is room.
  const oldestIncluded = included.at(-1)?.index ?? chapter;
  if (included.length < recent.length) {
    const told = new Set(recaps);
    const missing = uncovered.filter(
      (entry) => entry.index >= windowStart && entry.index < oldestIncluded && !told.has(entry),
    );
    for (const entry of missing.sort((a, b) => a.index - b.index)) {
      const more = [...recaps, entry].sort((a, b) => a.index - b.index);
      const growth = estimateTokens(formatRecapLines(more)) - estimateTokens(formatRecapLines(recaps));
      if (growth > left) continue;
      left -= growth;
      recaps = more;
    }
  }

  return {
    volumeSummaryText,
    volumeSummaryVolumes: volumes.map(({ volumeIndex }) => volumeIndex),
    recapText: formatRecapLines(recaps),
    recapChapters: recaps.map(({ index }) => index),
    foreshadowOpenText,
    expectationText,
    recentText: included
      .reverse()
      .map(({ index, text }) => `【第${index}章】\n${text.trim()}`)
      .join("\n\n---\n\n"),
    includedRecentChapters: included.length,
    previousChapterInFull,
    left,
  };
}

function pickVolumes({ outline, chapter, volumes }: DynamicMaterial, budget: number) {
  if (!volumes || budget <= 0) return { picked: [], coveredChapters: new Set<number>() };
  const pairs = summarizableVolumes(outline, volumes.written, chapter).flatMap(({ volumeIndex, volume }) => {
    const entry = volumes.summaries.find((summary) => summary.volumeIndex === volumeIndex);
    return entry && !isVolumeSummaryStale(entry, volume) ? [{ volume, entry }] : [];
  });
  return pickVolumeSummaries(pairs, budget);
}
