import { expect, test } from "vitest";
import { storylineTemplate } from "../../project/bible/storyline.ts";
import { type BrainstormScope, buildBrainstormContext } from "./brainstorm-context.ts";
import { BRAINSTORM_MODES, mergeBrainstormModes } from "./brainstorm-modes.ts";
import { parseBrainstormItems } from "./brainstorm-reply.ts";

test.each<[string, string, string[]]>([
  ["numbered, after an opening phrase", "好的，候选如下：\n1. 雨夜\n续行\n2、灯下", ["雨夜\n续行", "灯下"]],
  ["fenced", "```markdown\n1) 雨夜\n2) 灯下\n```", ["雨夜", "灯下"]],
  ["counted in brackets, as their own points are", "1）雨夜\n  （1）续行\n2）灯下", ["雨夜\n  （1）续行", "灯下"]],
  ["bulleted", "- 雨夜\n* 灯下\n• 归舟", ["雨夜", "灯下", "归舟"]],
  ["three plain lines", "雨夜\n\n灯下\n归舟", ["雨夜", "灯下", "归舟"]],
  [
    "with a last paragraph, and a word on all of them",
    "1. 灯下\n2. 他守夜。\n\n这几个人，一个个回来了。\n\n以上古大帝之名！\n\n以上走向可任选其一。",
    ["灯下", "他守夜。\n\n这几个人，一个个回来了。\n\n以上古大帝之名！"],
  ],
  ["two plain lines are one text", "雨夜\n灯下", ["雨夜\n灯下"]],
  ["pros stay in the text unless asked for", "1. 雨夜\n利：快\n2. 灯下", ["雨夜\n利：快", "灯下"]],
  ["nothing", "```\n```", []],
  [
    "eleven are one too many",
    Array.from({ length: 11 }, (_, i) => `${i + 1}. 第${i}`).join("\n"),
    Array.from({ length: 10 }, (_, i) => `第${i}`),
  ],
])("ideas: %s", (_, reply, texts) => expect(parseBrainstormItems(reply).map((item) => item.text)).toEqual(texts));

test("a pro and a con leave the idea's text, and a long idea is cut", () => {
  const [first, second] = parseBrainstormItems(`1. 走水路\n  利：快\n  弊: 船家认得他\n2. ${"长".repeat(501)}`, {
    withProsCons: true,
  });
  expect(first).toEqual({ text: "走水路", pros: "快", cons: "船家认得他" });
  expect(second?.text).toBe(`${"长".repeat(500)}……`);
});

test.each([
  ["bullets", "1. **走水路**：夜里走\n   - **利：** 快\n   - 弊：吵\n2. 走山路\n   - 利：静"],
  ["bold numbers", "**1. 走水路**：夜里走\n- 利：快\n- 弊：吵\n\n**2. 走山路**\n- 利：静"],
  ["bullets for the ideas, too", "- 走水路：夜里走\n  - 利：快\n  - 弊：吵\n- 走山路\n  - 利：静"],
  [
    "other words, and a picture",
    "方向一：走水路：夜里走\n✅ 优点：快 ⚠️ 缺点：吵\n\n方向二：走山路\n- 优势：静\n\n以上两条可以合写。",
  ],
  ["the ideas themselves", "1. 走水路：夜里走（利：快；弊：吵）\n2. 走山路；利：静"],
  [
    "the ideas in a table",
    "| 序号 | 走向 | 利 | 弊 |\n|---|---|---|---|\n| 1 | 走水路：夜里走 | 快 | 吵 |\n| 2 | 走山路 | 静 | |\n\n**推荐**：优先 2。",
  ],
])("pros and cons are found behind %s", (_, reply) => {
  expect(parseBrainstormItems(reply, { withProsCons: true })).toEqual([
    { text: "走水路：夜里走", pros: "快", cons: "吵" },
    { text: "走山路", pros: "静" },
  ]);
});

test("a risk beside the con adds to it", () => {
  const [idea] = parseBrainstormItems("1. 走水路\n- 利：快\n- 弊：吵\n- 风险：船家认得他\n2. 走山路", {
    withProsCons: true,
  });
  expect(idea).toEqual({ text: "走水路", pros: "快", cons: "吵；船家认得他" });
});

test("a preset named like a built-in mode rewrites it, any other joins the list", () => {
  const merged = mergeBrainstormModes(BRAINSTORM_MODES, [
    { name: " 反转 ", instruction: "只要身份反转" },
    { name: "打斗", instruction: "三招之内" },
  ]);
  expect(merged[1]).toMatchObject({ id: "twist", label: "反转", instruction: "只要身份反转", source: "builtin" });
  expect(merged.slice(6)).toEqual([{ id: "preset:打斗", label: "打斗", instruction: "三招之内", source: "preset" }]);
  expect(BRAINSTORM_MODES[1]?.instruction).not.toBe("只要身份反转");
});

const BOOK = {
  bookTitle: "雨夜",
  premise: { genre: "悬疑", conflict: "查案", hook: "死者来信", summary: "" },
  synopsis: "信从井里来。",
};

test.each<[BrainstormScope, string]>([
  [
    { scope: "book", bookOutline: [{ volumeTitle: "第一卷", chapterTitles: ["第1章 来信"] }] },
    "### 故事主线\n信从井里来。\n\n### 全书卷章\n第一卷\n- 第1章 来信",
  ],
  [
    {
      scope: "book",
      bookOutline: [
        { volumeTitle: "第一卷", chapterTitles: Array.from({ length: 400 }, () => "很久以前的一个晚上") },
        { volumeTitle: "第二卷", chapterTitles: ["长".repeat(2980)] },
      ],
    },
    `### 故事主线\n信从井里来。\n\n### 全书卷章\n第一卷（前 400 章略）\n第二卷\n- ${"长".repeat(2980)}`,
  ],
  [
    {
      scope: "volume",
      volume: { title: "第一卷", brief: "入局", chapters: [{ title: "来信", summary: "长".repeat(81) }] },
    },
    `### 本卷卷走向\n入局\n\n### 本卷章节\n- 来信：${"长".repeat(80)}…`,
  ],
  [
    { scope: "chapter", chapter: { index: 2, title: "", prevRecap: "信到了。", text: "夜里。" } },
    "本章：第2章\n上一章提要：信到了。\n### 本章已写正文（末尾部分）\n夜里。",
  ],
  [
    { scope: "selection", selection: { text: " 井。 ", after: "他回头。" } },
    "### 选区原文\n井。\n\n### 后文（仅供衔接参考，不是发散对象）\n他回头。",
  ],
])("the context of a $scope", (scope, expected) => {
  const head = "《雨夜》\n题材：悬疑\n核心冲突：查案\n卖点（核心悬念）：死者来信\n\n";
  expect(buildBrainstormContext({ ...BOOK, ...scope })).toBe(head + expected);
});

test("a new book's form for the story line is no part of the context", () => {
  const context = buildBrainstormContext({ ...BOOK, synopsis: storylineTemplate(), scope: "book" });
  expect(context).toMatch(/死者来信$/);
});
