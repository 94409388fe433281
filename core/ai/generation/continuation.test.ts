/*
 * Pins how a reply that was cut off and what comes after it become one text again. Most cases call
 * `joinContinuation` on plain strings; the later ones check the prompt and the request that ask
 * for the rest, and then the loop that repeats this. No request is sent: the loop gets its parts
 * from an array.
 */
import { expect, test } from "vitest";
import { REPLY_SAMPLES } from "../../../testing/reply-samples.ts";
import {
  buildContinuationRequest,
  continuationPrompt,
  countWrittenHeadings,
  joinContinuation,
  listWrittenHeadings,
  runContinuationRounds,
} from "./continuation.ts";
import type { GenerationRequest } from "./generation-types.ts";

// Text so far, further reply, joined text. A heading or a list mark with a blank behind it gets a
// line of its own, whereas "-他说" is ordinary speech and stays on the line. A list entry that is
// begun again is written once: "- 故事：查" is taken off "- 故事：查账。", and "账。" remains. The short "快跑！"
// could be meant, so it stays.
test.each([
  ["他推开", "门。", "他推开门。"],
  ["他推开门。", "## 第二节", "他推开门。\n## 第二节"],
  ["结果：", "- 甲", "结果：\n- 甲"],
  ["结果：", "12、 甲", "结果：\n12、 甲"],
  ["他走了", "-他说", "他走了-他说"],
  ["一\n", "## 二", "一\n## 二"],
  ["", "二", "二"],
  ["她拉住他的袖子，往巷子里", "她拉住他的袖子，往巷子里退了三步。", "她拉住他的袖子，往巷子里退了三步。"],
  ["快跑！快跑！", "快跑！", "快跑！快跑！快跑！"],
  ["## 甲\n- 故事：查", "- 故事：查账。", "## 甲\n- 故事：查账。"],
  ["## 甲\n-", "故事：查账。", "## 甲\n- 故事：查账。"],
  ["甲\n##", "候选 2", "甲\n## 候选 2"],
  ["# 后果\n冷\n", "# 后续\n热", "# 后果\n冷\n# 后续\n热"],
])("%j goes on with %j", (textSoFar, next, joined) => expect(joinContinuation(textSoFar, next)).toBe(joined));

// The repeated heading goes first, then the line that was cut off. In the second row "## 甲" is
// dropped, "- 故事：账房先生查到" matches the last line, and "自己。" is appended. The last two rows guard the
// other side: a title that isn't open stays, and so do the points below it.
test.each([
  ["in the middle of a line", "## 候选 2\n- 故事：账房先", "## 候选 2\n生查账。", "## 候选 2\n- 故事：账房先生查账。"],
  [
    "which begins again",
    "## 甲\n- 故事：账房先生查到",
    "## 甲\n- 故事：账房先生查到自己。",
    "## 甲\n- 故事：账房先生查到自己。",
  ],
  ["in the middle of the heading", "# 一\n### 第3", "# 一\n### 第3章 雨夜\n- 摘要", "# 一\n### 第3章 雨夜\n- 摘要"],
  ["behind a field", "## 甲\n姓名：林舟", "## 甲\n身份：剑客", "## 甲\n姓名：林舟\n身份：剑客"],
  ["behind a paragraph", "# 雨夜\n\n他走了。", "# 雨夜（续）\n\n门开着。", "# 雨夜\n\n他走了。\n\n门开着。"],
  [
    "as one that goes on",
    "### 问题 1（minor）\n- 甲\n",
    "### **问题1**（续）\n- 乙",
    "### 问题 1（minor）\n- 甲\n- 乙",
  ],
  ["with a word for that", "## 候选 2：账房\n- 甲\n", "## 候选 2 续\n- 乙", "## 候选 2：账房\n- 甲\n- 乙"],
  [
    "below a polite line",
    "## 候选 2\n- 甲\n",
    "好的，接着写：\n\n---\n\n## 候选 2【继续】\n- 乙",
    "## 候选 2\n- 甲\n- 乙",
  ],
  ["in bold alone", "## 候选 2\n- 甲\n", "**候选 2**\n- 乙", "## 候选 2\n- 甲\n- 乙"],
  ["in the middle of a label", "## 候选 2\n- 故", "## 候选 2\n事：查账。", "## 候选 2\n- 故事：查账。"],
  ["before the next section", "## 一\n### 甲\n- 子\n", "## 一\n### 乙\n- 子", "## 一\n### 甲\n- 子\n### 乙\n- 子"],
  [
    "of another with the same points",
    "## 甲\n### 性格\n冷\n",
    "## 乙\n### 性格\n热",
    "## 甲\n### 性格\n冷\n## 乙\n### 性格\n热",
  ],
])("the heading of an open section comes again %s", (_, textSoFar, next, joined) => {
  expect(joinContinuation(textSoFar, next)).toBe(joined);
});

