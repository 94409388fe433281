/** The author's materials: notes of the book, notes shared by all books, and what was found out about benchmark books. */
import { compareChinese } from "../../../core/text/collation.ts";
import { splitLines } from "../../../core/text/lines.ts";
import { collapseBlanks } from "../../../core/text/one-line.ts";
import { countWords, truncateWithEllipsis } from "../../../core/text/word-count.ts";
import type { DirEntry, FileStore } from "../file-store.ts";
import type { ProjectContext } from "../platform-adapter.ts";
import {
  GLOBAL_MATERIALS_DIR,
  MATERIALS_DIR,
  TEARDOWN_PREVIEW_FILE,
  TEARDOWN_REPORT_FILE,
  TEMPLATES_DIR,
} from "../project-layout.ts";
import { childPath, joinPath } from "../store-paths.ts";
import { readStoredList, writeStoredList } from "../stored-collections.ts";
import { benchmarkDir, listBenchmarkBooks } from "./benchmark-books.ts";
import type { BookFolder } from "./project.ts";
import type { ListedFile } from "./read-cache.ts";
import { type CachedText, pruneTextCache, readCachedTexts } from "./text-files.ts";

/** What a material's text says about it. */
interface MaterialFacts {
  /** Its first line of content, shortened. */
  summary: string;
  words: number;
  category: string;
  /** Phrases of a chapter's title and summary that bring the material into its prompt. */
  triggers: string[];
}

export interface MaterialItem extends MaterialFacts {
  /** The file name with ".md", or the title of a benchmark document. */
  name: string;
  /** 0 where the store can't tell. */
  mtime: number;
  text: string;
  /** Shared by all books. */
  scope?: "global";
  /** The benchmark book that this document is about. */
  benchmark?: string;
  /** Its file, when it isn't the full report. */
  benchmarkDoc?: string;
  readOnly?: boolean;
  overridesGlobal?: boolean;
  overriddenByProject?: boolean;
}

const DISABLED_MATERIALS_KEY = "materials.injectionDisabled";
const SUMMARY_LENGTH = 60;
const HEADER_LINE_RE = /^(触发词|分类)[：:](.*)$/s;

/** Counting and reading again for every view would cost more than the listing: materials can be whole books. */
const factsOfTexts = new WeakMap<CachedText, MaterialFacts>();

export function materialFacts(cached: CachedText): MaterialFacts {
  let facts = factsOfTexts.get(cached);
  if (!facts) {
    const { text } = cached;
    facts = { summary: materialSummary(text), words: countWords(text), ...parseMaterialHeader(text) };
    factsOfTexts.set(cached, facts);
  }
  return facts;
}

/** The book's own materials by name, then the reports on its benchmark books. */
export async function listProjectMaterials(book: BookFolder): Promise<MaterialItem[]> {
  const files = await listMarkdownFiles(book.fs, joinPath(book.root, MATERIALS_DIR));
  if (!files) return [];
  const benchmarks = await Promise.all((await listBenchmarkBooks(book)).map((name) => benchmarkFiles(book, name)));
  const all = [...files, ...benchmarks.flat()];
  const items = await readMaterials(book.fs, all);
  pruneTextCache(book.fs, `${book.root}/`, new Set(all.map(({ path }) => path)));
  return items.filter((item) => !item.benchmark || item.text.trim() !== "");
}

/** The materials shared by all books, by name. */
export async function listGlobalMaterials(fs: FileStore): Promise<MaterialItem[]> {
  const files = await listMarkdownFiles(fs, GLOBAL_MATERIALS_DIR);
  if (!files) return [];
  const items = await readMaterials(fs, files);
  pruneTextCache(fs, `${GLOBAL_MATERIALS_DIR}/`, new Set(files.map(({ path }) => path)));
  return items.map((item) => ({ ...item, scope: "global" }));
}

/** The book's materials, then the shared ones. One of the same name in both is marked on either side. */
export async function listAllMaterials(book: BookFolder): Promise<MaterialItem[]> {
  const [own, shared] = await Promise.all([listProjectMaterials(book), listGlobalMaterials(book.fs)]);
  const ownNames = new Set(own.map(({ name }) => name));
  const sharedNames = new Set(shared.map(({ name }) => name));
  return [
    ...own.map((item) => (sharedNames.has(item.name) ? { ...item, overridesGlobal: true } : item)),
    ...shared.map((item) => (ownNames.has(item.name) ? { ...item, overriddenByProject: true } : item)),
  ];
}

type MaterialFile = ListedFile & Pick<MaterialItem, "name" | "benchmark" | "benchmarkDoc" | "readOnly">;

