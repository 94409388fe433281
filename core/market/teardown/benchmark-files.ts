/** The files of a benchmark book: its chapters, and what has been found out about it. */

import { benchmarkDir } from "../../../src/platform/book/benchmark-books.ts";
import type { BookFolder } from "../../../src/platform/book/project.ts";
import { readTextsSettled } from "../../../src/platform/book/read-cache.ts";
import { readTextsOrEmpty, writeTextFile } from "../../../src/platform/book/text-files.ts";
import { type FileStore, isMissingFolderError } from "../../../src/platform/file-store.ts";
import {
  BENCHMARKS_DIR,
  CHAPTER_NOTES_FILE,
  SAMPLE_PICKS_FILE,
  TEARDOWN_PREVIEW_FILE,
  TEARDOWN_REPORT_FILE,
} from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { parseTeardownPreview, type TeardownPreview } from "../../project/review/teardown-preview.ts";
import { type BenchmarkChapter, parseBenchmarkChapters } from "./benchmark-chapters.ts";
import { parseSamplePicks, type SamplePicks } from "./sample-plan.ts";

const CHAPTERS_FOLDER = "chapters";

/** What earlier teardowns have left; a file that can't be read counts as empty. */
export interface BenchmarkState {
  /**
   * The four texts may be blank or missing without an error, so test them with trim() before you
   * take a stage as done.
   */
  report: string;
  previewMarkdown: string;
  preview: TeardownPreview | undefined;
  notes: string;
  plan: SamplePicks | undefined;
}

/** Paths below the folder of the chapters. */
export async function listChapterPaths(book: BookFolder, name: string): Promise<string[]> {
  // The empty start folder makes the paths relative, which is what the parser needs to tell
  // volumes from file names.
  return listMarkdown(book.fs, joinPath(benchmarkDir(book, name), CHAPTERS_FOLDER), "");
}

async function listMarkdown(fs: FileStore, root: string, folder: string): Promise<string[]> {
  const entries = await fs.readDir(joinPath(root, folder)).catch((error: unknown) => {
    // A missing folder means a book without chapters. Any other failure must throw, or an
    // unreadable folder would pass for a shorter book.
    if (isMissingFolderError(error)) return [];
    throw new Error("对标书的章节读不出来，请重试。", { cause: error });
  });
  const paths = await Promise.all(
    entries.map(({ name, isDirectory }) => {
      // Joined by hand with "/", because the parser splits on it: "第2卷" and "010.md" become
      // "第2卷/010.md", whose volume is "第2卷".
      const path = folder ? `${folder}/${name}` : name;
      if (isDirectory) return listMarkdown(fs, root, path);
      return name.endsWith(".md") ? [path] : [];
    }),
  );
  // Entries stand as the folder gave them; the reading order comes later, when
  // parseBenchmarkChapters sorts the paths.
  return paths.flat();
}

/** The whole book, read past the cache: it would keep a second copy of it. Fails when a chapter can't be read. */
export async function readBenchmarkChapters(book: BookFolder, name: string): Promise<BenchmarkChapter[]> {
  const root = joinPath(benchmarkDir(book, name), CHAPTERS_FOLDER);
  const paths = await listChapterPaths(book, name);
  const texts = await readTextsSettled(
    book.fs,
    paths.map((path) => joinPath(root, path)),
  );
  // Results match the paths by position. One rejected text fails the whole book: leaving it out
  // would move the index of the chapters after it and change the total that a saved plan is
  // compared with.
  const files = texts.map((text, at) => {
    if (text.status === "rejected") throw new Error("对标书的章节读不出来，请重试。", { cause: text.reason });
    return { path: paths[at] ?? "", text: text.value };
  });
  return parseBenchmarkChapters(files);
}

export async function readBenchmarkState(book: BookFolder, name: string): Promise<BenchmarkState> {
  const folder = benchmarkDir(book, name);
  const files = [TEARDOWN_REPORT_FILE, TEARDOWN_PREVIEW_FILE, CHAPTER_NOTES_FILE, SAMPLE_PICKS_FILE];
  // The names on the left follow the order of the files above, so change both together.
  const [report = "", previewMarkdown = "", notes = "", plan = ""] = await readTextsOrEmpty(
    book.fs,
    files.map((file) => joinPath(folder, file)),
  );
  // A blank preview stays undefined and isn't parsed. The raw Markdown is kept beside the parsed
  // form, because the status label and the full report work from the text.
  return {
    report,
    previewMarkdown,
    preview: previewMarkdown.trim() ? parseTeardownPreview(previewMarkdown) : undefined,
    notes,
    plan: parseSamplePicks(plan),
  };
}

/** Answers the path as the author sees it, from the book's folder on. */
export async function writeBenchmarkFile(book: BookFolder, name: string, file: string, text: string): Promise<string> {
  // Writing goes through the book's real folder, while the answer is the shorter path for
  // messages.
  await writeTextFile(book.fs, joinPath(benchmarkDir(book, name), file), text);
  return benchmarkFilePath(name, file);
}

export function benchmarkFilePath(name: string, file: string): string {
  return joinPath(BENCHMARKS_DIR, name, file);
}

/**
 * The furthest stage wins: report, then preview, then notes. A report with notes but no preview
 * reads "已有报告", and files that hold nothing but white space count as absent.
 */
export function benchmarkStatusLabel({ report, previewMarkdown, notes }: BenchmarkState): string {
  if (report.trim()) return previewMarkdown.trim() ? "已有报告+预览" : "已有报告";
  if (previewMarkdown.trim()) return "已有快速预览";
  return notes.trim() ? "已有逐章速记" : "未拆";
}
