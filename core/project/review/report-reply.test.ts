import { expect, test } from "vitest";
import { findsNoFault, reviewFindings, withPlainFields } from "./report-reply.ts";

test.each([
  ["- **判定**：**打磨后再提交**", "- 判定：打磨后再提交"],
  ["- **判定：**打磨后再提交", "- 判定：打磨后再提交"],
  ["- 判定：强对标（值得深拆）。", "- 判定：强对标（值得深拆）"],
  ["- 命中：无（未发现）", "- 命中：无"],
  ["- 命中：无法判断", "- 命中：无法判断"],
  ["- 命中：⚠️ 疑似", "- 命中：疑似"],
  ["- 严重程度：中", "- 严重度：中"],
  ["- 评分：6 / 10 分", "- 评分：6/10"],
  ["- 评分：6.5/10", "- 评分：6/10"],
  ["- 评分：**8 分**", "- 评分：8/10"],
  ["- 评分：8/100", "- 评分：8/100"],
  ["- 评分：6-7/10", "- 评分：6/10"],
  ["- 评分：7/10 ~ 8/10", "- 评分：7/10"],
  ["- 评分：★★★☆☆ **6/10**", "- 评分：6/10"],
  ["### 爽点密度（★★★☆☆ 6/10）", "### 爽点密度\n- 评分：6/10"],
  ["### 爽点密度（6-7/10）", "### 爽点密度\n- 评分：6/10"],
  ["  维度：「对白」、视角", "- 维度：对白"],
  ["- 维度：节奏", "- 维度：节奏与信息密度"],
  ["- 维度：「悬念」（章末）", "- 维度：章末悬念"],
  ["- 维度：章", "- 维度：章"],
  ["- 维度：文笔", "- 维度：文笔"],
  ["- 严重度：高（会弃书）", "- 严重度：高"],
  ["- 引文：**他**走了。", "- 引文：**他**走了。"],
  ["- 引文：（无）", "- 引文："],
  ["- 引文：见全章", "- 引文："],
  ["1. 建议：先改开头", "1. 建议：先改开头"],
  ["1. **第2章**砍掉回忆", "1. 第2章砍掉回忆"],
])("%s is read as %s", (written, meant) => expect(withPlainFields(written)).toBe(meant));

test.each([
  ["entries on the level of their section", "## 分维度评估\n## 爽点密度\n- 评分：7/10"],
  ["a level lower", "### 分维度评估\n#### 爽点密度\n- 评分：7/10"],
  ["titles in bold alone", "**分维度评估**\n\n1. **爽点密度**\n评分：7/10"],
  ["a numbered section with a remark", "## 二、分维度评估（共 1 项）\n### 爽点密度\n- 评分：7/10"],
  ["a table", "## 分维度评估\n| 维度 | 评分 |\n|:---|---:|\n| 爽点密度 | 7/10 |"],
])("a report's form: %s", (_, reply) =>
  expect(withPlainFields(reply).replaceAll("\n\n", "\n")).toBe("## 分维度评估\n### 爽点密度\n- 评分：7/10"),
);

test("entries have their fields by other names and in their titles, each section in a form of its own", () => {
  const reply =
    "## 分维度评估\n**1. 爽点密度（7/10）**\n- 亮点：够密\n- 修改建议：保持\n## 逐卷意见\n### 第一卷\n- 亮点：稳\n- 问题：慢";
  expect(withPlainFields(reply)).toBe(
    "## 分维度评估\n### 爽点密度\n- 评分：7/10\n- 问题：够密\n- 建议：保持\n## 逐卷意见\n### 第一卷\n- 亮点：稳\n- 问题：慢",
  );
});

test("a remark behind a volume's title in bold leaves its findings with it", () => {
  const notes = (first: string, second: string) => `## 逐卷意见\n${first}\n- 问题：重复\n\n${second}\n- 问题：太急`;
  expect(withPlainFields(notes("**第二卷 收灯人**（4章）", "**第三卷 未点亮**"))).toBe(
    notes("### 第二卷 收灯人（4章）", "### 第三卷 未点亮"),
  );
});

const FINDING = "### 亮点太少\n- 类型：章节体检\n- 维度：对白\n- 严重度：中\n- 引文：\n- 问题：太静\n- 建议：先写敲门";

test.each([
  "### 亮点\n- 章末停得好。",
  "### 本章亮点\n- 引文：骆平修灯。\n- 亮点：短",
  "### 总评\n节奏稳，改完可以发。",
  "### 整体评价：7/10\n- 优点：稳\n- 建议：保持",
  "**亮点**\n- 章末停得好。",
  "**总评：7/10**，改完可以发。",
])("praise and a summary are no findings, and belong to none: %j", (said) => {
  const [finding] = reviewFindings(FINDING);
  expect(finding).toMatchObject({ title: "亮点太少", problem: "太静", advice: "先写敲门", extra: [] });
  expect(reviewFindings(`${said}\n\n${FINDING}`)).toEqual([finding]);
  expect(reviewFindings(`${FINDING}\n\n${said}`)).toEqual([finding]);
});

test("what a finding says behind a blank line is still its own", () => {
  const reply = FINDING.replace("- 问题：", "\n- 亮点：开头短\n- 问题：");
  expect(reviewFindings(reply)).toMatchObject([{ problem: "太静", extra: [{ label: "亮点", value: "开头短" }] }]);
});

test("of two words for one field the first counts, and the other stays", () => {
  const reply = "### 太慢\n- 优点：稳\n- 不足：慢";
  expect(withPlainFields(reply)).toBe("### 太慢\n- 优点：稳\n- 问题：慢");
});

test("a field is renamed only where its section asks for the other name", () => {
  const entry = "### 节奏曲线\n- 评分：7/10\n- 亮点：收得快";
  expect(withPlainFields(`## 分维度分析\n${entry}`)).toBe(`## 分维度分析\n${entry}`);
});

test("what is said below a verdict goes behind the field that follows", () => {
  const reply = (verdict: string) => `## 编辑判定\n${verdict}\n- 总评：钩子够快。`;
  const plain = "## 编辑判定\n- 判定：打磨后再提交\n- 总评：钩子够快；补充：第二章塌了";
  expect(withPlainFields(reply("- 判定：打磨后再提交\n  - 补充：第二章塌了"))).toBe(plain);
  expect(withPlainFields(reply("- 判定：打磨后再提交（补充：第二章塌了）"))).toBe(plain);
  expect(withPlainFields(reply("- **判定**\n  - 打磨后再提交\n  - 补充：第二章塌了"))).toBe(plain);
});

test.each([
  ["无问题", true],
  ["好的，以下是体检结果：\n\n**无问题**\n\n如需深入检查，请告诉我。", true],
  ["### 无问题", true],
  ["无问题。\n\n钩子够快，可以发布。", true],
  ["无问题。\n\n### 亮点\n- 章末停得好。", true],
  ["总评：没有发现问题。", true],
  ["### 亮点\n- 章末停得好。", false],
  ["无问题。\n\n### 只有一处\n- 类型：章节体检", false],
  ["#### 印象\n主角没有明显的问题意识。", false],
])("%j finds no fault: %j", (reply, isFaultless) => expect(findsNoFault(reply)).toBe(isFaultless));
