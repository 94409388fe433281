/** How commands take the task lock. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { isTaskLockHeld, releaseTaskLock, tryAcquireTaskLock } from "./task-lock.ts";

/**
 * Runs the action under the lock; while another task holds it the author is told, and nothing runs. `refused` is called then,
 * for whoever still has what he typed.
 */
export async function withCommandLock<T>(
  ctx: ProjectContext,
  action: () => T | Promise<T>,
  refused?: () => void,
): Promise<T | undefined> {
  if (!tryAcquireTaskLock()) {
    ctx.adapter.notify.warn("另一个任务正在进行中，请等它结束后再试。");
    refused?.();
    return undefined;
  }
  try {
    return await action();
  } finally {
    releaseTaskLock();
  }
}

/**
 * For a generator that a dialog offers in the middle of a command: the lock that the command holds serves it too. So the
 * generator itself must not take the lock.
 */
export async function runEscapeHatch(ctx: ProjectContext, action: () => Promise<unknown>): Promise<void> {
  if (isTaskLockHeld()) await action();
  else await withCommandLock(ctx, action);
}
