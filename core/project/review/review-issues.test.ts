/*
 * Follows findings from a parsed reply into the report: they are checked for gaps, given ids and
 * replacements, and filed under a chapter that is matched by its number or its id. The last two
 * tests work on the report's text instead, where whole sections move to new numbers and take title
 * and id from the outline.
 */
import { expect, test } from "vitest";
import { untidyDocuments } from "../../../testing/untidy-documents.ts";
import { parseIssueBlocks, parseReviewDoc, type ReviewChapter } from "./review-document.ts";
import {
  isLocalRuleIssue,
  localRuleReplacement,
  makeLocalRuleIssue,
  normalizeSeverity,
  PACING_DIMENSIONS,
  removeReviewChapter,
  renumberReviews,
  reviewIssueId,
  saysNoIssue,
  upsertReviewChapter,
  validateReviewIssues,
} from "./review-issues.ts";

test("a reply that keeps to no form is refused with a reason for each issue", () => {
  expect(validateReviewIssues([])).toEqual(["没有解析出任何问题条目"]);
  // The second heading holds nothing but an ideographic space, so its title is empty and the
  // messages name it by its position, 第 2 条.
  const issues = parseIssueBlocks("### 开头太慢\n- 维度：节奏\n- 严重度：中\n###\u3000\n- 问题：乱");
  expect(validateReviewIssues(issues, PACING_DIMENSIONS)).toEqual([
    "「开头太慢」的维度「节奏」不在约定维度表里",
    "「开头太慢」缺少问题描述",
    "「第 2 条」缺少小标题",
    "「第 2 条」缺少维度",
    "「第 2 条」缺少严重度",
  ]);
});

// The last two replies both contain a phrase that the pattern accepts. The line break rules out
// the first of them, and the length the second: 12 + 8 × 5 = 52 characters, over the limit of 40.
test.each([
  ["本章没有发现明显的问题。", true],
  ["未发现硬伤", true],
  ["无任何意见", true],
  ["这里有一个问题", false],
  ["好的，我来看看。", false],
  ["#### 节奏\n主角没有明显的问题意识。", false],
  [`本章没有明显的问题，但是${"开头太慢，".repeat(8)}`, false],
])("%s says that nothing is wrong: %s", (reply, nothing) => expect(saysNoIssue(reply)).toBe(nothing));

test("a local rule's issue is known by its source and carries its replacement", () => {
  const finding = { title: "人名", dimension: "人设", severity: "中", problem: "写错", advice: "改" };
  const issue = makeLocalRuleIssue({ ...finding, quote: " 林婉 ", extra: [{ label: "替换为", value: "林晚" }] });
  expect(isLocalRuleIssue(issue)).toBe(true);
  expect(localRuleReplacement(issue)).toEqual({ from: "林婉", to: "林晚" });
  expect(localRuleReplacement({ ...issue, quote: "林晚" })).toBeNull();
  // The source stands first in the extra fields, so slice(1) leaves the replacement but takes away
  // what marks the issue as a local rule's.
  expect(localRuleReplacement({ ...issue, extra: issue.extra.slice(1) })).toBeNull();
  expect([" 严重 ", "low", "一般"].map(normalizeSeverity)).toEqual(["high", "low", "medium"]);
  expect(reviewIssueId(5, issue)).toMatch(/^health:5:人设:[0-9a-z]{6}$/);
});

test("a chapter's entry is replaced and removed by its number or by its id", () => {
  const entry = (index: number, id = ""): ReviewChapter => ({ index, title: "", id, issues: [] });
  const chapters = [entry(3), entry(4, "ab12cd34"), entry(5), entry(7)];
  // Entry 4 matches by its id and entry 5 by its number. The first match is replaced and moves to
  // place 5, and the other is dropped, so the chapter is not listed twice.
  const numbers = upsertReviewChapter(chapters, { index: 5, title: "新", id: "ab12cd34" }, []).map(
    ({ index }) => index,
  );
  expect(numbers).toEqual([3, 5, 7]);
  expect(removeReviewChapter(chapters, { index: 0, id: "ab12cd34" })).toHaveLength(3);
  expect(removeReviewChapter(chapters, { index: 9, id: "" })).toBe(chapters);
});

/**
 * Each id is one below its number: chapter1 belongs to 甲, which is now chapter 2.
 */
const outline = ["新", "甲", "乙", "丙"].map((title, i) => ({ index: i + 1, title, id: `chapter${i}` }));
const review =
  "# 体检报告\n我的批注\n\n## 第1章 旧名\n<!-- cid:chapter1 -->\n\n### 慢\n散\n\n## 附录\n一\n\n## 第2章 乙\n\n### 快\n";

// 附录 has no number and takes the place of the entry before it, so after the swap it stands behind
// the chapter that is now 2. Equal places keep their order: when chapter 1 is removed, its section
// stays in front of the old chapter 2, which becomes 1.
test.each([
  [
    "a chapter in front",
    [
      [1, 2],
      [2, 3],
    ],
    "## 第2章 甲\n<!-- cid:chapter1 -->\n\n### 慢\n散\n\n## 附录\n一\n\n## 第3章 乙\n<!-- cid:chapter2 -->\n\n### 快\n",
  ],
  [
    "a chapter removed",
    [
      [1, null],
      [2, 1],
    ],
    "## 旧名\n<!-- cid:chapter1 -->\n\n### 慢\n散\n\n## 附录\n一\n\n## 第1章 新\n<!-- cid:chapter0 -->\n\n### 快\n",
  ],
  ["two chapters merged", [[2, 1]], "## 第1章 旧名\n<!-- cid:chapter1 -->\n\n### 慢\n散\n\n### 快\n\n## 附录\n一\n\n"],
  [
    "two chapters swapped",
    [
      [1, 2],
      [2, 1],
    ],
    "## 第1章 新\n<!-- cid:chapter0 -->\n\n### 快\n\n## 第2章 甲\n<!-- cid:chapter1 -->\n\n### 慢\n散\n\n## 附录\n一\n\n",
  ],
  ["nothing that concerns it", [[7, 8]], review.slice(review.indexOf("## "))],
] as [string, [number, number | null][], string][])("reviews follow their chapters: %s", (_, numbers, sections) => {
  expect(renumberReviews(review, new Map(numbers), outline)).toBe(`# 体检报告\n我的批注\n\n${sections}`);
});

test("untidy reports: no issue gets lost when the chapters move", () => {
  const lines = ["<!-- cid:ab12cd34 -->", "### 太慢", "- 类型：一致性体检", "- 问题：写天气", "作者批注"];
  for (const text of untidyDocuments({ titles: ["第1章 甲", "第2章", "附录"], lines })) {
    const moved = renumberReviews(
      text,
      new Map([
        [1, 2],
        [2, 3],
      ]),
      outline,
    );
    const issues = (report: string) =>
      parseReviewDoc(report).flatMap((chapter) => chapter.issues.map(({ title }) => title));
    expect(issues(moved).toSorted()).toEqual(issues(text).toSorted());
    // No pair gives 1 as a new number, so an entry found there would be one that had not moved.
    expect(parseReviewDoc(moved).some(({ index }) => index === 1)).toBe(false);
  }
});
