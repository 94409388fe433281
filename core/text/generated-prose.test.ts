import { expect, test } from "vitest";
import { generatedProse, generatedText, rewrittenProse } from "./generated-prose.ts";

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
  ["# 灯下", "---\n\n**创作说明：**\n- 承接上一章的钩子。\n- 约 3000 字。", false],
  ["改写后：", "（说明：把长句拆开，增强悬念。）", false],
  ["药方在他手里。", "（说明：此药忌酒，三日后复诊。）", true],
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
  ["这一段是系统提示，后文还会引用原句，所以只做了很小的调整：", "如果想要更像童谣的唱词，告诉我，我再换一版。", false],
  ["这一段路他走了十年：", "如果想换一条船，告诉我。", true],
  ["第二天清晨", "她的小说停在第三章，没有错别字，也没有结尾。", true],
  ["检查。", "纸上写着四个字：\n\n未完待续", true],
  ["编辑的信只有一行。", "如果这个故事有下一章，我希望是你来写。", true],
  ["以下是她的回信：", "“要不要我帮你写第三章？”", true],
  ["他点开公告。", "调整说明：\n1. 副本延长一小时。\n\n他关掉公告。\n\n外面还在下雨。", true],
  ["第三章他背得出来。", "他在纸上写了三个字，又修改了说明。", true],
  ["检查结果：阴性。", "剧情还能这样改？", true],
  ["修正完成：误差为零。", "剧情还能这样改？", true],
  ["信很短。", "前后不过三字，却压得他喘不过气。", true],
  ["编辑只回了两个字。", "重写。\n\n他把稿纸撕了。", true],
])("a chapter between %j and %j keeps both: %j", (first, last, keeps) => {
  const story = "他把灯吹灭，推门出去，外面还在下雨。";
  const reply = `${first}\n\n${story}\n\n${last}`;
  expect(generatedProse(reply)).toBe(keeps ? reply : story);
});

test.each([
  ["精简版：他走了。", "他走了。"],
  ["续写：他走了。", "他走了。"],
  ["润色如下：他走了。", "他走了。"],
  ["润色：他走了。", "他走了。"],
  ["改写结果：他走了。", "他走了。"],
  ["修改后的内容：他走了。", "他走了。"],
  ["他走了。（共 4 字）", "他走了。"],
  ["他走了。（未完待续）", "他走了。"],
  ["他走了。（他没有回头。）", "他走了。（他没有回头。）"],
])("a remark in the same line as the text: %s", (reply, story) => expect(generatedProse(reply)).toBe(story));

test("a chapter's summary comes without the notes on it", () => {
  expect(generatedText("林舟开棺见空。\n\n修改说明：补强了钩子。")).toBe("林舟开棺见空。");
});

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
