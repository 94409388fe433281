/*
 * Checks the contract report from both ends: which breaches of form are named, and what a single
 * chapter is told to change. The cases start from one sample reply and spoil or empty parts of it
 * by replacement, so a change to the sample's wording can leave a replacement without effect.
 */
import { expect, test } from "vitest";
import { CONTRACT_REPLY } from "../../../testing/reply-samples/report-samples.ts";
import { contractReviewInstructions, parseContractReview, validateContractReview } from "./contract-report.ts";

// Each row gives the full list of problems in order. A missing section is named once and not
// reported as empty too, and bold type around headings and labels makes no difference.
test.each([
  ["no report", "改得不错", []],
  [
    "headings and labels in bold",
    CONTRACT_REPLY.replace(/^- ([^：\n]+)：/gm, "- **$1**：").replace(/^(#+) (.*)/gm, "$1 **$2**"),
    [],
  ],
  ["a section is missing", CONTRACT_REPLY.replace("## 否决项自查", "## 否决项"), ["缺少「## 否决项自查」小节"]],
  [
    "verdict and level in other words",
    CONTRACT_REPLY.replace("：打磨后再提交", "：还行").replace("命中：疑似", "命中：是"),
    [
      "判定「还行」非法，只允许：建议提交 / 打磨后再提交 / 大概率拒签",
      "否决项「空洞水文」的命中档「是」非法，只允许：无 / 疑似 / 命中",
    ],
  ],
  [
    "nothing under the headings",
    (CONTRACT_REPLY.match(/^## .*/gm) ?? []).join("\n"),
    [
      "「编辑判定」小节没有内容",
      "「编辑判定」缺少判定值",
      "「否决项自查」小节没有任何条目",
      "「分维度评估」小节没有任何条目",
      "「修改优先级」小节没有任何条目",
    ],
  ],
  [
    "entries without title and values",
    CONTRACT_REPLY.replace(/^### .*/gm, "### ").replace(/- (命中|评分|问题)：.*\n/g, ""),
    [
      "否决项条目缺少小标题",
      "否决项「（无标题）」缺少命中档",
      "维度条目缺少小标题",
      "维度「（无标题）」的评分「（空）」非法，只接受 1~10 的 `N/10`",
      "维度「（无标题）」缺少问题描述",
    ],
  ],
])("a contract report is checked: %s", (_, text, problems) => expect(validateContractReview(text)).toEqual(problems));

test("a chapter gets the remarks that quote it, and every chapter those on the whole book", () => {
  const review = parseContractReview(CONTRACT_REPLY);
  if (!review) throw new Error("no report");
  // The line break inside 雨还在下 is deliberate: the remark on 主线清晰度 is expected although the text is
  // broken there.
  const instruction = contractReviewInstructions(review, "夜深了。\n雨还\n在下，灯灭了。", 2);
  // The fixed introduction is cut off, so only the parts that depend on the report are compared.
  expect(instruction.slice(instruction.indexOf("【编辑总评】"))).toBe(`【编辑总评】
判定：打磨后再提交
钩子够快，第二章塌了。

【否决项（全书级问题，务必消除本章中的对应表现）】
- 空洞水文（疑似）：第2章前半段连写三遍雨

【本章命中的问题】
- 主线清晰度（5/10）：读完两章不知道他要什么 改法：第1章末尾让他说出要找的人

【全书修改优先级（只落实能在本章完成的）】
1. 第2章砍掉回忆，直接进祠堂`);
  // Vetoes go to every chapter, so they have to be emptied before the closing note can appear. The
  // priorities remain and don't prevent it.
  const calm = contractReviewInstructions({ ...review, vetoes: [] }, "天亮了。", 3);
  expect(calm.endsWith("（报告没有定位到第3章的具体问题；若以上书级意见与本章无关，保持本章原样即可。）")).toBe(true);
  expect(calm).not.toContain("主线清晰度");
});

test("a report without anything to change is sound, and asks for nothing", () => {
  // A lone 无 counts as content when the form is checked, but not as a priority to carry out.
  const report = CONTRACT_REPLY.replace(/## 修改优先级[\s\S]*/, "## 修改优先级\n- 无\n");
  expect(validateContractReview(report)).toEqual([]);
  expect(parseContractReview(report)?.priorities).toEqual([]);
});
