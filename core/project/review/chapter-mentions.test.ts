/*
 * Checks how chapter numbers are read out of a text and how a report's mentions are rewritten when
 * chapters move or go.
 */
import { expect, test } from "vitest";
import { parseChapterList, renumberMentions } from "./chapter-mentions.ts";

// The fifth row yields nothing for three reasons: 5~3 runs backwards, 1~300 spans more than 200,
// and 0 is no chapter.
test.each([
  ["第3章、第7~9章", [3, 7, 8, 9]],
  ["第 7 ~ 9 章；第3 章 - 第 4章", [7, 8, 9, 3, 4]],
  ["第7至8章、第10–11章", [7, 8, 10, 11]],
  ["3, 3，4", [3, 4]],
  ["第5~3章、1~300、0", []],
  ["无", []],
])("chapters in %j", (text, chapters) => expect(parseChapterList(text)).toEqual(chapters));

test.each([
  ["第2章砍掉回忆，直接进祠堂", "第3章砍掉回忆，直接进祠堂"],
  ["- 涉及章节：第1章、第2~4章", "- 涉及章节：第1章、第3、5章"],
  ["第3章没有交代", "已删的章没有交代"],
  ["第2、3章重复", "第3章重复"],
  ["原作第2章与《青灯录》第2章", "原作第2章与《青灯录》第2章"],
  ["- 引文：他翻到第2章。", "- 引文：他翻到第2章。"],
])("a report follows its chapters: %s", (written, now) => {
  // 第2~4章 covers 2, 3 and 4, which become 3, none and 5. The rest are no longer neighbours, hence
  // 第3、5章.
  const numbers = new Map([
    [1, 1],
    [2, 3],
    [3, null],
    [4, 5],
  ]);
  expect(renumberMentions(written, numbers)).toBe(now);
});

test("the report on the plan names its chapters by their new numbers, and no finding for one that is gone", () => {
  const report = "- 第2章｜冲突｜第1章已写明｜建议：改\r\n- 第1章|失效|甲|乙\r\n- 第3章｜微调｜丙｜丁\r\n";
  const numbers = new Map([
    [1, 2],
    [2, null],
  ]);
  expect(renumberMentions(report, numbers)).toBe(
    "- 已删的章｜冲突｜第2章已写明｜建议：改\r\n- 第2章|失效|甲|乙\r\n- 第3章｜微调｜丙｜丁\r\n",
  );
});
