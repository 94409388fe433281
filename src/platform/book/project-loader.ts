/** Loads a book into its one record, and keeps that of the open book for everybody who asks. */
import { stripObsoleteFandomHints } from "../../../core/project/bible/new-book-documents.ts";
import { parseRecap } from "../../../core/project/ledgers/recap.ts";
import { parseVolumeSummaries } from "../../../core/project/ledgers/volume-summaries.ts";
import {
  isHalfWay,
  isRestructureInterrupted,
  markHalfWay,
  settleInterruptedRestructure,
} from "../../../core/project/restructure/interrupted-restructure.ts";
import { notifyProjectChanged } from "../change-notification.ts";
import { type FileStore, isMissingFileError } from "../file-store.ts";
import type { PlatformAdapter, ProjectContext } from "../platform-adapter.ts";
import { DOC_FILES, type DocKind, PROJECT_META_FILE, RECAP_FILE, VOLUME_SUMMARIES_FILE } from "../project-layout.ts";
import { baseName, joinPath } from "../store-paths.ts";
import { clearBookMemory } from "./book-memory.ts";
import { clearChapterCache, pruneChapterCache } from "./chapter-cache.ts";
import { inStructureTurn } from "./chapter-turns.ts";
import { markOpenHere } from "./open-here.ts";
import type { BookFolder, Project } from "./project.ts";
import { docPath, docsOf } from "./project-docs.ts";
import { defaultProjectMeta, parseProjectMeta } from "./project-meta.ts";
import { readTextsSettled } from "./read-cache.ts";
import { isFileMissing, pruneTextCache, updateTextFile } from "./text-files.ts";

const DOC_KINDS = Object.keys(DOC_FILES) as DocKind[];

/**
 * Reads every file anew. Missing ones are empty; one that is there and can't be read fails the load, because whoever
 * saves the record later would write the emptiness back.
 */
export async function loadProject(fs: FileStore, root: string): Promise<Project> {
  await settleOnce(fs, root);
  const names = [PROJECT_META_FILE, RECAP_FILE, VOLUME_SUMMARIES_FILE, ...Object.values(DOC_FILES)];
  const read = await readTextsSettled(
    fs,
    names.map((name) => joinPath(root, name)),
  );
  const texts = read.map((text) => {
    if (text.status === "fulfilled") return text.value;
    if (isMissingFileError(text.reason)) return "";
    throw new Error("这本书的设定读不出来，请重试。", { cause: text.reason });
  });
  const [meta = "", recap = "", volumeSummaries = "", ...docs] = texts;
  const rawDocs = Object.fromEntries(DOC_KINDS.map((kind, at) => [kind, docs[at]])) as Record<DocKind, string>;
  rawDocs.fandom = await withoutObsoleteHints(fs, root, rawDocs.fandom);
  return Object.assign(docsOf(rawDocs), {
    fs,
    root,
    ...readMeta(meta, baseName(root) || "未命名"),
    recap: parseRecap(recap),
    volumeSummaries: parseVolumeSummaries(volumeSummaries),
    rawDocs,
  });
}

/**
 * From each store and book to the undoing of a change of structure that was cut off. Only what an earlier run or another
 * window left is undone, or what this run had to leave half-way: a change may be under way while somebody loads the book.
 */
const settlements = new WeakMap<FileStore, Map<string, Promise<void>>>();

/** Books in which a change was undone, and the author doesn't know yet. */
const untold = new WeakMap<FileStore, Set<string>>();

function settleOnce(fs: FileStore, root: string): Promise<void> {
  const ofStore = settlements.get(fs) ?? new Map<string, Promise<void>>();
  settlements.set(fs, ofStore);
  const earlier = isHalfWay({ fs, root }) ? undefined : ofStore.get(root);
  const settlement = earlier ?? settle({ fs, root });
  ofStore.set(root, settlement);
  return settlement;
}

async function settle(book: BookFolder): Promise<void> {
  // Asked before the turn: a backup has it until the whole book is packed.
  if (!(await isRestructureInterrupted(book))) {
    markHalfWay(book, false);
    return;
  }
  // Another window that is at it gets to its end; one that has died has let go.
  await inStructureTurn(book, async () => {
    if (!(await settleInterruptedRestructure(book))) return;
    clearChapterCache(book);
    untold.set(book.fs, (untold.get(book.fs) ?? new Set()).add(book.root));
  });
}

