/**
 * Generated text that is not yet part of the book. Mirrors of unconfirmed output outlive a closed page or a crash and
 * are offered when the book is opened again; raw replies that were of no use are kept for the author to look at.
 */
import { compareChinese } from "../../../core/text/collation.ts";
import type { FileStore } from "../file-store.ts";
import type { DiffConfirmRequest } from "../interaction.ts";
import { enqueueByKey } from "../keyed-queue.ts";
import type { ProjectContext } from "../platform-adapter.ts";
import { PENDING_ARCHIVE_PREFIX, PENDING_ARCHIVE_SUFFIX } from "../project-layout.ts";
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

/** The mirrors that this run has written, which it may also replace. */
const ownMirrors = new WeakMap<FileStore, Set<string>>();

/** Best effort: a mirror never disturbs the generation it belongs to. */
export async function writePendingArchive(ctx: ProjectContext, label: string, text: string): Promise<void> {
  const root = ctx.projectRoot;
  if (!root || text === "") return;
  const { fs } = ctx.adapter;
  const path = joinPath(root, pendingArchiveName(label));
  const own = ownMirrors.get(fs) ?? new Set();
  ownMirrors.set(fs, own);
  // In turn: a second text on its heels would take the first for an earlier run's, and a deletion could come too soon.
  await ignoreFailure(() =>
    enqueueByKey(path, async () => {
      if (!own.has(path)) await keepEarlierMirror(fs, path);
      own.add(path);
      await fs.writeFile(path, text);
    }),
  );
}

/** One that an earlier run left is a text that the author has not decided on: he may have put the question off. */
async function keepEarlierMirror(fs: FileStore, path: string): Promise<void> {
  if (!(await fs.exists(path))) return;
  const numbered = (number: number) =>
    `${path.slice(0, -PENDING_ARCHIVE_SUFFIX.length)} ${number}${PENDING_ARCHIVE_SUFFIX}`;
  let number = 2;
  while (await fs.exists(numbered(number))) number++;
  await fs.move(path, numbered(number));
}

export async function writePendingArchiveForDiff(ctx: ProjectContext, request: DiffConfirmRequest): Promise<void> {
  if (!request.readonly) await writePendingArchive(ctx, request.label, request.modified);
}

export async function deletePendingArchive(ctx: ProjectContext, label: string): Promise<void> {
  const root = ctx.projectRoot;
  if (!root) return;
  const path = joinPath(root, pendingArchiveName(label));
  await ignoreFailure(() => enqueueByKey(path, () => ctx.adapter.fs.delete(path)));
}

async function ignoreFailure(operation: () => Promise<void>): Promise<void> {
  try {
    await operation();
  } catch (error) {
    console.warn("[墨灯] 未确认的 AI 输出没能留档或清理", error);
  }
}

export async function listPendingArchives(ctx: ProjectContext): Promise<PendingArchive[]> {
  if (!ctx.projectRoot) return [];
  const entries = await ctx.adapter.fs.readDir(ctx.projectRoot).catch(() => []);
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
