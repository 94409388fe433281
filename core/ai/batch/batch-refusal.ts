/** Tasks that a running batch would get in the way of. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";

/** Tells the author to wait while a batch writes chapters; `action` is what he wanted to do. */
export function refusesBatch(ctx: ProjectContext, isBatchRunning: () => boolean, action: string): boolean {
  if (!isBatchRunning()) return false;
  ctx.adapter.notify.warn(`批量生成进行中，请等批量结束或先停止批量，再${action}。`);
  return true;
}
