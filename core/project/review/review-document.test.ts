/*
 * Pins the written form of the review report by going both ways: text is parsed into chapters and
 * issues, written out again and compared. The last test also hands the writer the old text, from
 * which it copies the block of a chapter that says the same as before instead of formatting it
 * anew.
 */
import { expect, test } from "vitest";
import { untidyDocuments } from "../../../testing/untidy-documents.ts";
import { parseIssueBlocks, parseReviewDoc, serializeReviewDoc } from "./review-document.ts";
import { upsertReviewChapter } from "./review-issues.ts";

const report = `# 体检报告

## 第12章 暗流
<!-- cid:ab12cd34 -->

### 开头太慢
- 类型：章节体检
- 维度：节奏与信息密度
- 严重度：高
- 引文：他推开门
- 问题：写天气
又插回忆
- 建议：提前开门
- 来源：本地规则
`;

test("a report reads back as it was written", () => {
  const chapters = parseReviewDoc(report);
  expect(chapters).toEqual([
    {
      index: 12,
      title: "暗流",
      id: "ab12cd34",
      issues: [
        {
          title: "开头太慢",
          kind: "pacing",
          dimension: "节奏与信息密度",
          severity: "高",
          quote: "他推开门",
          problem: "写天气\n又插回忆",
          advice: "提前开门",
          extra: [{ label: "来源", value: "本地规则" }],
        },
      ],
    },
  ]);
  expect(serializeReviewDoc(chapters)).toBe(report);
  expect(serializeReviewDoc([])).toBe("# 体检报告\n");
});

test.each([
  ["## 第 3 章", { index: 3, title: "" }, "## 第3章"],
  ["## 附录", { index: 0, title: "附录" }, "## 附录"],
])("heading %s", (heading, chapter, written) => {
  const parsed = parseReviewDoc(heading);
  expect(parsed).toMatchObject([chapter]);
  // A string given to toMatch need only occur in the text: chapter 3 has no issues, so a line
  // saying so follows its heading.
  expect(serializeReviewDoc(parsed)).toMatch(`# 体检报告\n\n${written}\n`);
});

test.each([
  ["- **维度**：对白", "- **问题**：**一问一答**"],
  ["- **维度：** 对白", "* **问题**: **一问一答**"],
])("a reply with its labels in bold is read like any other: %s", (dimension, problem) => {
  expect(parseIssueBlocks(`### **太慢**\n${dimension}\n${problem}`)).toMatchObject([
    { title: "太慢", dimension: "对白", problem: "**一问一答**" },
  ]);
});

// Only the first line of 类型 decides the kind, so 一致性 on the line below it leaves 乙 at pacing. The
// second marker falls to the field above it, the 问题 of 甲.
test("a kind is read from its own line, and a second marker is no id", () => {
  const text =
    "## 第1章\n<!-- cid:ab12cd34 -->\n### 甲\n- 类型：一致性体检（设定）\n- 问题：乱\n\n<!-- cid:ef56gh78 -->\n### 乙\n- 类型：节奏\n一致性";
  const [chapter] = parseReviewDoc(text);
  expect(chapter?.id).toBe("ab12cd34");
  expect(chapter?.issues.map(({ kind, problem }) => [kind, problem])).toEqual([
    ["consistency", "乱\n<!-- cid:ef56gh78 -->"],
    ["pacing", ""],
  ]);
});

test("untidy reports: what no review touched stays to the byte", () => {
  const titles = ["第1章 甲", "第2章", "附录"];
  const lines = [
    "<!-- cid:ab12cd34 -->",
    "### 太慢",
    "- 类型：一致性体检",
    "- 问题：写天气",
    "- 出处：二稿",
    "作者批注",
  ];
  for (const text of untidyDocuments({ titles, lines })) {
    const chapters = parseReviewDoc(text);
    // A blank text is left out because the writer then puts the report's title line first.
    if (text.trim()) expect(serializeReviewDoc(chapters, text)).toBe(text);
    const edited = serializeReviewDoc(upsertReviewChapter(chapters, { index: 9, title: "新", id: "" }, []), text);
    // The expected new chapter has neither issues nor notes, so the line that marks it as clean
    // must be dropped on reading. Sorting leaves the order of chapters out of the comparison.
    const entries = [...chapters, ...parseReviewDoc("## 第9章 新")].map((entry) => JSON.stringify(entry));
    expect(
      parseReviewDoc(edited)
        .map((entry) => JSON.stringify(entry))
        .sort(),
    ).toEqual(entries.sort());
  }
});
