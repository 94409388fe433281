/**
 * Every new book, written or imported, comes into being here. Its folder is taken at once, so that no two flows choose the
 * same one, and stays marked until "novel.json", written last, makes it a book. What the program's death leaves half-made
 * is cleared away at the next start: no screen shows it.
 */
import type { FileStore } from "../file-store.ts";
import { enqueueByKey } from "../keyed-queue.ts";
import { writeNewFiles } from "../new-files.ts";
import type { PlatformAdapter } from "../platform-adapter.ts";
import { EXPORT_FOLDER, META_DIR, PROJECT_META_FILE } from "../project-layout.ts";
import { joinPath, sanitizeFolderName, uniquePath } from "../store-paths.ts";
import { forgetBook } from "./project-loader.ts";
import { readTextsSettled } from "./read-cache.ts";
import { isFileMissing } from "./text-files.ts";

const UNFINISHED_MARK = joinPath(META_DIR, "unfinished-book");
/** Held by every page that makes a book: what another tab is filling was not left behind. */
const MAKING_LOCK = "quillery new book";

/** By this page. */
const underWay = new Set<string>();

export interface MadeBook<Result> {
  root: string;
  result: Result;
}

/**
 * Takes the first free folder of that name and has it filled. Nothing when `fill` made no book of it; then, as after a
 * failure, which passes to the caller, the folder is gone.
 */
export function makeBook<Result>(
  adapter: PlatformAdapter,
  name: string,
  fill: (root: string) => Promise<Result>,
): Promise<MadeBook<Result> | undefined> {
  const { fs } = adapter;
  return withLock({ mode: "shared" }, async () => {
    const root = await inFolderTurn(async () => {
      // On the phone the exports lie beside the books, and would go with the book that has their folder.
      const isTaken = async (path: string) => path === EXPORT_FOLDER || (await fs.exists(path));
      const free = await uniquePath({ exists: isTaken }, sanitizeFolderName(name));
      underWay.add(free);
      // In one step: half a mark would leave a folder that nobody ever clears away.
      await writeNewFiles(fs, [{ path: joinPath(free, UNFINISHED_MARK), text: "" }], { unseen: true });
      return free;
    });
    try {
      // A book of this name may have vanished outside the program.
      await forgetBook(adapter, root);
      const result = await fill(root);
      // All of it was written: a device that can't tell right now makes no failure of that.
      return (await isBook(fs, root).catch(() => true)) ? { root, result } : undefined;
    } finally {
      // What can't be settled now is left to the next start.
      await settleFolder(fs, root).catch(() => {});
      underWay.delete(root);
    }
  });
}

/** Clears away what an earlier run left half-made, and says which books that were. Never fails, and never touches a book. */
export async function clearUnfinishedBooks({ fs, notify }: Pick<PlatformAdapter, "fs" | "notify">): Promise<void> {
  const cleared: string[] = [];
  await withLock({ mode: "exclusive", ifAvailable: true }, async (isFree) => {
    if (!isFree) return;
    await inFolderTurn(async () => {
      const folders = (await fs.readDir("")).filter(({ isDirectory }) => isDirectory).map(({ name }) => name);
      const marks = await readTextsSettled(
        fs,
        folders.map((folder) => joinPath(folder, UNFINISHED_MARK)),
      );
      const marked = folders.filter((folder, at) => marks[at]?.status === "fulfilled" && !underWay.has(folder));
      for (const folder of marked) if (!(await settleFolder(fs, folder))) cleared.push(`《${folder}》`);
    });
  }).catch((error: unknown) => console.warn("[shelf] 没建完的书没能清理", error));
  if (cleared.length) notify.warn(`上次退出时${cleared.join("")}还没有建完，留下的部分已经清除，请重新导入或新建。`);
}

/** Whether it is a book. */
async function settleFolder(fs: FileStore, root: string): Promise<boolean> {
  const isFinished = await isBook(fs, root);
  await fs.delete(isFinished ? joinPath(root, UNFINISHED_MARK) : root);
  return isFinished;
}

/** Fails when the device can't tell. */
async function isBook(fs: FileStore, root: string): Promise<boolean> {
  return !(await isFileMissing(fs, joinPath(root, PROJECT_META_FILE)));
}

function inFolderTurn<Result>(task: () => Promise<Result>): Promise<Result> {
  return enqueueByKey("new book's folder", task);
}

/** Where pages can't lock each other out, there is only one. */
function withLock<Result>(options: LockOptions, task: (isFree: boolean) => Promise<Result>): Promise<Result> {
  const locks = globalThis.navigator?.locks;
  return locks ? locks.request(MAKING_LOCK, options, (lock) => task(lock !== null)) : task(true);
}
