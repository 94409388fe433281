import { expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import { buildBookQaPrompt, selectPromptHistory } from "./prompts.ts";
import {
  answerHasCitation,
  normalizeAnswerText,
  parseBranchReply,
  parseReviewReply,
  splitAnswerTokens,
} from "./replies.ts";

test("numbers of sources and emphasis are told from the text", () => {
  expect(splitAnswerTokens("埋在[3]，**还没[1]回收**[9][0][123]。")).toEqual([
    { kind: "text", text: "埋在" },
    { kind: "cite", text: "[3]", index: 3 },
    { kind: "text", text: "，" },
    { kind: "strong", text: "还没[1]回收" },
    { kind: "cite", text: "[9]", index: 9 },
    { kind: "text", text: "[0][123]。" },
  ]);
  expect(splitAnswerTokens("埋在【3】［1、12］").map(({ index }) => index)).toEqual([undefined, 3, 1, 12]);
  expect(answerHasCitation("**[1]**")).toBe(false);
  expect(normalizeAnswerText("##  **结论** \r\n\r\n\r\n\r\n  - 甲#1\n* 乙\n##  ")).toBe("**结论**\n\n  · 甲#1\n· 乙");
});

test("forty thousand blanks in a heading don't stop the page", async () => {
  expect(await cpuTime(() => normalizeAnswerText(`# ${" ".repeat(40_000)}[1]`))).toBeLessThan(500);
});

const field = (name: string, text: string) => `- ${name}：${text}`;

test.each([
  [
    "what begins no field goes on with the one above",
    "## 分支1: 〈弃城〉\n- 走向：带人出城，\n  假死脱身。\n### 分支二：死守\n- 走向：守到天明。",
    [
      ["弃城", "带人出城，\n假死脱身。", ""],
      ["死守", "守到天明。", ""],
    ],
  ],
  [
    "emphasis and blanks change nothing",
    "# **分支一：弃城**\n- **走向**：出城。\n**代价：**丢了粮。\n\n##分支二： 死守 \n走向:守。\n---\n",
    [
      ["弃城", "出城。", "丢了粮。"],
      ["死守", "守。", ""],
    ],
  ],
  [
    "the first of two with one label counts",
    `## 分支一：甲\n${field("走向", "出城。")}\n${field("走向", "回城。")}\n## 分支二：乙\n${field("走向", "守。")}`,
    [
      ["甲", "出城。", ""],
      ["乙", "守。", ""],
    ],
  ],
])("ways for the plot: %s", (_, reply, expected) => {
  const { branches } = parseBranchReply(reply) ?? { branches: [] };
  expect(branches.map(({ title, direction, cost }) => [title, direction, cost])).toEqual(expected);
});

test("one way alone is no comparison", () => {
  expect(parseBranchReply("## 分支一：甲\n- 走向：出城。\n## 分支二：乙\n- 代价：丢粮。")).toBeUndefined();
});

test("a reader's points lose their own number, not one that they speak of", () => {
  const reply =
    "## 责编\n- 推进了。\n## 杠精视角（比读者刻薄）\n- 1.5 倍的工钱，谁信？\n2、守卫呢？\n## 最该改的三件事（编辑也提到）\n1. **先**改开头\n\n2) 再改结尾";
  expect(parseReviewReply(reply)).toEqual({
    editor: ["推进了。"],
    reader: [],
    critic: ["1.5 倍的工钱，谁信？", "守卫呢？"],
    fixes: ["先改开头", "再改结尾"],
    summary: [],
  });
  expect(parseReviewReply("## 最该改的三件事\n1. 改开头")).toBeUndefined();
});

test("a table holds a reader's points, or each reader's, and the total is none of the things to mend", () => {
  const points = "| 位置 | 感受 |\n|---|---|\n| 开头 | 抓人 |\n| 「用不了这么多。」 | 有点平 |";
  const reply = `## 读者视角\n1. 想翻下一章\n\n${points}\n\n## 最该改的三件事\n1. 改开头\n\n**总评**\n7.7/10`;
  expect(parseReviewReply(reply)).toEqual({
    editor: [],
    reader: ["想翻下一章", "开头：抓人", "「用不了这么多。」：有点平"],
    critic: [],
    fixes: ["改开头"],
    summary: ["总评", "7.7/10"],
  });
  expect(parseReviewReply("| 视角 | 意见 |\n|---|---|\n| 编辑视角 | 推进了 |\n| **杠精** | 守卫呢？ |")).toMatchObject({
    editor: ["意见：推进了"],
    critic: ["意见：守卫呢？"],
  });
});

const talk = (count: number, length: number) =>
  Array.from({ length: count }, (_, at) => ({
    role: at % 2 ? ("assistant" as const) : ("user" as const),
    text: `${at}`.padEnd(length, "字"),
  }));

test.each([
  ["the newest that fit, oldest first", talk(10, 400), {}, ["6", "7", "8", "9"], 1600],
  ["a long turn by its beginning", talk(2, 900).slice(1), {}, ["1"], 500],
  ["short ones up to six", talk(10, 20), {}, ["4", "5", "6", "7", "8", "9"], 120],
])("history: %s", (_, history, options, firsts, length) => {
  const turns = selectPromptHistory(history, options);
  expect(turns.map(({ text }) => text.charAt(0))).toEqual(firsts);
  expect(turns.reduce((sum, { text }) => sum + text.length, 0)).toBe(length);
});

test("a question for the rest shows the model where it broke off; old numbers of sources are gone", () => {
  const history = [
    { role: "user" as const, text: "玉佩在哪？" },
    { role: "assistant" as const, text: `在渡口 [2]。${"远".repeat(1500)}他把信交给` },
  ];
  const { user } = buildBookQaPrompt({ bookTitle: "雨夜", sources: [], question: "接着说", history });
  expect(user).toContain("远他把信交给\n");
  const first = buildBookQaPrompt({ bookTitle: "雨夜", genre: " ", sources: [], question: "谁？", history });
  expect(first.user).toMatch(
    /^《雨夜》\n\n《本书资料》\n（本书暂无可用资料）\n\n《对话记录》\n作者：玉佩在哪？\n助手：在渡口。/,
  );
});
