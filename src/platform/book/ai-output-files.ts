/**
 * Generated text that is not yet part of the book. Whatever took a request has a pending copy beside the book until its
 * place in a file is sure: it outlives a closed page or a crash and is offered when the book is opened again. Raw replies
 * that were of no use are kept for the author to look at.
 */
import { taskNumber } from "../../../core/ai/task-lock.ts";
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

interface OwnCopy {
  /** As it was written last. */
  text: string;
  /** `taskNumber()` at that time. */
  task: number;
  /** The author is comparing it, or it is being saved: it isn't written over. */
  isShown?: true;
  /** He has seen it and wants it no more: the next text of that name replaces it. */
  isTurnedDown?: true;
}

/**
 * The copies that this window has written, by path. Every other is the author's, who may not know of it yet: one that an
 * earlier task left for him, or a page that died. Only he decides on those.
 */
const copiesByStore = new WeakMap<FileStore, Map<string, OwnCopy>>();

function ownCopies(fs: FileStore): Map<string, OwnCopy> {
  const copies = copiesByStore.get(fs) ?? new Map<string, OwnCopy>();
  copiesByStore.set(fs, copies);
  return copies;
}

/** Beside the open book. What is made before there is one waits among the program's own files. */
function pendingPath({ projectRoot = META_DIR }: ProjectContext, label: string): string {
  return joinPath(projectRoot, pendingArchiveName(label));
}

/**
 * Best effort: a copy never disturbs the generation it belongs to. The task that wrote it may let it grow; a text that the
 * author may still want is moved aside.
 */
export function writePendingArchive(ctx: ProjectContext, label: string, text: string): Promise<void> {
  return writeCopy(ctx, label, text);
}

async function writeCopy(ctx: ProjectContext, label: string, text: string, state?: { isShown: true }): Promise<void> {
  const { fs } = ctx.adapter;
  const path = pendingPath(ctx, label);
  if (text === "") return;
  const task = taskNumber();
  // In turn: a second text on its heels would take the first for an earlier run's, and a deletion could come too soon.
  const write = async () => {
    const own = ownCopies(fs).get(path);
    const isGrowing = own?.task === task && !own.isShown;
    if (!isGrowing) await moveAside(fs, path, text, own?.isTurnedDown && own.text);
    await fs.writeFile(path, text);
    ownCopies(fs).set(path, { text, task, ...state });
  };
  // It may be the only copy, so one hiccup of the store must not count.
  await ignoreFailure(() => enqueueByKey(path, () => write().catch(write)));
}

/** The copy of that label is the author's from now on: no task deletes it or writes over it. */
export function keepPendingArchive(ctx: ProjectContext, label: string): void {
  ownCopies(ctx.adapter.fs).delete(pendingPath(ctx, label));
}

/** A comparison that follows holds this copy's text, too: the copy makes room for it, and stays should the device refuse that one. */
export function handOnPendingArchive(ctx: ProjectContext, label: string): void {
  const copy = ownCopies(ctx.adapter.fs).get(pendingPath(ctx, label));
  if (copy) delete copy.isShown;
}

/** For a reply that came to nothing, and is paid for: the author finds it when the book is next opened. */
export async function leavePendingArchive(ctx: ProjectContext, label: string, text: string): Promise<void> {
  await writePendingArchive(ctx, label, text);
  keepPendingArchive(ctx, label);
}

/**
 * Deletes the copy if this task has written it, and the file still holds that text. Who works without the lock, while
 * others take it and give it back, tells by `taskNumber()` when his own work began.
 */
export function dropPendingArchive(ctx: ProjectContext, label: string, since = taskNumber()): Promise<void> {
  return dropCopy(ctx, label, ({ task }) => task >= since);
}

async function dropCopy(ctx: ProjectContext, label: string, isMeant: (own: OwnCopy) => boolean): Promise<void> {
  const { fs } = ctx.adapter;
  const path = pendingPath(ctx, label);
  const drop = async () => {
    const own = ownCopies(fs).get(path);
    if (!own || !isMeant(own)) return;
    const held = await fs.readFile(path).catch(() => undefined);
    if (held === own.text) await fs.delete(path);
    ownCopies(fs).delete(path);
  };
  await ignoreFailure(() => enqueueByKey(path, drop));
}

/**
 * Runs `save` for a text that has a pending copy. The copy goes once `save` has put the text into its place; when that
 * fails or answers false, it stays for the author, unless he has turned it down meanwhile.
 */
