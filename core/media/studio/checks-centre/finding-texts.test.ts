import { expect, test } from "vitest";
import { INSTRUCTION_MAX } from "../../../ai/author-text.ts";
import type { ConsistencyIssue } from "../../../project/review/check-issue.ts";
import type { ReviewIssueState } from "../../../studio/studio-protocol.ts";
import {
  chapterInstruction,
  consistencyInstruction,
  fandomEventsFilled,
  messagesByChapter,
  readableIssueLabel,
} from "./finding-texts.ts";

const opinion = (title: string, problem: string) =>
  ({ dimension: "节奏", title, problem, advice: "删" }) as ReviewIssueState;

test("an instruction holds whole opinions only, and tells how many", () => {
  expect(chapterInstruction([opinion("拖沓", "太长"), opinion("重复", "两遍")])).toBe(
    "请按下面 2 条体检意见修改本章，其余内容（情节、人物、文风）保持不变：\n1. 【节奏】拖沓\n问题：太长\n建议：删\n2. 【节奏】重复\n问题：两遍\n建议：删",
  );
  const long = chapterInstruction(Array.from({ length: 9 }, () => opinion("拖沓", "长".repeat(900))));
  expect(long.length).toBeLessThanOrEqual(INSTRUCTION_MAX);
  expect([long.startsWith("请按下面 4 条"), long.endsWith("\n建议：删"), long.match(/【节奏】/g)?.length]).toEqual([
    true,
    true,
    4,
  ]);
});

const issue = (message: string, ...chapters: number[]) =>
  ({ message, occurrences: chapters.map((chapter) => ({ chapter })) }) as ConsistencyIssue;

test("what is wrong with a chapter is listed once each, ten at most, in the order of the book", () => {
  const many = Array.from({ length: 10 }, (_, at) => issue(`甲${at}`, 5, 5));
  const byChapter = messagesByChapter([...many, issue("乙".repeat(300), 5, 2, 0)]);
  expect([...byChapter].map(([chapter, messages]) => [chapter, messages.length])).toEqual([
    [2, 1],
    [5, 11],
  ]);
  const lines = consistencyInstruction(byChapter.get(5) ?? []).split("\n");
  expect([lines.length, lines.at(-1)]).toEqual([11, "10. 甲9"]);
  expect(consistencyInstruction(byChapter.get(2) ?? []).split("\n")[1]).toBe(`1. ${"乙".repeat(120)}`);
});

test.each([
  ["drift:林清", "写法漂移「林清」"],
  ["resurrection:苏叶", "疑似复活「苏叶」"],
  ["health:3:拖沓:x1", "第3章 拖沓（已不在报告中）"],
  ["health:3", "体检意见（已不在报告中）"],
  ["other:甲", "other:甲"],
  ["甲", "甲"],
])("%s reads as %s", (id, label) => expect(readableIssueLabel(id)).toBe(label));

test.each([
  ["# 档\n## 原作关键事件（选填）\n\n  - 学院祭：初遇\n", true],
  ["## 原作关键事件\n## 原作红线\n- 不死", false],
  ["- 学院祭", false],
])("whether %j lists events", (text, filled) => expect(fandomEventsFilled(text)).toBe(filled));
