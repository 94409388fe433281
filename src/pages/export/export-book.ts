/** The book as the exports see it: what is written, under which headings, and how much of it is wanted. */
import type { Premise } from "../../../core/project/bible/premise.ts";
import { withoutHeadingIds } from "../../../core/project/outline/chapter-id.ts";
import { type Outline, outlineChapters } from "../../../core/project/outline/outline-model.ts";
import { normalizeNewlines } from "../../../core/text/lines.ts";
import { chapterWordCount } from "../../platform/book/chapter-cache.ts";
import { whileNothingMoves } from "../../platform/book/chapter-turns.ts";
import type { Project } from "../../platform/book/project.ts";
import { loadProject } from "../../platform/book/project-loader.ts";
import type { FileStore } from "../../platform/file-store.ts";
import { numberedChapters } from "../book-chapters.ts";
import { type ExportChapter, withoutRepeatedHeading } from "./chapter-text.ts";
import { UNTITLED } from "./export-names.ts";
import { exportableDocText } from "./setting-documents.ts";

export interface ExportBook {
  fs: FileStore;
  root: string;
  title: string;
  premise: Premise;
  outline: Outline;
  /** The written ones, in order. */
  chapters: ExportChapter[];
  plannedChapters: number;
  /** "" for a document that is still a template. */
  outlineMarkdown: string;
  characters: string;
  world: string;
  synopsisDoc: string;
}

export type ExportRange = "all" | "first3" | "first10k";

export const EXPORT_RANGE_LABELS: Readonly<Record<ExportRange, string>> = {
  all: "全书",
  first3: "前 3 章",
  first10k: "前 1 万字",
};

const FIRST_WORDS_RANGE_LIMIT = 10_000;

/** Fails when anything of the book can't be read: what leaves the device without one of its chapters looks whole. */
export async function loadExportBook(fs: FileStore, root: string): Promise<ExportBook> {
  const project = await loadProject(fs, root);
  const { outline, premise, rawDocs, meta } = project;
  return {
    fs,
    root,
    title: meta.title.trim() || root,
    premise,
    outline,
    chapters: await whileNothingMoves(project, () => writtenChapters(project)),
    plannedChapters: outlineChapters(outline).length,
    outlineMarkdown: exportableDocText(rawDocs.outline),
    characters: exportableDocText(rawDocs.characters),
    world: exportableDocText(rawDocs.world),
    synopsisDoc: exportableDocText(rawDocs.synopsis),
  };
}

async function writtenChapters(project: Project): Promise<ExportChapter[]> {
  const files = (await numberedChapters(project)).filter(({ content }) => content.trim() !== "");
  const written = new Set(files.map(({ index }) => index));
  // A volume's title stands above the first of its chapters that is written.
  const openings = project.outline.volumes.flatMap(({ title, chapters }) => {
    const first = chapters.find(({ index }) => written.has(index));
    return first ? [[first.index, title] as const] : [];
  });
  const volumes = new Map(openings);
  return files.map((file) => {
    const { index } = file;
    const volume = volumes.get(index)?.trim();
    // Many a book only numbers its chapters: what stands for a title on the desk is none for readers.
    const title = file.title.trim() === UNTITLED ? "" : file.title;
    // An id stands further down when the author has put something above it, or pasted another chapter's file in.
    const text = withoutHeadingIds(normalizeNewlines(file.content));
    const content = withoutRepeatedHeading({ index, title, content: text });
    return { index, title, content, words: chapterWordCount(project, file), ...(volume && { volume }) };
  });
}

/** Numbers without a text between the first and the last of these chapters. */
export function missingChapters(chapters: readonly ExportChapter[]): number[] {
  return chapters.flatMap(({ index }, at) => {
    const before = chapters[at - 1]?.index ?? index - 1;
    return Array.from({ length: Math.max(0, index - before - 1) }, (_, step) => before + 1 + step);
  });
}

/** The chapter that crosses the limit of words belongs to the range. */
export function selectExportRange(chapters: readonly ExportChapter[], range: ExportRange): ExportChapter[] {
  if (range === "all") return [...chapters];
  if (range === "first3") return chapters.slice(0, 3);
  let words = 0;
  const end = chapters.findIndex((chapter) => {
    words += chapter.words;
    return words >= FIRST_WORDS_RANGE_LIMIT;
  });
  return end < 0 ? [...chapters] : chapters.slice(0, end + 1);
}
