/** A batch writes chapter after chapter by number, so the structure stays as it is until the batch has stopped. */

let isBatchRunning = () => false;

/** Start-up hands in the batch runner's state. */
export function setBatchRunningProbe(probe: () => boolean): void {
  isBatchRunning = probe;
}

export function refuseWhileBatchRuns(action: string): void {
  if (isBatchRunning()) throw new Error(`批量生成正在进行中，请先停止批量任务再${action}。`);
}
