/**
 * At most one AI or structure task runs at a time: two at once would interleave what they write back into the book.
 * The lock refuses instead of waiting, and it is not re-entrant: who holds it must not call what takes it.
 */
import { markTaskHere } from "../../src/platform/book/open-here.ts";

let held = false;
let changes = 0;

export function tryAcquireTaskLock(): boolean {
  if (held) return false;
  held = true;
  changes += 1;
  markTaskHere(true);
  return true;
}

export function releaseTaskLock(): void {
  held = false;
  changes += 1;
  markTaskHere(false);
}

/** Goes up whenever the lock is taken or given back: what was done under another number is another task's. */
export function taskNumber(): number {
  return changes;
}

export function isTaskLockHeld(): boolean {
  return held;
}

/** Runs the action under the lock; fails with a message for the author when another task holds it. */
export async function withTaskLock<T>(label: string, action: () => T | Promise<T>): Promise<T> {
  if (!tryAcquireTaskLock()) throw new Error(`另一个任务正在进行（${label}），请等它结束后再试。`);
  try {
    return await action();
  } finally {
    releaseTaskLock();
  }
}
