import { expect, test } from "vitest";
import type { ReviewIssue } from "../project/review/review-issues.ts";
import { reviewIssueId } from "../project/review/review-issues.ts";
import { evaluateFirstChapterGate, type FirstChapterGateInput } from "./first-chapter-gate.ts";

const issue = (title: string, more: Partial<ReviewIssue> = {}): ReviewIssue => ({
  title,
  kind: "consistency",
  dimension: "人设",
  severity: "高",
  quote: "",
  problem: "",
  advice: "",
  extra: [],
  ...more,
});
const ISSUES = [issue("年龄"), issue("称呼"), issue("节奏", { kind: "pacing" }), issue("小事", { severity: "低" })];

test.each<[string, Partial<FirstChapterGateInput>, boolean, number]>([
  ["a new chapter is held up", {}, true, 2],
  ["the author only wants to hear of it", { mode: "warn" }, false, 2],
  ["chapter 1 itself may be mended", { targetIndex: 1 }, false, 0],
  ["a chapter that is there may be rewritten", { targetWritten: true }, false, 0],
  [
    "findings that he dismissed hold up nothing",
    { ignoredIssues: ISSUES.map((found) => reviewIssueId(1, found)) },
    false,
    0,
  ],
])("%s", (_, more, blocked, high) => {
  const review = [{ index: 1, title: "开端", id: "", issues: ISSUES }];
  const input = { review, ignoredIssues: [], targetIndex: 3, targetWritten: false, mode: "block", ...more } as const;
  expect(evaluateFirstChapterGate(input)).toMatchObject({ blocked, high });
});
