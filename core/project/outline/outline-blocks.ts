/**
 * The outline file as blocks of lines. Every line keeps its place, so that a change of structure rewrites only the
 * headings it must and leaves the author's own lines as they were.
 */
import { detectLineEnding, splitLines } from "../../text/lines.ts";
import { splitChapterFidelity } from "./chapter-header.ts";
import { readHeadingChapterId, withHeadingChapterId } from "./chapter-id.ts";
import { chapterTitleOf, freeTextLines, numberedTitle, readHeading } from "./outline-headings.ts";
import { type OutlineChapter, outlineChapters, withoutPlaceholder } from "./outline-model.ts";

/** One chapter: its heading line and the lines up to the next heading. */
export interface ChapterBlock {
  kind: "chapter";
  /** "" when the heading has no marker; may be an id that `isChapterId` refuses. */
  id: string;
  /** 3 for a "### " heading, 2 for a "## " heading read as a chapter. */
  level: 2 | 3;
  title: string;
  /** The line as read; "" has it built anew when written. */
  heading: string;
  body: string[];
}

export interface VolumeBlock {
  /** The line as read; "" for the volume of chapters that stand before any volume heading. */
  heading: string;
  /** The lines up to the first chapter: the volume's note. */
  intro: string[];
  chapters: ChapterBlock[];
}

export interface OutlineBlocks {
  /** The byte-order mark, when the file has one. */
  bom: string;
  eol: "\n" | "\r\n";
  finalNewline: boolean;
  /** The lines before the first volume or chapter heading. */
  head: string[];
  volumes: VolumeBlock[];
  /** No "### " heading anywhere: readable, but too flat for a change of structure. */
  degraded: boolean;
}

/** One chapter in reading order. */
export interface ChapterRef {
  block: ChapterBlock;
  volumeIndex: number;
  /** From 0, across all volumes. */
  position: number;
}

export interface ChapterLocation extends ChapterRef {
  volume: VolumeBlock;
  indexInVolume: number;
}

export interface ChapterListEntry {
  /** From 1, in reading order. */
  index: number;
  title: string;
  id: string;
}

export function parseOutlineBlocks(text: string): OutlineBlocks {
  const bom = text.startsWith("\uFEFF") ? "\uFEFF" : "";
  const lines = splitLines(text.slice(bom.length));
  const finalNewline = lines.length > 1 && lines.at(-1) === "";
  if (finalNewline || text.length === bom.length) lines.pop();
  const headings = lines.map((line) => readHeading(line));
  const degraded = !headings.some((heading) => heading?.level === 3);
  const chapterLevel = degraded ? 2 : 3;

  const head: string[] = [];
  const volumes: VolumeBlock[] = [];
  /** Where lines that are no heading go. */
  let target = head;
  for (const [position, line] of lines.entries()) {
    const heading = headings[position];
    if (heading?.level === chapterLevel) {
      const volume = volumes.at(-1) ?? { heading: "", intro: [], chapters: [] };
      if (!volumes.length) volumes.push(volume);
      const { text: title, id } = readHeadingChapterId(heading.text);
      const body: string[] = [];
      volume.chapters.push({
        kind: "chapter",
        id,
        level: chapterLevel,
        title: chapterTitleOf(title),
        heading: line,
        body,
      });
      target = body;
    } else if (heading?.level === 2) {
      const intro: string[] = [];
      volumes.push({ heading: line, intro, chapters: [] });
      target = intro;
    } else {
      target.push(line);
    }
  }
  return { bom, eol: detectLineEnding(text), finalNewline, head, volumes, degraded };
}

/** Renumbers the chapter headings by position; every other line is written back as it stands. */
export function serializeOutlineBlocks(blocks: OutlineBlocks): string {
  const lines = [...blocks.head];
  const separate = () => {
    if (!blocks.degraded && lines.at(-1)?.trim()) lines.push("");
  };
  let count = 0;
  for (const [position, volume] of blocks.volumes.entries()) {
    if (volume.heading || position > 0) separate();
    if (volume.heading) lines.push(volume.heading);
    for (const line of volume.intro) lines.push(line);
    for (const chapter of volume.chapters) {
      count += 1;
      separate();
      if (!blocks.degraded) chapter.heading = chapterHeadingFor(chapter, count);
      lines.push(chapter.heading);
      for (const line of chapter.body) lines.push(line);
    }
  }
  const text = lines.join(blocks.eol);
  return blocks.bom + text + (blocks.finalNewline && text ? blocks.eol : "");
}

