/** Reads "outline.md" into the `Outline` record and writes a whole new document from one. */
import { splitLines } from "../../text/lines.ts";
import { joinLines } from "../../text/one-line.ts";
import { formatFidelityLines, splitChapterFidelity } from "./chapter-header.ts";
import { readHeadingChapterId, withHeadingChapterId } from "./chapter-id.ts";
import { chapterTitleOf, freeTextLines, numberedTitle, readHeading } from "./outline-headings.ts";
import { type Outline, type OutlineChapter, type OutlineVolume, withoutPlaceholder } from "./outline-model.ts";
import { formatVolumeNote, isEmptyVolumeNote, parseVolumeNote } from "./volume-note.ts";

/** The volume of chapters that stand before any volume heading. */
export const IMPLICIT_VOLUME_TITLE = "正文";

/**
 * Never fails: lines that fit no rule are summary or note lines, or stand before the first heading and are dropped. In a reply
 * a number may be all that tells which chapter is meant: `keepsNumbers` leaves it before the title. With `isLeveled` the "## "
 * headings are volumes even where no chapter stands below them.
 */
export function parseOutline(text: string, { keepsNumbers = false, isLeveled = false } = {}): Outline {
  const lines = splitLines(text);
  const outline: Outline = { title: "", volumes: [] };
  // Without any "### " heading the outline is flat, and its "## " headings are the chapters.
  const chapterLevel = isLeveled || lines.some((line) => readHeading(line)?.level === 3) ? 3 : 2;
  let volume: OutlineVolume | undefined;
  let chapter: OutlineChapter | undefined;
  /** The lines under the last heading: a chapter's body or a volume's note. */
  let pending: string[] = [];
  let count = 0;
  /** A copied heading brings its chapter's id along; the text belongs to the first that bears it. */
  const ids = new Set<string>();

  const close = () => {
    if (chapter) {
      const { body, ...header } = splitChapterFidelity(pending);
      const written = body.join("\n").trim();
      // By that line alone a new book is known.
      Object.assign(chapter, header, { summary: withoutPlaceholder(written) || written });
    } else if (volume) {
      const note = parseVolumeNote(pending, { labelsOnly: true });
      if (!isEmptyVolumeNote(note)) volume.note = note;
    }
    chapter = undefined;
    pending = [];
  };

  for (const line of lines) {
    const heading = readHeading(line);
    if (!heading) {
      pending.push(line);
    } else if (heading.level === 1) {
      outline.title = heading.text;
    } else if (heading.level === chapterLevel) {
      close();
      if (!volume) {
        volume = { title: IMPLICIT_VOLUME_TITLE, chapters: [] };
        outline.volumes.push(volume);
      }
      const { text: title, id } = readHeadingChapterId(heading.text);
      count += 1;
      chapter = {
        index: count,
        title: keepsNumbers ? title : chapterTitleOf(title),
        summary: "",
        ...(id && !ids.has(id) && { id }),
      };
      if (id) ids.add(id);
      volume.chapters.push(chapter);
    } else {
      close();
      volume = { title: heading.text, chapters: [] };
      outline.volumes.push(volume);
    }
  }
  close();
  return outline;
}

/** For a new file; "" for an outline with neither title nor volumes. `reviseOutline` writes into one that is there. */
export function serializeOutline(outline: Outline): string {
  const lines: string[] = [];
  if (outline.title) lines.push(`# ${joinLines(outline.title)}`, "");
  for (const volume of outline.volumes) {
    lines.push(`## ${joinLines(volume.title)}`, "");
    if (volume.note && !isEmptyVolumeNote(volume.note)) lines.push(...formatVolumeNote(volume.note), "");
    for (const chapter of volume.chapters) {
      const heading = `### ${numberedTitle(chapter.index, joinLines(chapter.title))}`;
      lines.push(chapter.id ? withHeadingChapterId(heading, chapter.id) : heading, "");
      const header = formatFidelityLines(chapter);
      if (header.length) lines.push(...header, "");
      if (chapter.summary) lines.push(...freeTextLines(chapter.summary), "");
    }
  }
  return lines.join("\n");
}
