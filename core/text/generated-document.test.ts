import { expect, test } from "vitest";
import { generatedDocument, generatedLedger, generatedSections } from "./generated-document.ts";

test("a document leaves behind what the model said around it", () => {
  const reply = "好的，这是世界观：\n\n```markdown\n## **地理**\n\n旧都在**北**。\n```";
  expect(generatedDocument(reply)).toBe("## 地理\n\n旧都在**北**。");
  expect(generatedDocument("没有标题的一段。")).toBe("没有标题的一段。");
});

test.each([
  [
    "sections alone stand under the document's title",
    "好的：\n## 地理\n旧都",
    "# 世界观设定\n\n## 地理\n",
    "# 世界观设定\n\n## 地理\n旧都",
  ],
  ["a title of its own counts", "# 世界观\n## 地理", "# 世界观设定\n", "# 世界观\n## 地理"],
  ["a document without a title gets none", "## 地理", "## 地理\n旧都", "## 地理"],
])("%s", (_, reply, current, text) => expect(generatedSections(reply, current)).toBe(text));

test.each([
  ["- **状态**：埋设", "- 状态：埋设"],
  ["- **状态：** 埋设", "- 状态： 埋设"],
  ["* **别名**: 阿瑶、**瑶儿**", "* 别名： 阿瑶、**瑶儿**"],
  ["- 内容：**一定**要还", "- 内容：**一定**要还"],
])("the label of a ledger's line: %s", (line, plain) =>
  expect(generatedLedger(`## 玉佩\n${line}`)).toBe(`## 玉佩\n${plain}`),
);