/** A heading that already says the right number and id stays as the author wrote it. */
function chapterHeadingFor(chapter: ChapterBlock, index: number): string {
  const { text, id } = readHeadingChapterId(chapter.heading);
  const number = `第${index}章`;
  const written = readHeading(text)?.text ?? "";
  const isNumbered = written.startsWith(number) && /^(?:$|[\s：:、·.．])/.test(written.slice(number.length));
  if (id && id === chapter.id && isNumbered) return chapter.heading;
  const heading = `${"#".repeat(chapter.level)} ${numberedTitle(index, chapter.title)}`;
  return chapter.id ? withHeadingChapterId(heading, chapter.id) : heading;
}

export function flattenChapterBlocks(blocks: OutlineBlocks): ChapterRef[] {
  let position = 0;
  return blocks.volumes.flatMap((volume, volumeIndex) =>
    volume.chapters.map((block) => ({ block, volumeIndex, position: position++ })),
  );
}

/** One id per chapter, "" where a chapter has none. */
export function chapterIdsInOrder(blocks: OutlineBlocks): string[] {
  return outlineChapters(blocks).map(({ id }) => id);
}

export function chapterIndexList(blocks: OutlineBlocks): ChapterListEntry[] {
  return flattenChapterBlocks(blocks).map(({ block, position }) => ({
    index: position + 1,
    title: block.title,
    id: block.id,
  }));
}

/** The same with what is planned for each. */
export function plannedChapters(blocks: OutlineBlocks): (OutlineChapter & ChapterListEntry)[] {
  return outlineChapters(blocks).map((block, at) => readChapter(block, at + 1));
}

export function readChapter({ title, id, body }: ChapterBlock, index = 0): OutlineChapter & ChapterListEntry {
  const { body: lines, ...header } = splitChapterFidelity(body);
  return { index, title, id, ...header, summary: withoutPlaceholder(lines.join("\n")) };
}

export function chapterNotFound(id: string): Error {
  return new Error(`大纲里找不到章节 ${id}，请刷新后重试`);
}

export function locateChapterBlock(blocks: OutlineBlocks, id: string): ChapterLocation {
  const ref = id ? flattenChapterBlocks(blocks).find(({ block }) => block.id === id) : undefined;
  if (!ref) throw chapterNotFound(id);
  const volume = volumeBlockAt(blocks, ref.volumeIndex);
  return { ...ref, volume, indexInVolume: volume.chapters.indexOf(ref.block) };
}

export function volumeBlockAt(blocks: OutlineBlocks, volumeIndex: number): VolumeBlock {
  const volume = blocks.volumes[volumeIndex];
  if (!volume) throw new Error("目标卷不存在，请刷新后重试");
  return volume;
}

/** The volume's title as it stands in the file; "" for a volume without a heading. */
export function volumeBlockTitle(volume: VolumeBlock | undefined): string {
  return readHeading(volume?.heading ?? "")?.text ?? "";
}

/**
 * For callers that write into a chapter they read earlier: by its id wherever it stands now, without one only where
 * its title still stands at that position.
 */
export function findChapterBlock(
  blocks: OutlineBlocks,
  chapter: { id?: string; index: number; title: string },
): ChapterBlock | undefined {
  const chapters = outlineChapters(blocks);
  const byId = chapter.id ? chapters.find((block) => block.id === chapter.id) : undefined;
  const atIndex = chapters[chapter.index - 1];
  return byId ?? (atIndex?.title === chapter.title ? atIndex : undefined);
}

export function newChapterBlock(title: string, id: string, summary = "", level: 2 | 3 = 3): ChapterBlock {
  const body = summary ? ["", ...freeTextLines(summary), ""] : [""];
  return { kind: "chapter", id, level, title, heading: "", body };
}
