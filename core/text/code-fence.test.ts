/*
 * Checks when a fence counts as a wrapper and when it belongs to the text.
 */
import { expect, test } from "vitest";
import { stripCodeFence, withoutFenceLines } from "./code-fence.ts";

test.each([
  ["a fenced reply", " ```markdown\n\n# 大纲\n```\n", "# 大纲"],
  ["a closing fence on the last line", "```\n大纲```", "大纲"],
  ["a block within the document", "```markdown\n一\n```js\nx\n```\n二\n```", "一\n```js\nx\n```\n二"],
  ["two blocks", "```\n一\n```\n和\n```\n二\n```", "```\n一\n```\n和\n```\n二\n```"],
  ["words before the block", "如下：\n```\n一\n```", "如下：\n```\n一\n```"],
  ["an open fence", "```\n一", "```\n一"],
  ["no fence", " 一 ", "一"],
])("%s", (_, reply, text) => expect(stripCodeFence(reply)).toBe(text));

test("a document that never holds code loses every fence line", () => {
  // The bare fence after 书 keeps the reply from being unwrapped as one block, so here the fences
  // go line by line.
  expect(withoutFenceLines("```md\n# 书\n```\n好的\n  ```\n## 节\n```")).toBe("# 书\n好的\n## 节");
  expect(withoutFenceLines("```\r\n## 节\r\n```")).toBe("## 节");
});