/** The author saw the change begin, and finds the book without it. */
function tellOfUndoing({ fs, notify }: PlatformAdapter, root: string): void {
  if (!untold.get(fs)?.delete(root)) return;
  notify.info("上次调整章节时中途退出，已恢复成调整前的样子；需要的话请再调整一次。");
}

function readMeta(text: string, title: string): Pick<Project, "meta" | "metaCorrupt"> {
  try {
    return { meta: parseProjectMeta(text || "{}", title) };
  } catch {
    return { meta: defaultProjectMeta(title), metaCorrupt: true };
  }
}

async function withoutObsoleteHints(fs: FileStore, root: string, fandom: string): Promise<string> {
  const { text, changed } = stripObsoleteFandomHints(fandom);
  if (!changed) return fandom;
  // When it can't be written now, the next load will try again.
  return updateTextFile(fs, docPath({ fs, root }, "fandom"), (now) => stripObsoleteFandomHints(now).text).catch(
    () => text,
  );
}

/** The open book. Callers share the load while it is under way; one that ends without a book is not kept. */
let slot: { fs: FileStore; root: string; load: Promise<Project | undefined> } | undefined;

/** The record of the open book, the same for every caller; undefined when no book is open. */
export async function loadProjectCached(ctx: ProjectContext): Promise<Project | undefined> {
  const { projectRoot: root } = ctx;
  const { fs } = ctx.adapter;
  markOpenHere(root);
  const open = slot;
  if (open && open.root !== root) dropTexts(open);
  if (!root) {
    slot = undefined;
    return undefined;
  }
  if (open?.root === root && open.fs === fs) {
    // The record itself is as it was before the change: only the files have to follow.
    if (isHalfWay(open)) {
      await settleOnce(fs, root);
      tellOfUndoing(ctx.adapter, root);
    }
    return open.load;
  }
  // Everybody waits for the same: who asked first must not be served after the second.
  const opening = { fs, root, load: openBook(ctx.adapter, root) };
  slot = opening;
  let project: Project | undefined;
  try {
    project = await opening.load;
    return project;
  } finally {
    if (!project && slot === opening) slot = undefined;
  }
}

async function openBook(adapter: PlatformAdapter, root: string): Promise<Project | undefined> {
  const project = await loadIfBook(adapter.fs, root);
  tellOfUndoing(adapter, root);
  return project;
}

async function loadIfBook(fs: FileStore, root: string): Promise<Project | undefined> {
  // A record that can't be read is there: the load meets the same trouble and says so.
  const isNoBook = await isFileMissing(fs, joinPath(root, PROJECT_META_FILE)).catch(() => false);
  return isNoBook ? undefined : loadProject(fs, root);
}

/** The book in a folder, which need not be the open one; undefined when there is none, or none any more. */
export function findProjectAt(ctx: ProjectContext, root: string): Promise<Project | undefined> {
  return root === ctx.projectRoot ? loadProjectCached(ctx) : loadIfBook(ctx.adapter.fs, root);
}

/** The open book's shared record when the root is that of the open book, else a record of its own. */
export async function loadProjectAt(ctx: ProjectContext, root: string): Promise<Project> {
  const open = root === ctx.projectRoot ? await loadProjectCached(ctx).catch(() => undefined) : undefined;
  return open ?? loadProject(ctx.adapter.fs, root);
}

/** A long book's texts take twenty megabytes, and a phone has room for few such books. */
function dropTexts({ fs, root }: BookFolder): void {
  pruneChapterCache({ fs, root }, root, new Set());
  pruneTextCache(fs, `${root}/`, new Set());
}

/** The next caller reads the open book anew; with a root, only when that book is the open one. */
export function invalidateProjectCache(root = slot?.root): void {
  if (slot?.root === root) slot = undefined;
}

/** Where the studio keeps the edits of a book that were never saved. */
export function studioDraftsKey(root: string): string {
  return `novel.studioDrafts:${root}`;
}

/** For a folder that was deleted or is about to be filled anew: nothing remembered of the old book may come back. */
export async function forgetBook({ fs, kv }: PlatformAdapter, root: string): Promise<void> {
  invalidateProjectCache(root);
  settlements.get(fs)?.delete(root);
  dropTexts({ fs, root });
  clearBookMemory(root);
  await kv.delete(studioDraftsKey(root));
  notifyProjectChanged();
}
