/** Tells the author's other windows which book is open in this one: none of them may delete it under his hands. */

let open: { root: string; close(): void } | undefined;

const lockName = (root: string) => `quillery open book: ${root}`;

/** Where windows can't lock each other out, there is only one. */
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
    ?.request(lockName(root), { mode: "shared" }, () => closed)
    .catch(() => {});
}

export async function isOpenElsewhere(root: string): Promise<boolean> {
  const { held = [] } = (await locks()?.query()) ?? {};
  const windows = held.filter(({ name }) => name === lockName(root)).length;
  return windows > (open?.root === root ? 1 : 0);
}
