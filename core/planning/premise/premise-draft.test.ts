import { expect, test } from "vitest";
import { parsePremise } from "../../project/bible/premise.ts";
import { sanitizePremiseDraft } from "./premise-draft.ts";

test.each([
  [
    "a polite line, a fence, no title and a count with words",
    "好的：\n```markdown\n## 一句话简介\n外卖员看见寿命\n\n## 计划章数：约120章\n```",
    "# 创作要求\n\n## 一句话简介\n外卖员看见寿命\n\n## 计划章数\n\n120",
  ],
  [
    "bold headings",
    "# **创作要求**\n## **一句话简介**\n外卖员\n## **计划章数**\n\n大约 80 章。\n",
    "# 创作要求\n## 一句话简介\n外卖员\n## 计划章数\n\n80",
  ],
  [
    "a count with a remark",
    "# 创作要求\n\n## 计划章数\n约 120 章（三卷，每卷 40 章）",
    "# 创作要求\n\n## 计划章数\n120",
  ],
  [
    "words in bold",
    "# 创作要求\n\n## 题材\n**民国志怪悬疑**（单元故事）\n\n## 一句话简介\n寿数 = 年龄 * 2，**不能**改，**也不能**卖",
    "# 创作要求\n\n## 题材\n民国志怪悬疑（单元故事）\n\n## 一句话简介\n寿数 = 年龄 * 2，不能改，也不能卖",
  ],
  ["a rough count", "# 创作要求\n\n## 计划章数\n40章左右", "# 创作要求\n\n## 计划章数\n40"],
  ["a plain number", "# 创作要求\n\n## 计划章数\n120", "# 创作要求\n\n## 计划章数\n120"],
  ["no number at all", "# 创作要求\n\n## 计划章数\n看情况", "# 创作要求\n\n## 计划章数\n看情况"],
  ["a text without headings", "外卖员看见寿命。", "外卖员看见寿命。"],
])("cleans a brief with %s", (_, reply, text) => expect(sanitizePremiseDraft(reply)).toBe(text));

test("what a brief calls unchanged is what the author has", () => {
  const current = parsePremise("# 创作要求\n\n## 题材\n志怪\n");
  const reply = "# 创作要求\n\n## 题材\n（不变）\n\n## 基调\n冷";
  expect(sanitizePremiseDraft(reply, current)).toBe("# 创作要求\n\n## 题材\n志怪\n\n## 基调\n冷");
});
