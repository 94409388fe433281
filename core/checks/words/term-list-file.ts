/** A book's own word list together with the one that the author keeps for all his books. */

import type { BookFolder } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { type CachedText, readCachedTexts } from "../../../src/platform/book/text-files.ts";
import { type FileStore, readTextForUpdate, readTextOrEmpty } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { readTimewords } from "../../project/notes/hotspots-file.ts";
import { mergeTermLists, parseTermList, type TermList, termCount } from "./term-list.ts";

export interface LoadedTermList {
  list: TermList;
  projectTerms: number;
  globalTerms: number;
}

const SOURCES = {
  profanity: { setting: "profanityGlobalFile", globalLabel: "全局敏感词表" },
  cliche: { setting: "clicheGlobalFile", globalLabel: "全局套话词表" },
} as const;

/** `bookText`, when given, is the book's list as the caller has it already. */
export function loadProfanityTerms(ctx: ProjectContext, book: BookFolder, bookText?: string): Promise<LoadedTermList> {
  return loadTermList(ctx, book, "profanity", bookText);
}

/** With the words that date a text, as far as the lists say nothing of them; `timewords` are those. */
export async function loadClicheList(
  ctx: ProjectContext,
  book: BookFolder,
  bookText?: string,
): Promise<LoadedTermList & { timewords: ReadonlySet<string> }> {
  const [loaded, noted] = await Promise.all([loadTermList(ctx, book, "cliche", bookText), readTimewords(book)]);
  const { list } = loaded;
  const listed = new Set([...list.mustFix, ...list.warn, ...list.whitelist]);
  const timewords = new Set(noted.filter((word) => !listed.has(word)));
  return { ...loaded, list: { ...list, warn: [...list.warn, ...timewords] }, timewords };
}

/** What prompts ask the model to avoid. */
export async function clichePhrases(ctx: ProjectContext, book: BookFolder): Promise<string[]> {
  const { mustFix, warn } = (await loadClicheList(ctx, book)).list;
  return [...mustFix, ...warn];
}

async function loadTermList(
  ctx: ProjectContext,
  book: BookFolder,
  kind: keyof typeof SOURCES,
  bookText?: string,
): Promise<LoadedTermList> {
  const own = parseTermList(bookText ?? (await readTextOrEmpty(book.fs, docPath(book, kind))));
  const projectTerms = termCount(own);
  const path = getSettings(ctx)[SOURCES[kind].setting];
  const shared = path ? await loadGlobalTermList(ctx, path, kind) : undefined;
  if (!shared) return { list: own, projectTerms, globalTerms: 0 };
  return { list: mergeTermLists([own, shared]), projectTerms, globalTerms: termCount(shared) };
}

const parsedLists = new WeakMap<CachedText, TermList>();
/** The author hears of an unreadable list once, not at every change of his book. */
const reportedPaths = new WeakMap<FileStore, Set<string>>();

async function loadGlobalTermList(
  ctx: ProjectContext,
  path: string,
  kind: keyof typeof SOURCES,
): Promise<TermList | undefined> {
  const { fs, notify } = ctx.adapter;
  try {
    const cut = path.lastIndexOf("/");
    const entries = await fs.readDir(path.slice(0, Math.max(0, cut)));
    const file = entries.find(({ name, isDirectory }) => !isDirectory && name === path.slice(cut + 1));
    if (!file) throw new Error(`文件不存在：${path}`);
    const [cached] = await readCachedTexts(fs, [{ path, mtime: file.mtime }]);
    // An empty list may also be one that couldn't be read.
    if (!cached?.text) return parseTermList(await readTextForUpdate(fs, path));
    const known = parsedLists.get(cached) ?? parseTermList(cached.text);
    parsedLists.set(cached, known);
    return known;
  } catch {
    const reported = reportedPaths.get(fs) ?? new Set();
    reportedPaths.set(fs, reported);
    const { setting, globalLabel } = SOURCES[kind];
    if (!reported.has(path)) notify.warn(`${globalLabel}读取失败：${path}。请检查 ${setting} 路径是否可访问。`);
    reported.add(path);
    return undefined;
  }
}
