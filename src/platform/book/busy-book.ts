import { isTaskLockHeld } from "../../../core/ai/task-lock.ts";
import type { ProjectContext } from "../platform-adapter.ts";

/**
 * True, with a word to the author, while a task runs: it writes into the open book, so no other may take its place. Ask
 * before the first question of a flow that opens another book, and once more before it writes.
 */
export function refuseWhileTaskRuns(ctx: ProjectContext): boolean {
  if (!isTaskLockHeld()) return false;
  ctx.adapter.notify.warn("有任务正在进行中（生成/批量/问答），请等它结束（或先停止）再切换项目。");
  return true;
}
