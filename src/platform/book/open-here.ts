/**
 * Tells the author's other windows what this one is at: none of them may delete the open book under his hands, or take the
 * text that a task is writing for one that was left behind.
 */

let open: { root: string; close(): void } | undefined;

const BOOK_LOCK = "quillery open book: ";
/** A name of each window's own: the others can wait until that one has let go. */
const here = `\n${Math.random()}`;

/** A page that came over an unsafe connection has none: nothing tells it of other windows. */
const locks = (): LockManager | undefined => globalThis.window?.navigator.locks;

export function markOpenHere(root: string | undefined): void {
  if (open?.root === root) return;
  open?.close();
  open = undefined;
  if (root === undefined) return;
  const closed = new Promise<void>((close) => {
    open = { root, close };
  });
  locks()
    ?.request(BOOK_LOCK + root + here, { mode: "shared" }, () => closed)
    .catch(() => {});
}

async function lockElsewhere(root: string): Promise<string | undefined> {
  const { held = [] } = (await locks()?.query()) ?? {};
  return held.find(({ name }) => name?.startsWith(`${BOOK_LOCK}${root}\n`) && !name.endsWith(here))?.name;
}

export async function isOpenElsewhere(root: string): Promise<boolean> {
  return (await lockElsewhere(root)) !== undefined;
}

/** Who loads a window anew has the book back there in a moment. */
const RELOAD_MS = 3000;

/**
 * Resolves once the author has closed the book in all other windows, or these windows themselves; at once, with false, where
 * nothing tells of them.
 */
export async function closedElsewhere(root: string): Promise<boolean> {
  const manager = locks();
  if (!manager) return false;
  for (let name = await lockElsewhere(root); name; name = await lockElsewhere(root)) {
    await manager.request(name, () => {});
    await new Promise((resolve) => setTimeout(resolve, RELOAD_MS));
  }
  return true;
}

const TASK_LOCK = "quillery task: ";
/** A name of its own: the browser takes a moment to let go of a mark, and this window must not take it for another's. */
const taskHere = TASK_LOCK + Math.random();

let endTask = () => {};

export function markTaskHere(isAtWork: boolean): void {
  endTask();
  if (!isAtWork) return;
  const ended = new Promise<void>((end) => {
    endTask = end;
  });
  locks()
    ?.request(taskHere, { mode: "shared" }, () => ended)
    .catch(() => {});
}

export async function isTaskElsewhere(): Promise<boolean> {
  const { held = [] } = (await locks()?.query()) ?? {};
  return held.some(({ name }) => name?.startsWith(TASK_LOCK) && name !== taskHere);
}
