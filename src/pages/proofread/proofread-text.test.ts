/*
 * Checks the rules on short texts: what proofreadText finds and fixes, that countProofIssues
 * counts the same, and what checkPlatformRules says of a chapter's title and length. Many rows
 * hold text that must stay as it is, since a rule that goes too far would change what the author
 * meant. The last tests give long, monotonous texts to proofreadText and stripMarkdown, and limit
 * the time.
 */
import { expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import { checkPlatformRules, proofPresetById } from "./platform-presets.ts";
import { countProofIssues, proofreadText } from "./proofread-text.ts";
import { stripMarkdown } from "./rules/markdown-marks.ts";

// A row is a name, a text and the fixed text. Where the third is undefined, the parameter's
// default puts in the text itself: nothing may change.
test.each([
  ["one sentence, five fixes", '他说："走吧,别回头..." 她点头。。', "他说：“走吧，别回头……”她点头。"],
  [
    "the gap behind a mark that becomes a wide one",
    '他走了, 她笑了. "走吧! " 他说: 好... 走',
    "他走了，她笑了。“走吧！”他说：好……走",
  ],
  ["marks of the wrong width", "好吧.\n真的?他问!", "好吧。\n真的？他问！"],
  ["numbers, English and doubled calls stay", "3.14\nOK.\n好!!\n中文 English, and more.\nC++, 是的", undefined],
  [
    "two periods are no ellipsis, three full stops are one",
    "走了..\n走了。。。\n走…了\n走……了",
    "走了..\n走了……\n走……了\n走……了",
  ],
  ["dashes", "他--走了\n他—走了\na--b\n2020--2021年\n他——走了", "他——走了\n他——走了\na--b\n2020--2021年\n他——走了"],
  ["blanks within a line, but not around it", "　　中 文， 好　了　\n 中文 ", "　　中文，好了　\n 中文 "],
  ["the dot in a foreign name", "约翰.史密斯和艾伦.维克走了.他们没回头.", "约翰.史密斯和艾伦.维克走了。他们没回头。"],
  [
    "blanks that part verses and names",
    "三月五日 晴\n床前明月光　疑是地上霜\n他念：“天王盖地虎 宝塔镇河妖。”来的有张三 李四 王五，都不认识。",
    undefined,
  ],
  ["a dot between words, where sentences end otherwise", "雷恩.冯.哈布斯来了。\n规则一.不许点灯。", undefined],
  ["numbers beside a wide blank", "力量 12　敏捷 8　体质 9", undefined],
  ["the columns of a status panel", "姓名：林舟  种族：人族\nHP: 10　MP: 20", undefined],
  [
    "speech that was never closed turns no other speech round",
    '"走！他说。\n"快走！"\n"走！他说。',
    '"走！他说。\n“快走！”\n"走！他说。',
  ],
  ["both kinds of marks in one line", '“走！"他说，"快走！”', "“走！”他说，“快走！”"],
  ["what a programmer types", '他敲下print("你好")。', undefined],
  ["inches are no speech", '一块5"3的板子，他说"好"。', undefined],
  [
    "a rule line goes whole, but not the one between two scenes",
    "# 雨夜\n---\n他走了。\n - - - \n第二天。\n***\n```",
    "雨夜\n\n他走了。\n - - - \n第二天。\n\n",
  ],
  ["Markdown at the start of lines", "# 一\n> 二\n  - 三\n```js\n-四\n#五", "一\n二\n  三\n\n-四\n#五"],
  ["emphasis", "**重点**和__要点__\n**整句话，都是重点。**\n~~删~~`码`", "重点和要点\n整句话，都是重点。\n删码"],
  ["masked words", "你他**的，给老子**！\n滚你妈**的**！\n你****混蛋****", undefined],
  [
    "waves, blanks to fill in, names of files and faces",
    "不要嘛~~讨厌~~\n姓名____年龄____\nmy__old__file给你\n>_<",
    undefined,
  ],
  [
    "links, but not what the author put into brackets",
    "![图](a.png)和[书](http://a/b)\n[长剑](破损)\n[a](b",
    "图和书\n[长剑](破损)\n[a](b",
  ],
])("fixes: %s", (_, text, fixed = text) => {
  expect(proofreadText(text).fixed).toBe(fixed);
  // The fixed text goes through again and must come out the same, so no fix may make something
  // that another rule or a second run would change.
  expect(proofreadText(fixed).fixed).toBe(fixed);
});

// A row is one test, and its sentences arrive as separate arguments. A sentence can hold a wrong
// word by chance, across the border of two right ones: 可以经过 contains 以经, which is otherwise fixed
// to 已经.
test.each([
  [
    "毫无耐心",
    "早已后悔",
    "可以经过",
    "荷兰球队",
    "这样做为了谁",
    "何以经营",
    "谁做为什么",
    "争辩认为",
    "王侯车驾",
    "轻松驰骋",
  ],
  ["他深沉缅怀", "精简炼丹的步骤", "烟未消弥漫开来", "用银针炙烤", "改编篡改过", "又急燥热难当", "心里提防碍于情面"],
  [
    "他早已后背发凉",
    "以防碍事",
    "那天骄健步上前",
    "邪祟高声怪笑",
    "她沉迷团战",
    "要做为期三天的训练",
    "小兰球技很好",
    "势必竟全功",
  ],
  ["普通谍战片", "度过渡假", "一幅射日图", "深陷井底", "他未必竟全功", "足以经受", "他按装备分组", "她无耐性"],
])("two right words beside each other are no wrong one", (...sentences) => {
  expect(sentences.filter((text) => proofreadText(text).issues.length > 0)).toEqual([]);
});

test("wrong words, and those of which only the author can tell", () => {
  const text = "他以经走了，做为兄弟，必竟无耐。既使如此，鬼鬼崇崇的人也走头无路。外交通谍里藏着迷团，巨大幅射。";
  const { issues, fixed } = proofreadText(text);
  expect(fixed).toBe(
    "他已经走了，作为兄弟，毕竟无奈。既使如此，鬼鬼祟祟的人也走投无路。外交通牒里藏着谜团，巨大辐射。",
  );
  expect(issues.find(({ fixable }) => !fixable)?.message).toBe("「既使」多半是「即使」之误，请人工确认");
});

test("a note to the reader is mentioned, and the fixes in it are made", () => {
  const { issues, fixed } = proofreadText(
    "\uFEFF正文。\r\n　　PS：明天加更,谢谢\r\n求月票\r\n求他别走\r\nPS5到了\n求推荐信的人",
  );
  // Lines are counted across both kinds of line ending. A note is reported without its indent, and
  // the comma in it is a finding of its own.
  expect(issues.map(({ rule, line, before, fixable }) => [rule, line, before, fixable])).toEqual([
    ["authorNote", 2, "PS：明天加更,谢谢", false],
    ["punctWidth", 2, ",", true],
    ["authorNote", 3, "求月票", false],
  ]);
  // The byte order mark is gone and CRLF has become LF; proofreadChapter is what puts a chapter's
  // own endings back.
  expect(fixed).toBe("正文。\n　　PS：明天加更，谢谢\n求月票\n求他别走\nPS5到了\n求推荐信的人");
});

test("what is counted is what is found", () => {
  const text = '# 他说："走吧,别回头..." 她以经\n- - -\n既使**如此**，求月票';
  const { issues, fixCount } = proofreadText(text);
  const counts = countProofIssues(text);
  expect([counts.issues, counts.fixable]).toEqual([issues.length, fixCount]);
  for (const [rule, count] of counts.byRule) expect(issues.filter((issue) => issue.rule === rule)).toHaveLength(count);
});

// Title, words, number in the outline, expected rules. In the second row 十二 isn't 13 and 1999
// words are one short of 2000, so it gives both. 第1十章 gives no number to compare, and 0 words give
// no length notice.
test.each([
  ["第十二章 风起", 2000, 12, []],
  ["第十二章 风起", 1999, 13, ["platformTitle", "platformLength"]],
  ["第一〇五章 雨", 6001, 105, ["platformLength"]],
  ["第1十章", 0, 3, []],
  ["第 7 回", 2000, 8, ["platformTitle"]],
])("a platform's expectations of %s with %i words as chapter %i", (title, words, index, rules) => {
  const issues = checkPlatformRules({ title, words, index }, proofPresetById("qidian"));
  expect(issues.map(({ rule }) => rule)).toEqual(rules);
});

/** Imported texts may bring anything. Time that grows with the square of a line would be minutes here. */
test.each([...' \n[!*_`~"“.…-—#>', "](", "[](", "[a](中", "**，**", "**甲，**甲 ", "甲 "])(
  "a line of %j is read at once",
  async (piece) => {
    // The count is divided by the length of the piece, so the text is about 150,000 characters
    // long whatever the piece: 50,000 times "[](" or 75,000 times "](".
    const text = `甲${piece.repeat(150_000 / piece.length)}乙`;
    expect(await cpuTime(() => [proofreadText(text), stripMarkdown(text)])).toBeLessThan(5000);
  },
);
