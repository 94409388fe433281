/** One opening of the ranking-scan desk, as its steps share it: at most one of them runs, and the author can end it. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../../ai/task-lock.ts";
import type { HotListEntry } from "../hot-list/hot-list-reply.ts";
import type { HotListScope } from "../hot-list/scan-scope.ts";
import type { StepFailure } from "../topic/calls/planning-call.ts";
import type { PackRedTeam } from "../topic/pack-review.ts";
import type { PremiseRedTeam } from "../topic/premise-review.ts";
import type { TeardownInsight } from "../web-teardown/teardown-insight.ts";
import { type RankscanPanel, STITCH_CALL_BUDGET, type StitchRequest } from "./rankscan-protocol.ts";
import type { PremiseVersion, SessionReport } from "./session.ts";
import type { StitchStage } from "./stitch-protocol.ts";

/** A teardown report that topic development can use. */
export interface ReportPoolItem extends SessionReport {
  /** Read from the text, never stored. */
  insight: TeardownInsight;
}

/** Beside the panel it holds what no message shows. */
export interface RankscanWork {
  readonly ctx: ProjectContext;
  /** Folder of the book; none at the topic desk, which works before there is one. */
  readonly root?: string | undefined;
  readonly panel: RankscanPanel;
  /** Ends the running step; absent while none runs. */
  running?: AbortController | undefined;
  /** One report for each title. */
  pool: ReportPoolItem[];
  /** The last number that a report's id was made from. */
  reportSeq: number;
  /** Of the list on the screen. */
  scanScope: HotListScope;
  /** The book whose report is being written. */
  arriving?: HotListEntry | undefined;
  /** What the engines on the screen were made from. */
  lastRequest?: StitchRequest | undefined;
  /** The reply that they were read from. */
  enginesRawText: string;
  versions: PremiseVersion[];
  premiseVersionSeq: number;
  /** The red team whose blockers the author has accepted: another one asks again. */
  acceptedRedTeam?: PackRedTeam | undefined;
  /** The one that the present premise answers. */
  answeredRedTeam?: PremiseRedTeam | undefined;
  payoffReport: string;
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

const COPY_INTERVAL_MS = 5000;

/** Keeps what streams in as it comes: the phone may end the page before the reply does. */
export async function keepingStream(work: RankscanWork, step: () => Promise<void>): Promise<void> {
  const copies = setInterval(() => work.saveSession(), COPY_INTERVAL_MS);
  try {
    await step();
  } finally {
    clearInterval(copies);
    work.saveSession();
  }
}

/**
 * Runs a step of topic development that takes so many planning calls. Says whether it succeeded; the author has been told
 * why it didn't.
 */
export async function runTopicStep(
  work: RankscanWork,
  stage: StitchStage,
  calls: number,
  action: (signal: AbortSignal) => Promise<{ ok: true } | StepFailure>,
): Promise<boolean> {
  const { panel } = work;
  let isDone = false;
  await runLocked(
    work,
    async (signal) => {
      if (!spendPlanningCalls(panel, calls)) return;
      panel.setStitchBusy(stage);
      try {
        const result = await action(signal);
        // Where a whole stage runs, the next step may take minutes.
        work.saveSession();
        if (!result.ok) panel.setStitchError(result.error, result.text, result.isPart);
        // A stage that runs as a whole ends with the step that the author has stopped, however far that had come.
        isDone = result.ok && !signal.aborted;
      } catch (error) {
        panel.setStitchError(formatLlmError(error));
      }
    },
    (message) => panel.setStitchError(message),
  );
  return isDone;
}

/** Charged before the model is asked: a failed step counts, too. */
function spendPlanningCalls(panel: RankscanPanel, calls: number): boolean {
  const used = panel.research.budget.used + calls;
  if (used <= STITCH_CALL_BUDGET) {
    panel.setStitchBudget(used, STITCH_CALL_BUDGET);
    return true;
  }
  panel.setStitchError(`本轮选题开发已达 ${STITCH_CALL_BUDGET} 次策划调用上限；请先定稿或重扫后再开新一轮。`);
  return false;
}

/** A new list begins a new round: the reports on the books of the old one go, and what was developed from them. */
export function startNewRound(work: RankscanWork): void {
  const { panel } = work;
  Object.assign(work, {
    pool: [],
    reportSeq: 0,
    lastRequest: undefined,
    enginesRawText: "",
    versions: [],
    premiseVersionSeq: 0,
    acceptedRedTeam: undefined,
  } satisfies Partial<RankscanWork>);
  panel.resetTeardown();
  panel.setReports([]);
  panel.resetStitch();
  panel.setStitchBudget(0, STITCH_CALL_BUDGET);
}
