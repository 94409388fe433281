/**
 * Writes a new version of the outline into the file that is there. What says the same as before keeps the lines in which
 * the author wrote it, and his notes stay: above the first volume, below any volume's heading, and in every chapter that
 * has not changed.
 */
import { joinLines } from "../../text/one-line.ts";
import { formatFidelityLines, replaceChapterSummary, splitChapterFidelity } from "./chapter-header.ts";
import {
  type ChapterBlock,
  newChapterBlock,
  type OutlineBlocks,
  type VolumeBlock,
  volumeBlockTitle,
} from "./outline-blocks.ts";
import { IMPLICIT_VOLUME_TITLE } from "./outline-document.ts";
import { readHeading, trimBlankLines } from "./outline-headings.ts";
import {
  type Outline,
  type OutlineChapter,
  type OutlineVolume,
  outlineChapters,
  type VolumeNote,
} from "./outline-model.ts";
import { emptyVolumeNote, formatVolumeNote, isEmptyVolumeNote, parseVolumeNote } from "./volume-note.ts";

/** Finds chapters by their ids, and volumes by their titles or, under a new one, by most of their chapters. */
export function reviseOutline(current: OutlineBlocks, { title, volumes }: Outline): OutlineBlocks {
  // The "## " headings of a flat outline are chapters, and none of them can be told from a volume.
  const old = current.degraded ? [] : [...current.volumes];
  const chapters = new Map(outlineChapters({ volumes: old }).map((chapter) => [chapter.id, chapter]));
  const titles = new Set(volumes.map((volume) => volume.title));
  const isRenamed = (block: VolumeBlock, volume: OutlineVolume) => {
    const ids = new Set(volume.chapters.map(({ id }) => id));
    return (
      !titles.has(titleOf(block)) && block.chapters.filter(({ id }) => ids.has(id)).length > block.chapters.length / 2
    );
  };
  const hasTitle = current.head.some((line) => readHeading(line)?.level === 1);
  return {
    ...current,
    degraded: false,
    finalNewline: true,
    head: hasTitle || !title ? current.head : [`# ${joinLines(title)}`, "", ...trimBlankLines(current.head)],
    volumes: volumes.map((volume, position) => {
      const own = old.findIndex((block) => titleOf(block) === volume.title);
      const at = own < 0 ? old.findIndex((block) => isRenamed(block, volume)) : own;
      const [before] = at < 0 ? [] : old.splice(at, 1);
      const intro = revisedIntro(before?.intro ?? [], volume.note);
      // Chapters above any heading belong to no volume, and only the first can do without one.
      const isKept = own >= 0 && before && (before.heading || (position === 0 && intro.length === 0));
      return {
        heading: isKept ? before.heading : `## ${joinLines(volume.title)}`,
        intro,
        chapters: volume.chapters.map((chapter) => revisedBlock(chapters.get(chapter.id ?? ""), chapter)),
      };
    }),
  };
}

function titleOf(volume: VolumeBlock): string {
  return volumeBlockTitle(volume) || IMPLICIT_VOLUME_TITLE;
}

function revisedIntro(intro: string[], note: VolumeNote = emptyVolumeNote()): string[] {
  const before = parseVolumeNote(intro);
  const revised = { ...note, free: before.free };
  if (formatVolumeNote(before).join("\n") === formatVolumeNote(revised).join("\n")) return intro;
  return isEmptyVolumeNote(revised) ? [] : ["", ...formatVolumeNote(revised)];
}

/** `old` is the chapter as it stands in the file; undefined for a new one. */
export function revisedBlock(old: ChapterBlock | undefined, chapter: Omit<OutlineChapter, "index">): ChapterBlock {
  const title = joinLines(chapter.title);
  const block = old?.title === title ? old : newChapterBlock(title, chapter.id ?? "");
  // "# 附录" within a chapter is the author's, but no part of the summary that the plan was read from.
  const read = old?.body.filter((line) => readHeading(line)?.level !== 1) ?? [];
  const { body: summary, ...header } = splitChapterFidelity(read);
  const written = formatFidelityLines(header);
  const planned = formatFidelityLines(chapter);
  const isSamePlan = old !== undefined && written.join("\n") === planned.join("\n");
  if (isSamePlan && summary.join("\n").trim() === chapter.summary.trim()) return { ...block, body: old.body };
  const lines = trimBlankLines(
    replaceChapterSummary(isSamePlan && block === old ? old.body : planned, chapter.summary),
  );
  return { ...block, body: lines.length > 0 ? ["", ...lines] : [] };
}
