/*
 * Builds review requests from a small persona and checks the user message alone: its exact text
 * for one genre, and the added norms for another.
 */
import { expect, test } from "vitest";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { buildOutlineReviewPrompt } from "./outline-review.ts";

function request(genre: string, foreshadowText?: string): string {
  // The directives name a platform on purpose, so that the last test can prove the norms do not
  // repeat it.
  const persona = personaDocs({ genre, directives: "平台：番茄" });
  const input = { persona, scopeLabel: "卷规划", plannedTotal: 60, outlineText: "", foreshadowText };
  return buildOutlineReviewPrompt(input).user;
}

test("a power book is judged by the role alone, with the ledger to check off", () => {
  expect(
    request("玄幻", "- 「缺角灵牌」"),
  ).toBe(`请评审以下作品的卷规划（全书计划约 60 章），按约定格式输出大纲评审报告。

## 被评大纲
（暂无大纲）

## 伏笔台账（对账清单，供「伏笔与反转布局」维度逐条核对）
- 「缺角灵牌」

请只针对上面给出的大纲输出评审；不要复述大纲内容。`);
});

test("another book brings its own norms, none of them a platform's", () => {
  const [, norms] = request("悬疑").split("\n\n## 本书口径");
  expect(norms).toMatch(/不适用于本书.+\n\n请只针对上面给出的大纲/);
  expect(norms).not.toContain("番茄");
});
