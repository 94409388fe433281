import { expect, test } from "vitest";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { buildSynopsisReviewPrompt, SYNOPSIS_REVIEW_ROLE } from "./storyline-review.ts";

test("the story line is in the request alone, the rest of the story bible beside the role", () => {
  const docs = { characters: "林舟", world: "青石镇", synopsis: "他要名字。", style: "短句。" };
  const { system, user } = buildSynopsisReviewPrompt({
    persona: personaDocs({ genre: "玄幻" }, docs),
    synopsisText: "\n他要名字。\n",
    plannedTotal: 120,
  });
  expect(system).toBe(
    `${SYNOPSIS_REVIEW_ROLE}\n\n## 创作要求\n题材：玄幻\n\n## 人物设定\n林舟\n\n## 世界观设定\n青石镇`,
  );
  expect(user).toBe(`请评审以下作品的故事主线（全书计划约 120 章），按约定格式输出主线评审报告。

## 被评故事主线
他要名字。

请只针对上面给出的故事主线输出评审；不要复述主线内容。`);
});
