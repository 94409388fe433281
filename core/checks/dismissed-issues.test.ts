import { expect, test } from "vitest";
import {
  degenerationIssueLabel,
  ignoredTermIssues,
  lintIssueLabel,
  pacingIssueLabel,
  phraseIssueLabel,
  staleReviewIssueLabel,
} from "./dismissed-issues.ts";

test.each([
  [lintIssueLabel, "lint:repetition:12:40:3", "第12章 · repetition"],
  [lintIssueLabel, "lint:x", "lint:x"],
  [degenerationIssueLabel, "degeneration:truncated:7:120:0", "第7章 · 疑似截断"],
  [degenerationIssueLabel, "degeneration:constructor:7:1:0", "第7章 · constructor"],
  [phraseIssueLabel, "phrase:microAction:3:10:4", "第3章 · 微动作复读"],
  [phraseIssueLabel, "lint:microAction:3:10:4", "lint:microAction:3:10:4"],
  [pacingIssueLabel, "pacing:noLowland:2", "第2卷 · 全卷无低谷"],
  [pacingIssueLabel, "pacing:climaxRun:2:18", "第2卷 第18章 · 连续爽点无回落"],
  [staleReviewIssueLabel, "health:5:开篇钩子:0a1b2c", "第5章 开篇钩子（已不在报告中）"],
])("%o names %s", (label, id, text) => {
  expect(label(id)).toBe(text);
});

test("a dismissed word shows how its list takes it today", () => {
  const ignored = ["cliche:甲", "profanity:甲：乙", "lint:甲:1", "profanity:丙", "profanity:丁"];
  const list = { mustFix: ["甲：乙"], warn: ["甲：乙", "丙"] };
  expect(ignoredTermIssues(ignored, "profanity", list).map(({ word, level }) => [word, level])).toEqual([
    ["甲：乙", "error"],
    ["丙", "warn"],
    ["丁", null],
  ]);
});
