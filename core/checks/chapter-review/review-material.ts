/** What a review of a chapter is told of the book around it. */
import { previousChapterTexts, readChapterText } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import type { Settings } from "../../ai/settings/settings-model.ts";
import { stateAtStart } from "../../chapters/latest-state.ts";
import type { ChapterReviewInput } from "../../craft/prompts/chapter-review.ts";
import { pickCharacterStateLines } from "../../project/ledgers/character-state.ts";
import { formatForeshadowForWriting, pickForeshadowForWriting } from "../../project/ledgers/foreshadow-lines.ts";
import { formatRecapLines, pickRecapEntries, toldChapters } from "../../project/ledgers/recap.ts";
import { storyDayContext } from "../../project/ledgers/timeline.ts";
import { buildOutlineExcerpt } from "../../project/outline/outline-excerpt.ts";
import { type OutlineChapter, volumeOfChapter } from "../../project/outline/outline-model.ts";
import type { ReviewMode } from "../../project/review/review-cadence.ts";
import { headByTokens, tailByTokens } from "../../text/token-budget.ts";

const REVIEW_FORESHADOW_TOKENS = 800;
const REVIEW_PREVIOUS_TAIL_TOKENS = 1200;
const DEEP_CHAPTERS = 2;
const DEEP_RECENT_TOKENS = 3000;
const RECAP_SHARE = 0.08;
const STATE_SHARE = 0.03;

type ReviewMaterial = Pick<
  ChapterReviewInput,
  | "outlineExcerpt"
  | "recapText"
  | "timelineText"
  | "stateText"
  | "foreshadowText"
  | "deepRecentText"
  | "previousTailText"
>;

/** `previousText` is the chapter right before this one, "" when it has none. */
export async function reviewMaterial(
  project: Project,
  settings: Settings,
  mode: ReviewMode,
  chapter: OutlineChapter,
  previousText: string,
): Promise<ReviewMaterial> {
  const { index, summary } = chapter;
  const volume = volumeOfChapter(project.outline, index);
  const outlineExcerpt = volume && buildOutlineExcerpt(volume, index);
  if (mode === "pacing") return { outlineExcerpt };
  const budgetShare = (share: number) => Math.floor(settings.contextTokenBudget * share);
  const recap = pickRecapEntries(toldChapters(project), index, budgetShare(RECAP_SHARE), { excludeRecentCount: 1 });
  const foreshadow = pickForeshadowForWriting(project.foreshadow, index, REVIEW_FORESHADOW_TOKENS);
  const previousTailText = tailByTokens(previousText, REVIEW_PREVIOUS_TAIL_TOKENS);
  // Of an earlier chapter's beginning the ledger knows nothing: it would be judged by what is yet to come.
  const isLatest = !(await readChapterText(project, index + 1))?.trim();
  return {
    outlineExcerpt,
    recapText: formatRecapLines(recap),
    foreshadowText: formatForeshadowForWriting(foreshadow, index),
    timelineText: storyDayContext(project.timeline, index),
    stateText: isLatest
      ? pickCharacterStateLines(await stateAtStart(project, chapter), budgetShare(STATE_SHARE), [
          summary,
          previousTailText,
        ])
      : undefined,
    previousTailText,
    deepRecentText: settings.reviewDeepContext ? await deepContext(project, index) : undefined,
  };
}

async function deepContext(project: Project, index: number): Promise<string> {
  const chapters = await previousChapterTexts(project, index, DEEP_CHAPTERS);
  return chapters
    .map(
      (earlier) =>
        `### ${distanceName(index, earlier.index)}\n\n${headByTokens(earlier.text.trim(), DEEP_RECENT_TOKENS)}`,
    )
    .join("\n\n");
}

/** Chapters without a text lie between some of them. */
function distanceName(index: number, earlier: number): string {
  return ["上一章", "上上章"][index - earlier - 1] ?? `第${earlier}章`;
}

export async function textBefore(project: Project, index: number): Promise<string> {
  return index > 1 ? ((await readChapterText(project, index - 1)) ?? "").trim() : "";
}
