/** Series templates on the device: saved from one book, compared with and copied into others. */

import { writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import { materialFacts } from "../../../src/platform/book/materials.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath, writeProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { loadProjectAt } from "../../../src/platform/book/project-loader.ts";
import { type CachedText, readCachedTexts, writeTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { type FileStore, readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { GLOBAL_MATERIALS_DIR } from "../../../src/platform/project-layout.ts";
import { childPath } from "../../../src/platform/store-paths.ts";
import { compareChinese } from "../../text/collation.ts";
import { normalizeNewlines } from "../../text/lines.ts";
import { countWords } from "../../text/word-count.ts";
import { withDeathsBeforeBook } from "../bible/entities.ts";
import { charactersTemplate, worldTemplate } from "../bible/new-book-documents.ts";
import { writeLedgerSnapshot } from "../ledgers/ledger-tracking-file.ts";
import {
  ALL_REMOVED,
  remapEntityChapters,
  remapForeshadowChapters,
  remapTimelineChapters,
} from "../restructure/ledger-remap.ts";
import {
  normalizeSeriesTemplateName,
  parseSeriesTemplate,
  renderSeriesTemplate,
  SERIES_DOC_KINDS,
  SERIES_DOC_LABELS,
  SERIES_FILE_PREFIX,
  type SeriesDocKind,
  type SeriesDocs,
  seriesTemplateNameFromFile,
} from "./series-template.ts";

const CHAPTER_REMAPS: { [Kind in SeriesDocKind]?: typeof remapTimelineChapters } = {
  entities: remapEntityChapters,
  timeline: remapTimelineChapters,
  foreshadowing: remapForeshadowChapters,
};

export interface SeriesTemplateInfo {
  name: string;
  words: number;
  /** 0 where the store can't tell. */
  mtime: number;
}

/** Whether a book has something of its own in a document. */
export interface SeriesDocStatus {
  kind: SeriesDocKind;
  label: string;
  words: number;
  /** More than what every new book starts with. */
  filled: boolean;
}

export interface SeriesDocComparison {
  kind: SeriesDocKind;
  label: string;
  hasProject: boolean;
  hasSeries: boolean;
  projectWords: number;
  seriesWords: number;
  same: boolean;
}

function seriesTemplatePath(name: string): string {
  return childPath(GLOBAL_MATERIALS_DIR, `${SERIES_FILE_PREFIX}${name}.md`);
}

/** By name; none when the folder can't be read. */
export async function listSeriesTemplates(fs: FileStore): Promise<SeriesTemplateInfo[]> {
  const entries = await fs.readDir(GLOBAL_MATERIALS_DIR).catch(() => []);
  const files = entries.flatMap(({ name: fileName, isDirectory, mtime }) => {
    const name = isDirectory ? undefined : seriesTemplateNameFromFile(fileName);
    return name ? [{ name, path: childPath(GLOBAL_MATERIALS_DIR, fileName), mtime }] : [];
  });
  const texts = await readCachedTexts(fs, files);
  return files
    .map(({ name, mtime = 0 }, at) => ({ name, words: materialFacts(texts[at] as CachedText).words, mtime }))
    .filter(({ words }) => words > 0)
    .sort((a, b) => compareChinese(a.name, b.name));
}

export async function seriesDocStatus(ctx: ProjectContext, root: string): Promise<SeriesDocStatus[]> {
  const docs = await readSeriesDocs(await loadProjectAt(ctx, root));
  const untouched: SeriesDocs = { world: worldTemplate(), characters: charactersTemplate() };
  return SERIES_DOC_KINDS.map((kind) => {
    const text = docs[kind].trim();
    const filled = text !== "" && text !== untouched[kind]?.trim();
    return { kind, label: SERIES_DOC_LABELS[kind], words: countWords(text), filled };
  });
}

/** Saves documents of a book as a template and returns its path; asks before it replaces one. */
export async function saveSeriesTemplate(
  ctx: ProjectContext,
  root: string,
  name: string,
  kinds: readonly SeriesDocKind[],
): Promise<string> {
  const { fs, interaction } = ctx.adapter;
  const templateName = normalizeSeriesTemplateName(name);
  if (kinds.length === 0) throw new Error("没有选择要存入的设定文档。");
  const docs = await readSeriesDocs(await loadProjectAt(ctx, root));
  const chosen = Object.fromEntries(kinds.map((kind) => [kind, docs[kind]])) as SeriesDocs;
  if (kinds.every((kind) => docs[kind].trim() === "")) throw new Error("所选文档都还没有内容，先把设定填一填再存。");

  const path = seriesTemplatePath(templateName);
  if ((await readTextForUpdate(fs, path)) !== "") {
    const question = `系列模板《${templateName}》已存在，覆盖重写？（系列模板是单向带入的，覆盖不影响任何一本书）`;
    const answer = await interaction.confirm(question, ["覆盖重写", "取消"]);
    if (answer !== "覆盖重写") throw new Error("已取消，未写入。");
  }
  await writeTextFile(fs, path, renderSeriesTemplate(chosen));
  return path;
}

/**
 * Replaces the book's documents by those that the template has; returns the kinds written. In a book that has yet to be
 * written, the chapter numbers in them would speak of its own chapters, and are left out.
 */
export async function importSeriesTemplate(
  ctx: ProjectContext,
  root: string,
  name: string,
  kinds: readonly SeriesDocKind[] = SERIES_DOC_KINDS,
): Promise<SeriesDocKind[]> {
  const docs = parseSeriesTemplate(await readTemplate(ctx.adapter.fs, name));
  const project = await loadProjectAt(ctx, root);
  const isBegun = (await writtenChapterIndexes(project, { strict: true })).size > 0;
  const written: SeriesDocKind[] = [];
  try {
    for (const kind of SERIES_DOC_KINDS) {
      const saved = docs[kind];
      if (!saved || !kinds.includes(kind)) continue;
      const text = isBegun ? saved : withoutChapterNumbers(kind, saved);
      await writeProjectDoc(project, kind, text);
      if (kind === "foreshadowing") await writeLedgerSnapshot(project, { ledgerText: text });
      written.push(kind);
    }
  } finally {
    if (written.length > 0) notifyProjectChanged();
  }
  return written;
}

function withoutChapterNumbers(kind: SeriesDocKind, text: string): string {
  const remap = CHAPTER_REMAPS[kind];
  const unnumbered = remap?.(text, ALL_REMOVED).text ?? text;
  return kind === "entities" ? withDeathsBeforeBook(unnumbered) : unnumbered;
}

async function readTemplate(fs: FileStore, name: string): Promise<string> {
  try {
    return await fs.readFile(seriesTemplatePath(name));
  } catch (cause) {
    throw new Error(`系列模板《${name}》读不出来，可能已被删除。`, { cause });
  }
}

export async function compareSeriesTemplate(
  ctx: ProjectContext,
  root: string,
  name: string,
): Promise<SeriesDocComparison[]> {
  const series = parseSeriesTemplate(await readTextForUpdate(ctx.adapter.fs, seriesTemplatePath(name)));
  const docs = await readSeriesDocs(await loadProjectAt(ctx, root));
  return SERIES_DOC_KINDS.map((kind) => {
    const ofBook = docs[kind].trimEnd();
    const ofSeries = series[kind]?.trimEnd() ?? "";
    return {
      kind,
      label: SERIES_DOC_LABELS[kind],
      hasProject: ofBook !== "",
      hasSeries: ofSeries !== "",
      projectWords: countWords(ofBook),
      seriesWords: countWords(ofSeries),
      same: ofBook !== "" && ofBook === ofSeries,
    };
  });
}

/**
 * With the line endings that a template has, or equal texts would seem to differ. One that can't be read fails the call:
 * it must not pass for an empty one.
 */
async function readSeriesDocs(project: Project): Promise<Record<SeriesDocKind, string>> {
  const read = async (kind: SeriesDocKind) => {
    return [kind, normalizeNewlines(await readTextForUpdate(project.fs, docPath(project, kind)))];
  };
  return Object.fromEntries(await Promise.all(SERIES_DOC_KINDS.map(read)));
}
