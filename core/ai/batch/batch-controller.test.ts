import { afterEach, expect, test } from "vitest";
import { loadProjectAt } from "../../../src/platform/book/project-loader.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { isTaskLockHeld, releaseTaskLock, tryAcquireTaskLock } from "../task-lock.ts";
import { BatchController, type BatchRun } from "./batch-controller.ts";
import { type BatchProgress, pendingChapters, stoppedProgress } from "./batch-progress.ts";

afterEach(releaseTaskLock);

const OUTLINE = "# 书\n\n## 第一卷\n\n### 第1章 雨夜\n\n甲\n\n### 第2章 灯塔\n\n乙\n\n### 第3章 黑潮\n\n丙\n";

async function desk(run: BatchRun) {
  const device = await createTestContext({
    files: {
      "书/novel.json": "{}",
      "书/outline.md": OUTLINE,
      "书/chapters/001-雨夜.md": "灯灭了。",
      "书/chapters/002-灯塔.md": "  \n",
    },
    projectRoot: "书",
    settings: { autoAcceptBatch: true },
  });
  const project = await loadProjectAt(device.context, "书");
  return { ...device, project, controller: new BatchController(device.context, run) };
}

const progress = (changes: Partial<BatchProgress>): BatchProgress => ({ ...stoppedProgress(), ...changes });
const FINISHED = progress({ total: 3, completed: 3, current: 3, title: "黑潮", status: "done" });

test("the chapters without text are what a batch has to write", async () => {
  const { project } = await desk(async () => FINISHED);
  expect((await pendingChapters(project)).map(({ index }) => index)).toEqual([2, 3]);
});

test("a batch shows how far it is and holds the lock to its end", async () => {
  const { controller, project, author } = await desk(async (_ctx, _project, { autoAccept, onProgress }) => {
    expect([autoAccept, controller.isRunning(), isTaskLockHeld()]).toEqual([true, true, true]);
    onProgress(progress({ total: 3, completed: 1, status: "running" }));
    onProgress(progress({ total: 3, completed: 1, current: 2, title: "灯塔", status: "running" }));
    onProgress(FINISHED);
    return FINISHED;
  });
  const seen: string[] = [];
  const subscription = controller.onProgress(() => {
    seen.push(`${controller.last()?.completed} ${controller.isRunning()}`);
  });
  expect(await controller.start(project)).toEqual(FINISHED);
  expect(author.progress).toEqual(["批量生成章节", "1/3", "1/3　当前：第2章 灯塔", "3/3　当前：第3章 黑潮"]);
  expect(seen).toEqual(["1 true", "1 true", "3 true", "3 false"]);
  expect(isTaskLockHeld()).toBe(false);
  subscription.dispose();
});

test("cancelling the card stops the run", async () => {
  const { controller, project, author } = await desk(
    (_ctx, _project, { signal }) =>
      new Promise((resolve) => {
        signal.addEventListener("abort", () => resolve(progress({ stopReason: "cancelled" })));
      }),
  );
  const outcome = controller.start(project);
  author.cancel();
  expect(await outcome).toMatchObject({ status: "stopped", stopReason: "cancelled" });
});

test("a refused start is neither a success nor a failure to resume", async () => {
  let finish = (_last: BatchProgress) => {};
  const { controller, project, notices } = await desk((_ctx, _project, { onProgress }) => {
    onProgress(FINISHED);
    return new Promise((resolve) => {
      finish = resolve;
    });
  });
  const first = controller.start(project);
  expect(await controller.start(project)).toEqual({ ...FINISHED, status: "stopped" });
  finish(FINISHED);
  await first;
  tryAcquireTaskLock();
  expect(await controller.start(project)).toEqual({ ...FINISHED, status: "stopped" });
  expect(controller.last()).toEqual(FINISHED);
  expect(stoppedProgress(progress({ stopReason: "error" }))).not.toHaveProperty("stopReason");
  expect(notices.map(({ text }) => text)).toEqual([
    "已有批量生成任务在运行，请先停止。",
    "另一个任务正在进行（AI 生成或结构调整），请等它结束后再启动批量。",
  ]);
});

test("a run that breaks frees everything", async () => {
  const { controller, project } = await desk(() => Promise.reject(new Error("没有网络")));
  await expect(controller.start(project)).rejects.toThrow("没有网络");
  expect([controller.isRunning(), isTaskLockHeld()]).toEqual([false, false]);
});
