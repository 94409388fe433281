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

test.each([
  ["headings", "## 人物设定\n### 更新：林青\n医女\n## 二、时间线\n无"],
  ["brackets", "【人物设定】\n## 更新人物：林青\n医女\n**【时间线】**\n无"],
  ["markers with a document's full name", "===人物设定===\n## 更新：林青\n医女\n===故事内时间线===\n无"],
])("%s tell them apart, too", (_, reply) => {
  expect(splitCanonSyncReply(reply)).toEqual(
    new Map([
      ["characters", "## 更新：林青\n医女"],
      ["timeline", "无"],
    ]),
  );
});

test("changes whose headings stand a level lower aren't passed over", () => {
  const card = "### 更新：林青\n医女\n### 与其他人的关系\n- 林青 → 苏瑶：师徒";
  const clue = "### 新增伏笔：玉佩\n- 状态：埋设";
  expect(splitCanonSyncReply(`===人物设定===\n${card}\n===伏笔台账===\n${clue}`)).toEqual(
    new Map([
      ["characters", card.slice(1)],
      ["foreshadowing", clue.slice(1)],
    ]),
  );
});
