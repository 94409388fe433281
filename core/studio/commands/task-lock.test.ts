import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../../ai/task-lock.ts";
import { createCommandService } from "./command-service.ts";
import type { CommandHost } from "./command-table.ts";

const BUSY = "另一个任务正在进行中，请等它结束后再试。";

test("the settings are brought up to date beside no other task", async () => {
  const book = await openBookAtWork({ replies: ["===世界观设定===\n## 移除：时代背景"] });
  const run = createCommandService({ ctx: book.context, openCandidates: book.openCandidates } as CommandHost);
  book.project.meta.canonSyncedThrough = 0;

  expect(tryAcquireTaskLock()).toBe(true);
  await run("syncCanon");
  releaseTaskLock();
  expect(book.told()).toEqual([BUSY]);
  expect(book.requests).toEqual([]);

  book.author.expect("回流第 1~3 章（推荐）", async () => {
    await run("generateWorld");
    return "reject";
  });
  await run("syncCanon");
  expect(book.told().slice(1)).toEqual([BUSY, "已放弃本次回流；已接受的设定保留，回流游标不推进。"]);
});
