import { expect, test } from "vitest";
import {
  generatedDocument,
  generatedLedger,
  generatedProse,
  generatedSections,
  plainChoice,
  replyLines,
  rewrittenProse,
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
  ["好的，以下是第三章的正文：", "如需调整，请随时告诉我。", false],
  ["根据您提供的梗概，我为您创作了第四章：", "如果需要调整情节或人物的语气，请随时告诉我。", false],
  ["好的，我会按你的要求续写第四章。", "希望这一章符合你的期待！", false],
  ["**正文：**", "以上就是第四章的内容。", false],
  ["（接上文）", "如需继续写第五章，请告诉我。", false],
  ["当然，这一章里没有英雄。", "如果我能续写这一章，我会让你活着。", true],
  ["以下是这封信的全文：", "如果还要船，请随时告诉我。", true],
  ["这是故事的另一个版本：", "需要我的时候，你在吗？", true],
  ["```", "```", false],
  ["好的，我知道了。", "希望你会喜欢。", true],
  ["以下是我的供词：", "以上是第三小队的名单。", true],
  ["这是他第三次修改遗嘱：", "他写道：\n\n以上是遗嘱的第三个版本。", true],
  ["以下是润色后的段落，保留了原意：", "希望你喜欢这个版本。", false],
  ["第三章 灯下", "（全文约 3000 字）", false],
  ["**第三章：灯下**", "---\n\n**修改说明：**\n1. 收紧了动作。\n\n2. 删了重复。", false],
  ["# 灯下", "---\n**修改说明：**\n- 删了重复。\n\n需要我把第二章也照这个思路调整吗？", false],
  ["好的，以下是修改后的正文：", "修改说明：\n1. 删了重复。\n\n你希望我先看哪一处？", false],
  ["# 灯下", "（修改说明：删了重复。）", false],
  ["修改后的第3章：\n\n# 灯下\n\n## 第3章 灯下", "---\n\n主要改动：\n- 删了重复。", false],
  ["他打开公告。", "主要调整：\n- 副本延长一小时。", true],
  ["编辑来信了。", "修改内容：下周一交稿。", true],
  ["## 第三章 灯下\n\n---", "（全文约 3000 字）", false],
  ["好的，接着上一章继续写：", "希望这一章符合你的期待！", false],
  ["【改写后】", "需要我继续调整其他部分吗？", false],
  ["好的，接着写：", "如果你愿意，我可以继续写第四章，把顾家的冲突展开。", false],
  ["（接上文）", "是否需要我继续创作下一章？\n\n您也可以直接进入第四章。", false],
  ["压缩后：", "（压缩后约 2100 字）", false],
  ["修改后的正文如下：", "这个版本您觉得怎么样？", false],
  ["【修订稿】", "（未完待续）\n\n（全文约 2100 字，较原文减少三成）", false],
  ["---", "已修正的错别字：\n发胡 → 发糊\n油低伞 → 油纸伞", false],
  ["第二天清晨", "她的小说停在第三章，没有错别字，也没有结尾。", true],
  ["检查。", "纸上写着四个字：\n\n未完待续", true],
  ["编辑的信只有一行。", "如果这个故事有下一章，我希望是你来写。", true],
  ["以下是她的回信：", "“要不要我帮你写第三章？”", true],
  ["他点开公告。", "调整说明：\n1. 副本延长一小时。\n\n他关掉公告。\n\n外面还在下雨。", true],
  ["第三章他背得出来。", "他在纸上写了三个字，又修改了说明。", true],
])("a chapter between %j and %j keeps both: %j", (first, last, keeps) => {
  const story = "他把灯吹灭，推门出去，外面还在下雨。";
  const reply = `${first}\n\n${story}\n\n${last}`;
  expect(generatedProse(reply)).toBe(keeps ? reply : story);
});

test.each([
  ["精简版：他走了。", "他走了。"],
  ["他走了。（共 4 字）", "他走了。"],
  ["他走了。（未完待续）", "他走了。"],
  ["他走了。（他没有回头。）", "他走了。（他没有回头。）"],
])("a remark in the same line as the text: %s", (reply, story) => expect(generatedProse(reply)).toBe(story));

test("a title that the author has in his text stays when it is rewritten", () => {
  const reply = "第三章 灯下\n\n灯灭了。";
  expect([rewrittenProse(reply, "第三章 灯\n\n灯亮着。"), rewrittenProse(reply, "灯亮着。")]).toEqual([
    reply,
    "灯灭了。",
  ]);
});

test("（其余段落保持不变） goes behind a shorter version of a chapter, and stays below a part of it", () => {
  const chapter = "雨下了一夜，城门外的火把灭了大半。\n\n林舟站在墙下，听见城楼上有人咳嗽。";
  const remark = "\n\n（其余段落保持不变）";
  const shorter = "雨下了一夜，火把灭了。林舟听见有人咳嗽。";
  expect(rewrittenProse(shorter + remark, chapter)).toBe(shorter);
  const part = `${chapter.slice(0, chapter.indexOf("\n"))}${remark}`;
  expect(rewrittenProse(part, chapter)).toBe(part);
});

test("what a model says behind the last sentence of a part can be seen", () => {
  const chapter = "雨下了一夜。\n\n林舟站在墙下。\n\n没有人来开门。";
  const part = "雨停了。\n\n林舟站在墙下。（后文不变）";
  expect(rewrittenProse(part, chapter)).toBe("雨停了。\n\n林舟站在墙下。\n\n（后文不变）");
});

test("what the old chapter has already is the author's, however much it sounds like a model", () => {
  const chapter = "以下为审讯笔录正文：\n\n他站在墙下。\n\n希望大家会喜欢这一章。求收藏！";
  expect(rewrittenProse(`${chapter}\n\n希望这个版本符合你的要求！`, chapter)).toBe(chapter);
});

test("a story begins below the line that parts it from the plan", () => {
  expect(generatedProse("---\n\n# 第三章 夜闯\n\n雨下了一夜。\n\n---\n\n天亮了。")).toBe(
    "雨下了一夜。\n\n---\n\n天亮了。",
  );
});

test("what a screen in the story shows costs no line around it", () => {
  const [before, shown, after] = ["他打开终端。", "警告：余额不足，请在三日内补齐。", "他按了回车。"];
  expect(generatedProse([before, "```", shown, "```", after].join("\n"))).toBe([before, shown, after].join("\n"));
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
