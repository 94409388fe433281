import { expect, test } from "vitest";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { charactersTemplate, worldTemplate } from "../../project/bible/new-book-documents.ts";
import { storylineTemplate } from "../../project/bible/storyline.ts";
import { ALL_CANON_SECTIONS, buildSystem } from "./system-prompt.ts";

const NOTHING_WRITTEN = `任务

## 创作要求
（未填写）

## 人物设定
（暂无）

## 世界观设定
（暂无）`;

test("the forms of a new book say nothing about it", () => {
  const forms = { characters: charactersTemplate(), world: worldTemplate(), synopsis: storylineTemplate() };
  expect(buildSystem("任务", personaDocs())).toBe(NOTHING_WRITTEN);
  expect(buildSystem("任务", personaDocs({}, forms))).toBe(NOTHING_WRITTEN);
});

test("what the author wrote into the story line's form goes along without the form", () => {
  const synopsis = storylineTemplate()
    .replace("（用一句话讲清主角是谁、想要什么、成败的代价是什么）", "他要名字。")
    .concat("\n## 备忘\n\n> 二伯不能死\n");
  expect(buildSystem("任务", personaDocs({}, { synopsis })).split("\n\n## 故事主线\n")[1]).toBe(
    `# 故事主线

## 一句话故事

他要名字。

## 主线梗概

## 主角目标与人物弧光

## 反派与阻力线

## 结局

## 关键转折与伏笔

## 备忘

> 二伯不能死`,
  );
});

test("the premise names the shape's curve and the genre's own selling point, then come the rules of a romance", () => {
  const system = buildSystem("任务", personaDocs({ genre: "甜宠", storyShape: "斩妖除魔", hook: "契约婚姻" }));
  expect(system).toContain(`## 创作要求
题材：甜宠
故事形状：斩妖除魔——低谷开局，随一次次讨伐逐级攀升，终局决一死战登至最高点
卖点（情感钩子）：契约婚姻

## 题材口径（现代言情：情感驱动；与角色说明里的通用网文准则冲突时以本节为准）
- `);
});

test.each([
  ["nothing said", { genre: "甜宠" }, false],
  ["the author's directive", { genre: "甜宠", directives: "关系线：无CP" }, true],
  ["the genre text", { genre: "甜宠 无CP" }, true],
  ["a directive against the genre text", { genre: "甜宠 无CP", directives: "关系线：有CP" }, false],
])("a romance without a couple is told so: %s", (_, premise, told) => {
  expect(buildSystem("任务", personaDocs(premise)).includes("本书没有 CP")).toBe(told);
});

test("while there is no premise, the genre that was asked for takes its place", () => {
  const system = buildSystem("任务", personaDocs({}, { genreHint: "甜宠" }));
  expect(system).toContain("## 创作要求\n（未填写）\n\n## 题材口径（现代言情");
  expect(buildSystem("任务", personaDocs({ genre: "甜宠" }, { genreHint: "" }))).not.toContain("题材口径");
});

test.each([
  ["a local doctor", { summary: "小镇医生开诊所", genre: "都市" }, ["原作人物红线", "剧情分岔"]],
  ["a traveller", { summary: "穿越成小镇医生", genre: "都市" }, ["主角知识边界", "原作人物红线", "剧情分岔"]],
  ["nobody yet", {}, ["主角知识边界", "原作人物红线", "剧情分岔"]],
])("a source work binds its fan fiction, and what the protagonist may know of it: %s", (_, premise, labels) => {
  const fandom = "## 原著名称\n\n- 名称：青灯\n";
  const system = buildSystem("任务", personaDocs(premise, { fandom }));
  expect([...system.matchAll(/^> (.+?)：/gm)].map(([, label]) => label)).toEqual(labels);
  expect(system.indexOf("> ")).toBeLessThan(system.indexOf("- 名称：青灯"));
});

test("a task that needs no documents still gets the style to write in", () => {
  const docs = { characters: "林舟", world: "镇子", synopsis: "主线", fandom: "## 原著名称\n青灯", style: "短句。\n" };
  expect(buildSystem("任务", personaDocs({}, docs), ALL_CANON_SECTIONS)).toBe(
    "任务\n\n## 创作要求\n（未填写）\n\n## 文风样例（请模仿其叙事节奏、句式与语言风格）\n短句。",
  );
});
