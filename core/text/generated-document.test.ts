import { expect, test } from "vitest";
import {
  generatedDocument,
  generatedLedger,
  generatedSections,
  plainChoice,
  replyLines,
} from "./generated-document.ts";

test("a document leaves behind what the model said around it", () => {
  const reply = "好的，这是世界观：\n\n```markdown\n## **地理**\n\n旧都在**北**。\n```";
  expect(generatedDocument(reply)).toBe("## 地理\n\n旧都在**北**。");
  expect(generatedDocument("没有标题的一段。")).toBe("没有标题的一段。");
});

test.each([
  ["需要我继续展开第二卷吗？", false],
  ["需要我按这些意见直接改写本章吗？", false],
  ["这样可以吗？你希望我先改哪一条？", false],
  ["要我接着拆后面的章节吗？", false],
  ["你想用哪一条？我可以再写英文版。", false],
  ["想要更狠一点的版本吗？", false],
  ["我可以再等你三年。", true],
  ["如果你愿意，我可以直接出一版修订稿。", false],
  ["希望这份设定对你有所帮助！", false],
  ["以上修改是否符合您的预期？", false],
  ["祝创作顺利！", false],
  ["祝您入住愉快。", true],
  ["祝无霜性子冷，对自己要求极高。", true],
  ["离开前请确认门已锁好。", true],
  ["边民守在这里，是因为朝廷需要我们。", true],
  ["如需修改族谱，须请族老到场。", true],
  ["约 3000 字", true],
  ["以上为需要改动的两个小节，其余小节保持不变。", false],
  ["（其余内容保持不变）", false],
  ["（注：以上内容已按你的要求整理，未改动其他设定。）", false],
  ["以上三卷秘籍早已失传。", true],
  ["以上人物不得入城。", true],
  ["（注：守城须按旧例要求三日一换）", true],
])("the last line %s stays: %j", (line, stays) => {
  const text = "## 规矩\n\n夜里不过桥。";
  expect(generatedDocument(`${text}\n\n${line}`)).toBe(stays ? `${text}\n\n${line}` : text);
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
  ["all a level lower", "## 世界观\n### 地理\n旧都\n#### 桥", "## 地理\n", "# 世界观\n## 地理\n旧都\n### 桥"],
  ["all a level higher", "# 地理\n旧都\n## 桥\n# 风俗", "## 地理\n\n## 风俗\n", "## 地理\n旧都\n### 桥\n## 风俗"],
  [
    "titles in bold alone",
    "**地理**\n旧都\n**桥**在北。\n\n**风俗：**\n夜禁",
    "",
    "## 地理\n旧都\n**桥**在北。\n\n## 风俗\n夜禁",
  ],
  ["numbered titles", "## 一、地理\n旧都\n## 二、风俗", "", "## 地理\n旧都\n## 风俗"],
  ["one title with a number", "## 1. 地理\n旧都", "", "## 1. 地理\n旧都"],
  ["a table", "## 地理\n| 城 | 人口 |\n|---|---|\n| 青州 | 三万 |", "", "## 地理\n- 青州：人口 三万"],
  [
    "a table that the author has set himself",
    "## 地理\n| 城 | 人口 |\n|---|---|\n| 青州 | 三万 |",
    "## 地理\n|城|人口|\n|-|-|\n|青州|一万|",
    "## 地理\n| 城 | 人口 |\n|---|---|\n| 青州 | 三万 |",
  ],
])("%s", (_, reply, current, text) => expect(generatedSections(reply, current)).toBe(text));

test.each([
  ["- **状态**：埋设", "- 状态：埋设"],
  ["- **状态：** 埋设（第3章）", "- 状态：埋设"],
  ["- 埋设章：12（暂定）", "- 埋设章：12"],
  ["状态: 未定", "- 状态：未定"],
  ["* **别名**: 阿瑶、**瑶儿**", "- 别名：阿瑶、**瑶儿**"],
  ["- 内容：**一定**要还", "- 内容：**一定**要还"],
  ["【埋设章】第十二章", "- 埋设章：12"],
  ["- 埋设章：第3章《夜闯》", "- 埋设章：3"],
  ["- 埋设章：约28章", "- 埋设章：28"],
])("a ledger's line: %s", (line, plain) => {
  const choices = { 状态: ["埋设", "回收"] };
  expect(generatedLedger(`### 玉佩\n${line}`, ["状态", "别名", "内容", "埋设章"], choices)).toBe(`## 玉佩\n${plain}`);
});

test.each([
  ["- 【已知】林舟｜族谱", "- 已知：林舟｜族谱"],
  ["- **【目标】**：拿到药方", "- 目标：拿到药方"],
  ["- 【注意】我了解有限", "- 【注意】我了解有限"],
  ["- 【青灯观】、【白云观】", "- 【青灯观】、【白云观】"],
  ["+ 目标：拿到药方", "- 目标：拿到药方"],
  ["– 目标：拿到药方", "- 目标：拿到药方"],
  ["+ 3 点力量", "+ 3 点力量"],
])("a line in marks of its own: %s", (line, plain) => expect(replyLines(line)).toEqual([plain]));

test("entries in a list get their headings, but not the groups below one", () => {
  const ledger = (reply: string) => generatedLedger(reply, ["类型", "别名"]);
  expect(
    ledger("# 词表\n- **阿瑶**\n  - 类型：人物\n  - 别名：\n    - 瑶儿\n    - 苏瑶\n1. 祠堂\n   - 类型：地点"),
  ).toBe("# 词表\n## 阿瑶\n- 类型：人物\n- 别名：瑶儿、苏瑶\n## 祠堂\n- 类型：地点");
  const kinds = { 类型: ["人物", "地点"] };
  expect(
    generatedLedger(
      "# 词表\n## 一、人物\n### 阿瑶\n- 别名：瑶儿\n## 二、地点\n### 祠堂\n- 别名：（留空）",
      ["类型", "别名"],
      kinds,
    ),
  ).toBe("# 词表\n## 阿瑶\n- 类型：人物\n- 别名：瑶儿\n## 祠堂\n- 类型：地点\n- 别名：");
  const own = "# 词表\n## 阿瑶\n- 类型：人物";
  expect(generatedLedger(own.replace("## ", "# 人物\n## "), ["类型"], kinds)).toBe(own);
  expect(ledger("## 阿瑶\n- 基本：\n  - 类型：人物")).toBe("## 阿瑶\n- 基本：\n- 类型：人物");
});

test("what stands below a label is its value, with a dash in it or not", () => {
  const reply = "- 位置：祠堂\n- 状态：\n  - 断了左臂——不能握剑";
  expect(replyLines(reply)).toEqual(["- 位置：祠堂", "- 状态：断了左臂——不能握剑"]);
});

test("bare labels get their dash, but not beside a line that has one", () => {
  expect(replyLines("## 甲\n位置：祠堂\n他说完就走。\n## 乙\n- 位置：渡口\n注：无")).toEqual([
    "## 甲",
    "- 位置：祠堂",
    "他说完就走。",
    "## 乙",
    "- 位置：渡口",
    "注：无",
  ]);
});

test.each([
  ["可借鉴(局部可取)。", "可借鉴（局部可取）"],
  ["**可借鉴**", "可借鉴（局部可取）"],
  ["可借鉴的不多", "可借鉴的不多"],
])("the choice %s is %s", (value, choice) => expect(plainChoice(value, ["可借鉴（局部可取）"])).toBe(choice));
