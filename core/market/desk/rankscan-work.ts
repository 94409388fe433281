/** One opening of the ranking-scan desk, as its steps share it: at most one of them runs, and the author can end it. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../../ai/task-lock.ts";
import type { HotListEntry } from "../hot-list/hot-list-reply.ts";
import type { HotListScope } from "../hot-list/scan-scope.ts";
import type { TeardownInsight } from "../web-teardown/teardown-insight.ts";
import type { PoolReportRow, RankscanPanel } from "./rankscan-protocol.ts";

/** A teardown report that topic development can use. */
export interface ReportPoolItem extends PoolReportRow {
  text: string;
  /** The book as the list had it, or its title alone. */
  entry: HotListEntry;
  truncated: boolean;
  incomplete: boolean;
  /** Read from the text, never stored. */
  insight: TeardownInsight;
}

/** Beside the panel it holds what no message shows. */
export interface RankscanWork {
  readonly ctx: ProjectContext;
  /** Folder of the book; none at the topic desk, which works before there is one. */
  readonly root?: string;
  readonly panel: RankscanPanel;
  /** Ends the running step; absent while none runs. */
  running?: AbortController;
  /** One report for each title. */
  pool: ReportPoolItem[];
  /** The last number that a report's id was made from. */
  reportSeq: number;
  /** Of the list on the screen. */
  scanScope: HotListScope;
  /** Keeps what outlives the panel, as it stands now. Doesn't fail, and nobody need wait for it. */
  saveSession(): void;
}

/** Runs a step under the task lock. While another task holds it, only `onBusy` hears of the request. */
export async function runLocked(
  work: Pick<RankscanWork, "running">,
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

/** A new list begins a new round: the reports on the books of the old one go, and what was developed from them. */
export function startNewRound(work: RankscanWork): void {
  work.pool = [];
  work.reportSeq = 0;
  work.panel.resetTeardown();
  work.panel.setReports([]);
  work.panel.resetStitch();
  work.saveSession();
}