export async function savePendingText(
  ctx: ProjectContext,
  label: string,
  save: () => Promise<boolean>,
): Promise<boolean> {
  const ownCopy = () => ownCopies(ctx.adapter.fs).get(pendingPath(ctx, label));
  const since = taskNumber();
  const copy = ownCopy();
  if (copy && !copy.isTurnedDown) copy.isShown = true;
  let isSaved = false;
  try {
    isSaved = await save();
  } finally {
    if (isSaved) await dropPendingArchive(ctx, label, since);
    else if (!ownCopy()?.isTurnedDown) keepPendingArchive(ctx, label);
  }
  return isSaved;
}

/**
 * Whether the copy by that label holds this text, which may have gone on since: a device without room has none, or an
 * older one.
 */
export async function isTextKept(ctx: ProjectContext, label: string, text: string): Promise<boolean> {
  const kept = await ctx.adapter.fs.readFile(pendingPath(ctx, label)).catch(() => "");
  return kept.trim().startsWith(text.trim());
}

/** A text that the author hasn't decided on yet, or that no file has taken; "" when he has just turned it down. */
export async function readUndecidedText(ctx: ProjectContext, label: string): Promise<string> {
  const { fs } = ctx.adapter;
  const path = pendingPath(ctx, label);
  return ownCopies(fs).get(path)?.isTurnedDown ? "" : fs.readFile(path).catch(() => "");
}

/** Makes room for a text, unless nobody wants the copy's, or the new one holds all of it: then it has only gone on. */
async function moveAside(fs: FileStore, path: string, next: string, unwanted: string | undefined): Promise<void> {
  if (!(await fs.exists(path))) return;
  const held = await fs.readFile(path);
  if (held === unwanted || next.startsWith(held.trimEnd())) return;
  const numbered = (number: number) =>
    `${path.slice(0, -PENDING_ARCHIVE_SUFFIX.length)} ${number}${PENDING_ARCHIVE_SUFFIX}`;
  let number = 2;
  while (await fs.exists(numbered(number))) number++;
  await fs.move(path, numbered(number));
}

/** Before the comparison shows. Until the author has decided, nothing takes the copy's place. */
export async function writePendingArchiveForDiff(ctx: ProjectContext, request: DiffConfirmRequest): Promise<void> {
  if (request.readonly) return;
  await writeCopy(ctx, request.label, request.written ?? request.modified, { isShown: true });
}

/** After it: an accepted text that nobody saves himself needs its copy no longer, one turned down may be replaced. */
export async function settlePendingArchiveForDiff(
  ctx: ProjectContext,
  request: DiffConfirmRequest,
  choice: DiffChoice,
): Promise<void> {
  if (request.readonly) return;
  // No other comparison has that label, and a task may have begun or ended beside this one.
  if (choice === "accept") {
    if (!request.holdArchiveOnAccept) await dropCopy(ctx, request.label, ({ isShown = false }) => isShown);
    return;
  }
  const copies = ownCopies(ctx.adapter.fs);
  const path = pendingPath(ctx, request.label);
  const copy = copies.get(path);
  if (copy?.isShown) copies.set(path, { text: copy.text, task: copy.task, isTurnedDown: true });
}

/** Deletes whatever stands there, the author's too. A task that clears away its own copy calls `dropPendingArchive`. */
export async function deletePendingArchive(ctx: ProjectContext, label: string): Promise<void> {
  const { fs } = ctx.adapter;
  const path = pendingPath(ctx, label);
  const remove = async () => {
    await fs.delete(path);
    ownCopies(fs).delete(path);
  };
  await ignoreFailure(() => enqueueByKey(path, remove));
}

async function ignoreFailure(operation: () => Promise<void>): Promise<void> {
  try {
    await operation();
  } catch (error) {
    console.warn("[墨灯] 未确认的 AI 输出没能留档或清理", error);
  }
}

/** Those of the open book. */
export async function listPendingArchives({ adapter, projectRoot }: ProjectContext): Promise<PendingArchive[]> {
  return projectRoot === undefined ? [] : pendingArchivesIn(adapter.fs, projectRoot);
}

/** Those of the book in that folder; what belongs to no book stands in the program's own folder. */
export async function pendingArchivesIn(fs: FileStore, folder: string): Promise<PendingArchive[]> {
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

let lastRawOutput = 0;

/** Keeps a raw reply at the book root and returns its path. Two of one moment have a file each. */
export async function writeRawOutputFile(project: BookFolder, prefix: string, text: string): Promise<string> {
  lastRawOutput = Math.max(Date.now(), lastRawOutput + 1);
  const time = new Date(lastRawOutput).toISOString().replace(/[:.]/g, "-");
  const path = joinPath(project.root, `${prefix}-${time}.raw.md`);
  await project.fs.writeFile(path, text);
  return path;
}