async function readMaterials(fs: FileStore, files: readonly MaterialFile[]): Promise<MaterialItem[]> {
  const texts = await readCachedTexts(fs, files);
  return files.map(({ path: _, mtime = 0, ...file }, at) => {
    const cached = texts[at] as CachedText;
    const facts = materialFacts(cached);
    // A report is shown, not injected: header lines that it happens to quote mean nothing.
    const header = file.benchmark ? { category: "", triggers: [] } : {};
    return { ...file, mtime, text: cached.text, ...facts, ...header };
  });
}

/** Undefined when the folder can't be listed. */
async function listMarkdownFiles(fs: FileStore, folder: string): Promise<MaterialFile[] | undefined> {
  let entries: DirEntry[];
  try {
    entries = await fs.readDir(folder);
  } catch {
    return undefined;
  }
  return entries
    .filter(({ name, isDirectory }) => !isDirectory && name.endsWith(".md") && !name.startsWith("."))
    .sort((a, b) => compareChinese(a.name, b.name))
    .map(({ name, mtime }) => ({ name, path: joinPath(folder, name), mtime }));
}

async function benchmarkFiles(book: BookFolder, benchmark: string): Promise<MaterialFile[]> {
  const folder = benchmarkDir(book, benchmark);
  const listed = (await listMarkdownFiles(book.fs, folder)) ?? [];
  const file = (fileName: string) => listed.find(({ name }) => name === fileName);
  const report = file(TEARDOWN_REPORT_FILE);
  const preview = file(TEARDOWN_PREVIEW_FILE);
  const shared = { benchmark, readOnly: true };
  return [
    ...(report ? [{ ...report, ...shared, name: `拆书报告 · ${benchmark}` }] : []),
    ...(preview
      ? [{ ...preview, ...shared, name: `拆书预览 · ${benchmark}`, benchmarkDoc: TEARDOWN_PREVIEW_FILE }]
      : []),
  ];
}

/** The two header lines that give a material its meaning. */
export function parseMaterialHeader(text: string): Pick<MaterialFacts, "category" | "triggers"> {
  let category = "";
  let triggers: string[] | undefined;
  for (const line of splitLines(text)) {
    const [, label, rest = ""] = HEADER_LINE_RE.exec(line) ?? [];
    if (label === "分类") category ||= rest.trim();
    if (label === "触发词") triggers ??= rest.split(/[、，,；;]/).flatMap((phrase) => phrase.trim() || []);
  }
  return { category, triggers: triggers ?? [] };
}

/** For texts of a model or from the web: none of their lines may decide what the material is used for. */
export function maskMaterialHeaders(text: string): string {
  return text.replace(/(^\uFEFF?|[\r\n])(?=(?:触发词|分类)[：:])/g, "$1  ");
}

export function materialSummary(text: string): string {
  for (const rawLine of splitLines(text)) {
    const line = rawLine.trim();
    if (/^(?:[#>]|<!--)/.test(line) || HEADER_LINE_RE.test(line)) continue;
    const plain = withoutDecoration(line.replace(/^[-*•]\s+/, ""));
    if (plain) return truncateWithEllipsis(plain, SUMMARY_LENGTH);
  }
  return "";
}

function withoutDecoration(line: string): string {
  const plain = line
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, "$1")
    .replace(/`([^`]*)`/g, "$1")
    .replace(/(\*\*|__)(.+?)\1/g, "$2")
    .replace(/([*_])(.+?)\1/g, "$2");
  return collapseBlanks(plain);
}

/** Names of the book's opening templates. */
export async function listMaterialTemplates(book: BookFolder): Promise<string[]> {
  const files = await listMarkdownFiles(book.fs, joinPath(book.root, TEMPLATES_DIR));
  return (files ?? []).map(({ name }) => name);
}

export function globalMaterialPath(name: string): string {
  return childPath(GLOBAL_MATERIALS_DIR, name);
}

/** Undefined for what is no scope. */
export function normalizeMaterialScope(value: unknown): "global" | "project" | undefined {
  if (value === "global") return "global";
  return value === "project" || value === undefined || value === null ? "project" : undefined;
}

export async function hasGlobalMaterial(fs: FileStore, name: RegExp): Promise<boolean> {
  try {
    return (await fs.readDir(GLOBAL_MATERIALS_DIR)).some((entry) => !entry.isDirectory && name.test(entry.name));
  } catch {
    return false;
  }
}

/** File names of the materials that stay out of prompts, in every book. */
export function getDisabledMaterials(ctx: ProjectContext): string[] {
  return readStoredList(ctx.adapter.kv, DISABLED_MATERIALS_KEY).filter((name) => typeof name === "string");
}

export function saveDisabledMaterials(ctx: ProjectContext, names: readonly string[]): Promise<void> {
  return writeStoredList(ctx.adapter.kv, DISABLED_MATERIALS_KEY, names);
}
