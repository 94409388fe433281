/** What the plan says of one chapter and its surroundings, for the requests that write it or plan it further. */
import type { Project } from "../../../src/platform/book/project.ts";
import { foreshadowNamedInPlan, foreshadowPlanLines } from "../../project/ledgers/foreshadow-lines.ts";
import { titleKey } from "../../project/ledgers/name-keys.ts";
import {
  formatRecapLines,
  pickRecapEntries,
  RECAP_GUARANTEED_RECENT,
  toldChapters,
} from "../../project/ledgers/recap.ts";
import { buildOutlineExcerpt, chapterPlanWords, renderVolumeNoteText } from "../../project/outline/outline-excerpt.ts";
import { type OutlineChapter, volumeOfChapter } from "../../project/outline/outline-model.ts";
import { splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { renderRetiredCharacters, retiredBefore } from "./retired-characters.ts";

const RECAP_TOKENS = 1200;

export interface ChapterPlan {
  /** With the summary to plan from. */
  chapter: OutlineChapter;
  volumeNoteText: string;
  outlineExcerpt: string;
  retiredText: string;
  recapText: string;
  /** What the ledger wants of this chapter. */
  foreshadowPlannedText: string;
}

/** The recaps leave out the last chapters when the request shows their text. */
export function gatherChapterPlan(project: Project, chapter: OutlineChapter, excludeRecentCount = 0): ChapterPlan {
  const { index, summary } = chapter;
  const volume = volumeOfChapter(project.outline, index);
  const options = { excludeRecentCount, guaranteeRecentCount: RECAP_GUARANTEED_RECENT };
  return {
    chapter,
    volumeNoteText: renderVolumeNoteText(volume?.note),
    outlineExcerpt: volume ? buildOutlineExcerpt(volume, index) : "",
    retiredText: renderRetiredCharacters(retiredBefore(project, chapter)),
    recapText: formatRecapLines(pickRecapEntries(toldChapters(project), index, RECAP_TOKENS, options)),
    foreshadowPlannedText: foreshadowPlanLines(
      foreshadowNamedInPlan(project.foreshadow, index, chapterPlanWords(chapter)),
      index,
      summary,
    ),
  };
}

/** The first lines of each of these requests. */
export function volumePlanLines({
  volumeNoteText,
  outlineExcerpt,
}: Pick<ChapterPlan, "volumeNoteText" | "outlineExcerpt">): string[] {
  const note = volumeNoteText.trim();
  return [
    ...(note ? ["## 本卷走向与作者手记（本卷整体基调，务必遵守）", note, ""] : []),
    "## 当前卷章节列表",
    outlineExcerpt.trim() || "（无）",
  ];
}

/** What the chapter plants and pays off, by its own lines in the outline and by the ledger. */
export function decidedForeshadowText({ chapter, foreshadowPlannedText }: ChapterPlan): string {
  const { plant, resolve } = splitChapterSummary(chapter.summary).foreshadow;
  const decided = [plant.length > 0 && `埋：${plant.join("、")}`, resolve.length > 0 && `收：${resolve.join("、")}`];
  return [decided.filter(Boolean).join("；"), foreshadowPlannedText].filter(Boolean).join("\n");
}

/**
 * What the outline has the chapter plant and pay off beyond the ledger's lines: clues that the author noted by hand, and
 * those that are long paid off when an early chapter is written anew.
 */
export function unlistedForeshadowLines(summary: string, listed: readonly { title: string }[]): string[] {
  const { foreshadow, beats } = splitChapterSummary(summary);
  const known = new Set(listed.map(({ title }) => titleKey(title)));
  const linesOf = (verb: string, titles: readonly string[]) =>
    titles.flatMap((title) => {
      const key = titleKey(title);
      if (!key || known.has(key)) return [];
      known.add(key);
      return [`- 本章计划${verb}伏笔「${title}」`];
    });
  return [
    ...linesOf("埋设", [...foreshadow.plant, ...beats.flatMap(({ foreshadowPlant }) => foreshadowPlant)]),
    ...linesOf("回收", [...foreshadow.resolve, ...beats.flatMap(({ foreshadowResolve }) => foreshadowResolve)]),
  ];
}
