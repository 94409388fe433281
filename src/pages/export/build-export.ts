/** Makes the file of a format and saves it. */
import { formatThousands } from "../../../core/text/number-format.ts";
import { streamProjectBackup } from "../../platform/zip/project-backup.ts";
import type { Bytes } from "../../platform/zip/zip-writer.ts";
import { type ExportChapter, totalWords } from "./chapter-text.ts";
import { buildDocx, buildDocxChapter } from "./docx/package.ts";
import { buildEpub } from "./epub/package.ts";
import { type ExportBook, type ExportRange, selectExportRange } from "./export-book.ts";
import { type SavedExport, saveExportFile } from "./export-file.ts";
import { type ExportFormatId, exportFormatById } from "./export-formats.ts";
import { chapterExportFileName, chapterNumberWidth, sanitizeFileStem } from "./export-names.ts";
import { encodeUtf8, renderMarkdownBook, renderTxtBook, renderTxtChapter } from "./plain-text.ts";
import { buildSubmissionPackage } from "./submission/package.ts";
import { concatBytes, zipEntries } from "./zip-entries.ts";

export interface ExportOptions {
  range?: ExportRange;
  /** Blank: the book's title. */
  fileStem?: string;
  /** Of the submission package. */
  synopsis?: string;
  tags?: readonly string[];
}

interface ExportOutput {
  filename: string;
  /** The file's bytes, in order. */
  parts: Bytes[];
}

const MEGABYTE = 1_048_576;

export const NOTHING_WRITTEN = "这本书还没有已成章的正文：先写一章，或至少生成一次正文再导出。";

/** Fails for a range without a written chapter. */
export async function buildExport(
  book: ExportBook,
  id: Exclude<ExportFormatId, "backup">,
  options: ExportOptions = {},
  now = new Date(),
): Promise<ExportOutput> {
  const { title, premise } = book;
  const stem = fileStem(book, options);
  const chapters = selectExportRange(book.chapters, options.range ?? "all");
  if (chapters.length === 0) throw new Error(NOTHING_WRITTEN);
  const width = chapterNumberWidth(book.chapters);
  /** One file for each chapter, together in a folder. */
  const eachChapter = (name: string, extension: string, build: (chapter: ExportChapter) => Bytes): ExportOutput => {
    const folder = `${stem}-${name}`;
    const entries = chapters.map((chapter) => ({
      name: `${folder}/${chapterExportFileName(chapter.index, chapter.title, extension, width)}`,
      data: build(chapter),
      mtime: now,
    }));
    return { filename: `${folder}.zip`, parts: zipEntries(entries) };
  };

  switch (id) {
    case "txt-book":
      return { filename: `${stem}.txt`, parts: [encodeUtf8(renderTxtBook(title, chapters), { bom: true })] };
    case "markdown":
      return { filename: `${stem}.md`, parts: [encodeUtf8(renderMarkdownBook(title, chapters))] };
    case "docx-book": {
      const infoLines = [`共 ${chapters.length} 章 · 约 ${formatThousands(totalWords(chapters))} 字`];
      const parts = buildDocx({ title, subtitle: premise.genre.trim(), infoLines, chapters, now });
      return { filename: `${stem}.docx`, parts };
    }
    case "epub":
      return { filename: `${stem}.epub`, parts: buildEpub({ title, subtitle: premise.summary, chapters, now }) };
    case "docx-chapters":
      return eachChapter("Word分章", "docx", (chapter) => concatBytes(buildDocxChapter(title, chapter, now)));
    case "txt-chapters":
      return eachChapter("TXT分章", "txt", (chapter) => encodeUtf8(renderTxtChapter(chapter), { bom: true }));
    case "submission": {
      const { synopsis, tags } = options;
      const folder = `${stem}-投稿包`;
      const parts = await buildSubmissionPackage(book, { folder, samples: chapters, synopsis, tags, now });
      return { filename: `${folder}.zip`, parts };
    }
  }
}

function fileStem({ title }: ExportBook, options: ExportOptions): string {
  return sanitizeFileStem(options.fileStem?.trim() || title);
}

/** Says what is going on, and gives the page time to show it. */
type Report = (message: string) => Promise<void>;

/** Nothing when the author has cancelled it, which he can while a backup is written. */
export async function runExport(
  book: ExportBook,
  id: ExportFormatId,
  options: ExportOptions,
  report: Report,
  signal: AbortSignal,
): Promise<SavedExport | undefined> {
  if (id === "backup") return backUp(book, `${fileStem(book, options)}.zip`, report, signal);
  await report("正在整理章节…");
  const { filename, parts } = await buildExport(book, id, options);
  await report(`正在保存 ${filename}…`);
  return saveExportFile(filename, exportFormatById(id).mime, (write) => write(parts));
}

/** Written while it is read: with all its versions, a long book takes more memory than a phone has. */
async function backUp(
  { fs, root }: ExportBook,
  name: string,
  report: Report,
  signal: AbortSignal,
): Promise<SavedExport | undefined> {
  const saving = `正在保存 ${name}…`;
  await report(saving);
  let bytes = 0;
  let megabytes = 0;
  try {
    return await saveExportFile(name, exportFormatById("backup").mime, async (write) => {
      await streamProjectBackup(fs, root, async (chunks) => {
        signal.throwIfAborted();
        await write(chunks);
        for (const { length } of chunks) bytes += length;
        if (bytes < (megabytes + 1) * MEGABYTE) return;
        megabytes = Math.floor(bytes / MEGABYTE);
        // Waiting for the page each time would take longer than the writing.
        void report(`${saving}已写入 ${megabytes} MB`);
      });
      signal.throwIfAborted();
    });
  } catch (error) {
    if (signal.aborted) return undefined;
    throw error;
  }
}
