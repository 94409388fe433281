/** Where a chapter stands in its volume, as requests tell it: the chapters around it, and what the author noted there. */
import { collapseBlanks } from "../../text/one-line.ts";
import { cutToLength } from "../../text/word-count.ts";
import type { OutlineChapter, OutlineVolume, VolumeNote } from "./outline-model.ts";
import { splitChapterSummary } from "./scene-beats.ts";
import { formatRhythmPhaseLine } from "./story-vocabulary.ts";

/** Chapters on each side of the current one that are told with their summary. */
const OUTLINE_WINDOW_RADIUS = 5;
/** Chapters on each side that are told at all: an imported book is one volume of 2,000 chapters. */
const TITLE_RADIUS = 50;
const SUMMARY_LENGTH = 100;

/** With `current` 0 the volume's beginning, and no chapter is marked. */
export function buildOutlineExcerpt({ chapters }: OutlineVolume, current: number): string {
  const last = chapters.length - 1;
  const place = chapters.findIndex(({ index }) => index === current);
  return chapters
    .flatMap((chapter, at) => {
      const { index, title } = chapter;
      const isEdge = at === 0 || at === last;
      const isNear = place < 0 ? at < TITLE_RADIUS : Math.abs(at - place) <= TITLE_RADIUS;
      if (!isEdge && !isNear) return [];
      const line = `- 第${index}章 ${title}`;
      if (at === place) return [`${line} ← 当前章`];
      if (!isEdge && Math.abs(index - current) > OUTLINE_WINDOW_RADIUS) return [line];
      return [`${line}：${cutToLength(planLine(chapter), SUMMARY_LENGTH)}`];
    })
    .join("\n");
}

/** What a chapter is to tell: its aim and closing hook, which stand in its header, and the summary without other lines. */
export function chapterPlanText({ summary, purpose = "", hook = "" }: OutlineChapter): string {
  return [
    purpose.trim() && `- 目的：${purpose.trim()}`,
    hook.trim() && `- 钩子：${hook.trim()}`,
    splitChapterSummary(summary).prose.trim(),
  ]
    .filter(Boolean)
    .join("\n");
}

/** The same in one line, for lists: the summary, and what the chapter is for while it has none. "" for neither. */
export function planLine({ summary, purpose = "" }: Pick<OutlineChapter, "summary" | "purpose">): string {
  const aim = collapseBlanks(purpose);
  return collapseBlanks(splitChapterSummary(summary).prose) || (aim && `目的：${aim}`);
}

/** All that the outline says of a chapter, to look up whom and what it names: a clue may stand in its own lines alone. */
export function chapterPlanWords({ summary, purpose, hook }: OutlineChapter): string {
  return [purpose, hook, summary].filter(Boolean).join("\n");
}

export function renderVolumeNoteText(note?: VolumeNote): string {
  if (!note) return "";
  const labelled = (label: string, value = "") => value.trim() && `${label}：${value.trim()}`;
  return [
    labelled("本卷走向", note.brief),
    formatRhythmPhaseLine(note.phase ?? ""),
    labelled("原作剧情进度", note.canonProgress),
    note.inspiration.trim() && `作者为这一卷写下的灵感：\n${note.inspiration.trim()}`,
  ]
    .filter(Boolean)
    .join("\n\n");
}
