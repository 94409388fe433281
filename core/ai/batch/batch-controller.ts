/** The one batch that may run: holds the task lock for all of it, shows how far it is, and stops it on request. */
import type { Project } from "../../../src/platform/book/project.ts";
import { type Disposable, EventEmitter } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { getSettings } from "../settings/settings-model.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../task-lock.ts";
import { type BatchProgress, stoppedProgress } from "./batch-progress.ts";

export interface BatchRunOptions {
  /** Accepts each chapter without showing it first. */
  autoAccept: boolean;
  signal: AbortSignal;
  /** Called with a copy of the record at every change. */
  onProgress(progress: BatchProgress): void;
}

/** Writes the chapters that are missing and answers the final record. */
export type BatchRun = (ctx: ProjectContext, project: Project, options: BatchRunOptions) => Promise<BatchProgress>;

function progressMessage({ completed, total, current, title }: BatchProgress): string {
  return current > 0 ? `${completed}/${total}　当前：第${current}章 ${title}` : `${completed}/${total}`;
}

export class BatchController {
  readonly #ctx: ProjectContext;
  readonly #run: BatchRun;
  readonly #changes = new EventEmitter();
  /** Present exactly while a batch runs. */
  #running: AbortController | undefined;
  #last: BatchProgress | undefined;

  constructor(ctx: ProjectContext, run: BatchRun) {
    this.#ctx = ctx;
    this.#run = run;
  }

  isRunning(): boolean {
    return this.#running !== undefined;
  }

  /** The record of the batch that runs, or else of the last one. */
  last(): BatchProgress | undefined {
    return this.#last;
  }

  stoppedProgress(): BatchProgress {
    return stoppedProgress(this.#last);
  }

  /** Called after each change and when a batch ends; the listener reads `isRunning` and `last`. */
  onProgress(listener: () => void): Disposable {
    return this.#changes.event(listener);
  }

  /** The request under way is cancelled, and no further chapter begins. */
  stop(): void {
    this.#running?.abort();
  }

  async start(project: Project, onProgress?: (progress: BatchProgress) => void): Promise<BatchProgress> {
    const { interaction, notify } = this.#ctx.adapter;
    if (this.#running) {
      notify.warn("已有批量生成任务在运行，请先停止。");
      return this.stoppedProgress();
    }
    if (!tryAcquireTaskLock()) {
      notify.warn("另一个任务正在进行（AI 生成或结构调整），请等它结束后再启动批量。");
      return this.stoppedProgress();
    }
    const running = new AbortController();
    this.#running = running;
    try {
      const autoAccept = getSettings(this.#ctx).autoAcceptBatch;
      return await interaction.withProgress({ title: "批量生成章节", cancellable: true }, (card, cancelled) => {
        cancelled.addEventListener("abort", () => running.abort(), { once: true });
        return this.#run(this.#ctx, project, {
          autoAccept,
          signal: running.signal,
          onProgress: (progress) => {
            this.#last = progress;
            this.#changes.fire();
            card.report(progressMessage(progress));
            onProgress?.(progress);
          },
        });
      });
    } finally {
      this.#running = undefined;
      releaseTaskLock();
      this.#changes.fire();
    }
  }
}
