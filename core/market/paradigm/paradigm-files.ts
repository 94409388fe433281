/** The files of the pattern library, which all books share. */

import { readTextsOrEmpty, updateTextFile, writeTextFile } from "../../../src/platform/book/text-files.ts";
import { type FileStore, readTextForUpdate } from "../../../src/platform/file-store.ts";
import { GLOBAL_MATERIALS_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { mainGenre } from "../web-teardown/report-sections.ts";
import { savedReportGenre, savedReportTitle, TEARDOWN_REPORT_NAME_RE } from "../web-teardown/saved-report.ts";
import {
  emptyParadigmFile,
  PARADIGM_CATEGORIES,
  type ParadigmCategory,
  parseParadigmEntries,
} from "./paradigm-entries.ts";
import { type ParadigmExcerptOptions, renderParadigmReference } from "./paradigm-excerpt.ts";
import { type MergeCounts, mergeParadigmEntries } from "./paradigm-merge.ts";
import { extractParadigmEntries, type ParadigmCandidate } from "./paradigm-mining.ts";
import type { ParadigmFile } from "./paradigm-protocol.ts";

export const PARADIGM_DIR = joinPath(GLOBAL_MATERIALS_DIR, "范式库");

/** Fails for an id that names no category, which may come from a panel's message. */
function paradigmCategoryPath(id: string): string {
  const category = PARADIGM_CATEGORIES.find((known) => known.id === id);
  if (!category) throw new Error(`未知的范式库分类：${id}`);
  return joinPath(PARADIGM_DIR, `${category.title}.md`);
}

export function isParadigmCategory(id: unknown): id is ParadigmCategory {
  return PARADIGM_CATEGORIES.some((known) => known.id === id);
}

/** All categories in their order, to be edited. Fails while one can't be read: saving would replace it with what is shown. */
export function loadParadigmLibrary(fs: FileStore): Promise<ParadigmFile[]> {
  return Promise.all(
    PARADIGM_CATEGORIES.map(async ({ id, title }) => {
      const text = await readTextForUpdate(fs, paradigmCategoryPath(id));
      const entries = parseParadigmEntries(text, id);
      return { id, title, count: entries.length, crossBook: entries.filter(({ crossBook }) => crossBook).length, text };
    }),
  );
}

/** Never fails: a request does without the library. */
export async function paradigmReferenceSection(fs: FileStore, options: ParadigmExcerptOptions): Promise<string> {
  const ids = PARADIGM_CATEGORIES.map(({ id }) => id);
  const texts = await readTextsOrEmpty(fs, ids.map(paradigmCategoryPath));
  return renderParadigmReference(Object.fromEntries(ids.map((id, at) => [id, texts[at] ?? ""])), options);
}

export function writeParadigmCategory(fs: FileStore, id: ParadigmCategory, text: string): Promise<void> {
  return writeTextFile(fs, paradigmCategoryPath(id), text);
}

export function clearParadigmCategory(fs: FileStore, id: ParadigmCategory, date: string): Promise<void> {
  return writeParadigmCategory(fs, id, emptyParadigmFile(id, date));
}

/** Takes over what a report brings. `genre` is what the hot list says of the book; without it the report is asked. */
export function accumulateTeardownReport(
  fs: FileStore,
  report: { title: string; text: string; genre?: string | undefined; date: string },
): Promise<MergeCounts> {
  const { title, text, date } = report;
  const genre = mainGenre(report.genre ?? "") || savedReportGenre(text);
  return mergeReports(fs, [extractParadigmEntries({ title, text, genre })], date);
}

/** Merges all stored reports again: what has been deleted by hand comes back, and nothing else changes. */
export async function rebuildParadigmLibrary(fs: FileStore, date: string): Promise<MergeCounts & { reports: number }> {
  const entries = await fs.readDir(GLOBAL_MATERIALS_DIR).catch(() => []);
  const names = entries.flatMap(({ name, isDirectory }) =>
    !isDirectory && TEARDOWN_REPORT_NAME_RE.test(name) ? name : [],
  );
  const texts = await readTextsOrEmpty(
    fs,
    names.map((name) => joinPath(GLOBAL_MATERIALS_DIR, name)),
  );
  const reports = names.flatMap((name, at) => {
    const text = texts[at] ?? "";
    if (!text.trim()) return [];
    return [extractParadigmEntries({ title: savedReportTitle(name, text), text, genre: savedReportGenre(text) })];
  });
  return { reports: reports.length, ...(await mergeReports(fs, reports, date)) };
}

/** Each category is read and written once, however many reports there are, and left alone when nothing in it changes. */
async function mergeReports(
  fs: FileStore,
  reports: readonly (readonly ParadigmCandidate[])[],
  date: string,
): Promise<MergeCounts> {
  const total = { added: 0, upgraded: 0 };
  for (const { id } of PARADIGM_CATEGORIES) {
    const ideas = reports
      .map((report) => report.filter(({ category }) => category === id))
      .filter(({ length }) => length);
    if (ideas.length === 0) continue;
    await updateTextFile(fs, paradigmCategoryPath(id), (before) => {
      const { text, added, upgraded } = mergeParadigmEntries(before, id, ideas, date);
      total.added += added;
      total.upgraded += upgraded;
      return text;
    });
  }
  return total;
}