// Cuts a sample before each line of text that stands below a heading, and lets the continuation
// begin with headings that are already there.
test.each(REPLY_SAMPLES)("$name is whole, wherever it was cut and went on with its headings", ({ reply }) => {
  const lines = reply.split("\n");
  let open: string[] = [];
  for (const [at, line] of lines.entries()) {
    const rank = /^#*/.exec(line)?.[0].length ?? 0;
    const [before, behind] = [lines.slice(0, at).join("\n"), lines.slice(at).join("\n")];
    // Leaves the headings of a higher level and adds this one. The place of the first blank is a
    // heading's level, so "### 甲" gives 3.
    if (rank > 0) open = [...open.filter((heading) => heading.indexOf(" ") < rank), line];
    else if (open.length > 0 && line.trim()) {
      // A model may repeat the whole path, the innermost heading, or that one marked as going on.
      for (const headings of [open, open.slice(-1), [`${open.at(-1)}（续）`]]) {
        expect(joinContinuation(`${before}\n`, [...headings, behind].join("\n"))).toBe(reply);
      }
    }
  }
});

test("a continuation sees the end of the text and what it must not write again", () => {
  const headings = Array.from({ length: 35 }, (_, i) => `## 节${i + 1} ##\n正文`).join("\n");
  expect(listWrittenHeadings(headings)).toHaveLength(30);
  // Still 35: the second 节1 is a duplicate, and neither one # nor seven of them make a section
  // heading.
  expect(countWrittenHeadings(`${headings}\n## 节1\n# 书名\n####### 太深`)).toBe(35);
  const prompt = continuationPrompt("写大纲", headings, 10);
  expect(prompt.split("\n\n").slice(0, 3)).toEqual([
    "写大纲",
    "## 已经写出的内容（请紧接着继续，不要重复）\n## 节35 ##\n正文".replace("## 节35 ##", headings.slice(-10, -3)),
    "请紧接着上面的内容继续写，直接输出后续正文，不要重复已有内容。",
  ]);
  expect(prompt).toContain("、节30（清单只列到这里，其后的小节同样已经写过）。\n已写完的小节严禁再次输出");
  expect(continuationPrompt("写", headings, 10, "只写对话")).toMatch(/\n\n## 续写要求\n只写对话$/);
  // The first character takes two code units, so the text has four and a limit of 3 falls in its
  // middle. The pattern finds a half without its partner.
  expect(continuationPrompt("写", "𠮷野家", 3)).not.toMatch(
    /[\ud800-\udbff](?![\udc00-\udfff])|(?<![\ud800-\udbff])[\udc00-\udfff]/,
  );
});

const request: GenerationRequest = {
  label: "第5章 雨夜",
  system: "你是作者",
  user: "写",
  temperature: 0.9,
  baseline: "",
  // Ignores the baseline. A continuation that kept this merge would lose "前半".
  merge: (_, text) => text,
  pendingSlot: "chapter-5",
  lengthControl: { targetWords: 3000, tolerancePercent: 30, buildCondenseRequest: () => request },
  buildRetryPrompt: () => ({ system: "", user: "写全章" }),
};

test("a continuation asks for the rest alone, also when the author wants another version of it", () => {
  const next = buildContinuationRequest(request, "前半");
  expect(next).toMatchObject({ label: "第5章 雨夜（接着写）", baseline: "前半", continuationRound: true });
  expect(next.buildRetryPrompt).toBeUndefined();
  expect(next.lengthControl).toBeUndefined();
  expect(next.merge(next.baseline, "后半")).toBe("前半后半");
});

test("what is kept against a crash is the whole text, however often it was continued", () => {
  const recovery = buildContinuationRequest(request, "一");
  const further = buildContinuationRequest(recovery, "二");
  // The call nests: "二" and "三" are joined first, then the earlier request puts "一" in front.
  expect(further.mirrorText?.("三")).toBe("一二三");
});

test.each([
  ["nothing while it is whole", { text: "甲", truncated: false }, ["乙"], { text: "甲", truncated: false, rounds: 0 }],
  [
    "until it is whole",
    { text: "甲", truncated: true },
    ["乙", "丙。"],
    { text: "甲乙丙。", truncated: false, rounds: 2 },
  ],
  [
    "as often as allowed",
    { text: "甲", truncated: true },
    ["乙", "丙", "丁", "戊"],
    { text: "甲乙丙丁", truncated: true, rounds: 3 },
  ],
  [
    "until a round fails",
    { text: "甲", truncated: true },
    ["乙", undefined],
    { text: "甲乙", truncated: true, rounds: 1 },
  ],
])("rounds ask for %s", async (_, start, parts, result) => {
  // Rounds count from 1. A part that ends with "。" is whole; a missing one stands for a failed
  // round, which isn't counted.
  const nextPart = async (_textSoFar: string, round: number) => {
    const text = parts[round - 1];
    return text === undefined ? undefined : { text, truncated: !text.endsWith("。") };
  };
  expect(await runContinuationRounds(start, nextPart, 3)).toEqual(result);
});
