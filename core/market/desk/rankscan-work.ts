/** One opening of the ranking-scan desk, as its steps share it: at most one of them runs, and the author can end it. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../../ai/task-lock.ts";

export interface RankscanWork {
  readonly ctx: ProjectContext;
  /** Folder of the book; none at the topic desk, which works before there is one. */
  readonly root?: string;
  /** Ends the running step; absent while none runs. */
  running?: AbortController;
}

/** Runs a step under the task lock. While another task holds it, only `onBusy` hears of the request. */
export async function runLocked(
  work: RankscanWork,
  action: (signal: AbortSignal) => Promise<void>,
  onBusy: (message: string) => void,
): Promise<void> {
  if (!tryAcquireTaskLock()) {
    onBusy("另一个任务正在进行中，请等它结束再操作。");
    return;
  }
  const step = new AbortController();
  work.running = step;
  try {
    await action(step.signal);
  } finally {
    if (work.running === step) work.running = undefined;
    releaseTaskLock();
  }
}
