/*
 * Checks the reviews of the outline and of the story line: reading a score, judging the form, and
 * turning the remarks into an instruction for the model. Both reviews start from sample replies,
 * which some cases alter by replacement.
 */
import { expect, test } from "vitest";
import { OUTLINE_REVIEW_REPLY, SYNOPSIS_REVIEW_REPLY } from "../../../testing/reply-samples/report-samples.ts";
import { parseSynopsis } from "../bible/storyline.ts";
import {
  outlineReviewInstruction,
  outlineReviewVerdict,
  parseOutlineReview,
  parseSynopsisReview,
  renderSynopsisForReview,
  synopsisReviewInstruction,
  validateOutlineReview,
  validateSynopsisReview,
} from "./plan-reports.ts";
import { scoreOutOfTen } from "./report-reader.ts";

// 0 stands for any score that can't be used, so 0/10 is refused like 11/10 or a scale other than
// ten.
test.each([
  [" 8 / 10 ", 8],
  ["08/10", 8],
  ["10/10", 10],
  ["8分", 0],
  ["0/10", 0],
  ["11/10", 0],
  ["4/5", 0],
  ["", 0],
])("the score %j is %i", (text, score) => expect(scoreOutOfTen(text)).toBe(score));

test("each report has its own verdicts, and volumes without remarks are no fault", () => {
  // The only volume entry is replaced by a sentence in brackets. That has to pass as a filled
  // section, and the instruction must then leave out its heading for volumes.
  const calm = OUTLINE_REVIEW_REPLY.replace(/### 第三卷.*\n.*\n.*/, "（各卷均无结构性问题）");
  expect(validateOutlineReview(calm)).toEqual([]);
  expect(validateOutlineReview(calm.replace("建议修订", "主线成立"))).toEqual([
    "判定「主线成立」非法，只允许：结构可行 / 建议修订 / 推倒重来",
  ]);
  expect(validateSynopsisReview(SYNOPSIS_REVIEW_REPLY)).toEqual([]);
  // A text that is no report has an empty verdict.
  expect([outlineReviewVerdict(calm), outlineReviewVerdict("无")]).toEqual(["建议修订", ""]);
  expect(outlineReviewInstruction(parseOutlineReview(calm) ?? expect.fail())).not.toContain("逐卷意见");
});

test("an appended section is no part of the report, and a repeated one adds to it", () => {
  const dimension = "## 分维度评估\n### 结局兑现度\n- 评分：6/10\n- 问题：没收";
  // The entry 对抗 has the shape of a dimension but stands under a heading the review doesn't know,
  // so it is passed over. The second 分维度评估 is read on from the first, which puts 结局兑现度 last.
  const review = parseOutlineReview(`${OUTLINE_REVIEW_REPLY}\n\n## 情节多样性\n### 对抗\n- 评分：1/10\n\n${dimension}`);
  expect(review?.dimensions.map(({ name }) => name)).toEqual(["主线贯穿度", "爽点密度", "结局兑现度"]);
});

test("an outline is revised where the editor found it weak, volume by volume", () => {
  // If parsing gives undefined, `expect.fail` throws, so the test ends here and the type is
  // narrowed as well.
  const instruction = outlineReviewInstruction(parseOutlineReview(OUTLINE_REVIEW_REPLY) ?? expect.fail());
  // The count of volumes to be rewritten matches the remarks: one remark, one volume. Of the
  // dimensions only 爽点密度 with 5/10 appears, while 主线贯穿度 is left out.
  expect(instruction.slice(instruction.indexOf("【编辑判定】"))).toBe(`【编辑判定】
判定：建议修订
前两卷立得住，第三卷重复。

【修改优先级（按顺序落实）】
1. 第三卷换对手

【逐卷意见（按卷名落实，未提到的卷保持原样）】
- 第三卷 旧账：换张地图又查一遍案 改法：把对手换成三叔

本轮只输出以上 1 卷的整块补丁（卷标题与原文逐字一致，含该卷全部章节）；其余卷一个字都不要输出。

【低分维度意见】
- 爽点密度（5/10）：第三卷八章没有兑现 改法：第24章补一次当众翻案`);
  const storyline = synopsisReviewInstruction(parseSynopsisReview(SYNOPSIS_REVIEW_REPLY) ?? expect.fail());
  expect(storyline).toContain("六个小节的标题与结构保持不变");
  expect(storyline).not.toContain("低分");
});

test("the editor sees which sections of the story line are still empty", () => {
  // Only one section is filled, yet six parts come out, since the empty ones keep their heading
  // and get a placeholder. The split also shows that no blank line trails after the last.
  const text = renderSynopsisForReview(parseSynopsis("## 结局\n他留下。"));
  expect(text.split("\n\n")).toHaveLength(6);
  expect(text).toContain("## 一句话故事\n（未填写）\n\n");
  expect(text).toContain("## 结局\n他留下。\n\n");
});
