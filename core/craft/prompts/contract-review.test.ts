/*
 * Pins the signing-editor prompt: which platform's role a directives text selects, and the exact
 * strings built for a fan-fiction book. Because the strings are compared whole, a change of
 * wording or section order in the builder fails here.
 */
import { expect, test } from "vitest";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { buildContractReviewPrompt, CONTRACT_REVIEW_ROLE, contractReviewRole } from "./contract-review.ts";

// The last row names no platform and still expects 番茄.
test.each([
  ["平台：起点", "起点小说", "番茄"],
  ["平台：番茄", "番茄小说", "起点"],
  ["关系线：无CP", "番茄小说", "起点"],
])("%s: the editor of %s knows nothing of %s", (directives, platform, other) => {
  const role = contractReviewRole(directives);
  expect(role).toContain(platform);
  expect(role).not.toContain(other);
});

test("the editor gets the premise, the story line and the opening", () => {
  // Every document is filled, so the exact system text below proves which ones are left out.
  const docs = {
    characters: "林舟",
    world: "青石镇",
    synopsis: "他要名字。",
    fandom: "## 原著名称\n青灯录",
    style: "短句。",
  };
  const { system, user } = buildContractReviewPrompt({
    persona: personaDocs({ genre: "玄幻" }, docs),
    rangeLabel: "第1~3章",
    chaptersText: " ",
    truncatedNote: "（只保留前 8000 字）",
  });
  expect(system).toBe(`${CONTRACT_REVIEW_ROLE}\n\n## 创作要求\n题材：玄幻\n\n## 故事主线\n他要名字。`);
  expect(user).toBe(`请审读以下作品的开篇（第1~3章），按约定格式输出签约评估报告。

## 开篇正文
（只保留前 8000 字）
（暂无正文）

请只针对上面给出的开篇正文输出评估；引文必须逐字摘自「开篇正文」。`);
});
