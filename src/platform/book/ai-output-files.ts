/**
 * Generated text that is not yet part of the book. Whatever took a request has a pending copy beside the book until its
 * place in a file is sure: it outlives a closed page or a crash and is offered when the book is opened again. Raw replies
 * that were of no use are kept for the author to look at.
 */
import { compareChinese } from "../../../core/text/collation.ts";
import type { FileStore } from "../file-store.ts";
import type { DiffChoice, DiffConfirmRequest } from "../interaction.ts";
import { enqueueByKey } from "../keyed-queue.ts";
import type { ProjectContext } from "../platform-adapter.ts";
import { META_DIR, PENDING_ARCHIVE_PREFIX, PENDING_ARCHIVE_SUFFIX } from "../project-layout.ts";
import { joinPath, sanitizeFolderName } from "../store-paths.ts";
import type { BookFolder } from "./project.ts";

export interface PendingArchive {
  name: string;
  /** What the text was made for, as far as a file name can say it. */
  label: string;
}

export function pendingArchiveName(label: string): string {
  return PENDING_ARCHIVE_PREFIX + sanitizeFolderName(label) + PENDING_ARCHIVE_SUFFIX;
}

/**
 * The copies that may be written over: one that is still growing, and one whose text the author has seen and turned down.
 * Every other is moved aside, for he may not know of it yet.
 */
const replaceableCopies = new WeakMap<FileStore, Set<string>>();

function replaceableIn(fs: FileStore): Set<string> {
  const paths = replaceableCopies.get(fs) ?? new Set();
  replaceableCopies.set(fs, paths);
  return paths;
}

/** Beside the open book. What is made before there is one waits among the program's own files. */
function pendingPath({ projectRoot = META_DIR }: ProjectContext, label: string): string {
  return joinPath(projectRoot, pendingArchiveName(label));
}

/** Best effort: a copy never disturbs the generation it belongs to. Its writer may replace it. */
export async function writePendingArchive(ctx: ProjectContext, label: string, text: string): Promise<void> {
  const { fs } = ctx.adapter;
  const path = pendingPath(ctx, label);
  if (text === "") return;
  // In turn: a second text on its heels would take the first for an earlier run's, and a deletion could come too soon.
  const write = async () => {
    const replaceable = replaceableIn(fs);
    if (!replaceable.has(path)) await moveAside(fs, path, text);
    replaceable.add(path);
    await fs.writeFile(path, text);
  };
  // It may be the only copy, so one hiccup of the store must not count.
  await ignoreFailure(() => enqueueByKey(path, () => write().catch(write)));
}

/** From now on the copy of that label counts as an earlier run's: the next one moves it aside. */
export function keepPendingArchive(ctx: ProjectContext, label: string): void {
  replaceableIn(ctx.adapter.fs).delete(pendingPath(ctx, label));
}

/**
 * Runs `save` for a text that has a pending copy. The copy goes once `save` has put the text into its place; when that
 * fails or answers false, it stays for the author.
 */
export async function savePendingText(
  ctx: ProjectContext,
  label: string,
  save: () => Promise<boolean>,
): Promise<boolean> {
  keepPendingArchive(ctx, label);
  const saved = await save();
  if (saved) await deletePendingArchive(ctx, label);
  return saved;
}

/** Whether the copy by that label holds this text: a device without room has none, or an older one. */
export async function isTextKept(ctx: ProjectContext, label: string, text: string): Promise<boolean> {
  const kept = await ctx.adapter.fs.readFile(pendingPath(ctx, label)).catch(() => "");
  return kept.trim() === text.trim();
}

/** A text that the author hasn't decided on yet, or that no file has taken; "" when he has just turned it down. */
export async function readUndecidedText(ctx: ProjectContext, label: string): Promise<string> {
  const path = pendingPath(ctx, label);
  return replaceableIn(ctx.adapter.fs).has(path) ? "" : ctx.adapter.fs.readFile(path).catch(() => "");
}

/** Makes room for a text, unless that one holds all that the copy does: then it has only gone on. */
async function moveAside(fs: FileStore, path: string, next: string): Promise<void> {
  if (!(await fs.exists(path)) || next.startsWith((await fs.readFile(path)).trimEnd())) return;
  const numbered = (number: number) =>
    `${path.slice(0, -PENDING_ARCHIVE_SUFFIX.length)} ${number}${PENDING_ARCHIVE_SUFFIX}`;
  let number = 2;
  while (await fs.exists(numbered(number))) number++;
  await fs.move(path, numbered(number));
}

/** Before the comparison shows. Until the author has decided, nothing takes the copy's place. */
export async function writePendingArchiveForDiff(ctx: ProjectContext, request: DiffConfirmRequest): Promise<void> {
  if (request.readonly) return;
  await writePendingArchive(ctx, request.label, request.written ?? request.modified);
  keepPendingArchive(ctx, request.label);
}

/** After it: an accepted text that nobody saves himself needs its copy no longer, one turned down may be replaced. */
export async function settlePendingArchiveForDiff(
  ctx: ProjectContext,
  request: DiffConfirmRequest,
  choice: DiffChoice,
): Promise<void> {
  if (request.readonly) return;
  const path = pendingPath(ctx, request.label);
  if (choice !== "accept") replaceableIn(ctx.adapter.fs).add(path);
  else if (!request.holdArchiveOnAccept) await deletePendingArchive(ctx, request.label);
}

export async function deletePendingArchive(ctx: ProjectContext, label: string): Promise<void> {
  const path = pendingPath(ctx, label);
  await ignoreFailure(() => enqueueByKey(path, () => ctx.adapter.fs.delete(path)));
}

async function ignoreFailure(operation: () => Promise<void>): Promise<void> {
  try {
    await operation();
  } catch (error) {
    console.warn("[墨灯] 未确认的 AI 输出没能留档或清理", error);
  }
}

/** Of the book in that folder; those that belong to no book stand in the program's own folder. */
export async function listPendingArchives(fs: FileStore, folder: string): Promise<PendingArchive[]> {
  const entries = await fs.readDir(folder).catch(() => []);
  return entries
    .filter(
      ({ name, isDirectory }) =>
        !isDirectory &&
        name.length >= PENDING_ARCHIVE_PREFIX.length + PENDING_ARCHIVE_SUFFIX.length &&
        name.startsWith(PENDING_ARCHIVE_PREFIX) &&
        name.endsWith(PENDING_ARCHIVE_SUFFIX),
    )
    .map(({ name }) => ({ name, label: name.slice(PENDING_ARCHIVE_PREFIX.length, -PENDING_ARCHIVE_SUFFIX.length) }))
    .sort((a, b) => compareChinese(a.name, b.name));
}

/** Keeps a raw reply at the book root and returns its path. */
export async function writeRawOutputFile(project: BookFolder, prefix: string, text: string): Promise<string> {
  const time = new Date().toISOString().replace(/[:.]/g, "-");
  const path = joinPath(project.root, `${prefix}-${time}.raw.md`);
  await project.fs.writeFile(path, text);
  return path;
}
