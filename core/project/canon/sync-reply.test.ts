import { expect, test } from "vitest";
import { splitCanonSyncReply } from "./sync-reply.ts";

test("tells the documents apart, and takes the first part of each", () => {
  const reply = [
    "```",
    "好的：",
    "**===人物设定===**",
    "```markdown",
    "## 新增：林青",
    "医女",
    "```",
    "=== 世界观设定 ===",
    "无",
    "===人物设定===",
    "## 移除：林青",
    "===时间线===",
    "```",
  ].join("\n");
  expect(splitCanonSyncReply(reply)).toEqual(
    new Map([
      ["characters", "## 新增：林青\n医女"],
      ["world", "无"],
      ["timeline", ""],
    ]),
  );
  expect(splitCanonSyncReply("## 新增：林青\n医女")).toBeUndefined();
});
