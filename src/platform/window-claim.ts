/**
 * Some files hold the state of one desk at work, and two windows that write it by turns would each undo what the other was
 * paid for. So one window at a time has the desk, and another one may take it over.
 */

/** Gives the desk back. */
export type Release = () => void;

/**
 * Takes the desk of that name. `mayTake` is asked when another window has it; that window hears of it by its `onLost`. A
 * window that has died holds nothing.
 */
export async function claimForWindow(
  name: string,
  mayTake: () => Promise<boolean>,
  onLost: () => void,
): Promise<Release | undefined> {
  // Where windows can't lock each other out, there is only one.
  const locks = globalThis.window?.navigator.locks;
  if (!locks) return () => {};
  const free = await hold(locks, name, { ifAvailable: true }, onLost);
  return free ?? ((await mayTake()) ? hold(locks, name, { steal: true }, onLost) : undefined);
}

function hold(
  locks: LockManager,
  name: string,
  options: LockOptions,
  onLost: () => void,
): Promise<Release | undefined> {
  return new Promise((resolve, reject) => {
    let isHeld = false;
    const work = (lock: Lock | null) => {
      isHeld = lock !== null;
      return new Promise<void>((release) => {
        resolve(isHeld ? release : undefined);
        if (!isHeld) release();
      });
    };
    locks.request(name, options, work).catch((error: unknown) => (isHeld ? onLost() : reject(error)));
  });
}
