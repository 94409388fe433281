import { expect, test } from "vitest";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { fandomTemplate } from "../../project/bible/new-book-documents.ts";
import { injectSettings } from "./setting-injection.ts";

const sources = (chapterSummary: string) => ({ chapterSummary, volumeNoteText: "", contextSources: [] });
const trigger = { entities: [], alwaysInclude: [], maxTokens: 2000, worldAlwaysInclude: [], worldMaxTokens: 1500 };

test("a book that is no fan fiction hears nothing of a source work", () => {
  const persona = personaDocs({}, { fandom: fandomTemplate() });
  const { persona: bible, ...texts } = injectSettings(persona, trigger, sources("他推开门。"), 40_000);
  expect([bible.fandom, ...Object.values(texts)].join("")).toBe("");
});

test("people of a source work come by the name that stands in their text, because it was too long for the list", () => {
  const people = [
    "- 艾莉丝·冯·罗森海姆：艾莉丝·冯·罗森海姆（艾莉丝），公爵之女",
    "- 伊莉雅丝菲尔：伊莉雅丝菲尔·冯·爱因兹贝伦（伊莉雅），圣杯之女",
    "- 楚子航：楚子航是会长，话很少",
  ];
  const fandom = `${fandomTemplate().replace("- 姓名：", people.join("\n"))}`;
  const named = (summary: string) =>
    injectSettings(personaDocs({}, { fandom }), trigger, sources(summary), 40_000).fandomRosterText;
  expect(named("艾莉丝推开门。")).toBe(people[0]);
  expect(named("伊莉雅推开门。")).toBe(people[1]);
  expect(named("会长推开门。")).toBe("");
});

test("the first chapter of a new book is told the rules of its world, though nothing names them yet", () => {
  const persona = personaDocs({}, { world: "# 世界观\n\n## 时代背景\n\n## 规则与禁忌\n\n夜里不能点灯。\n" });
  const injected = injectSettings(persona, trigger, sources("他推开门。"), 40_000);
  expect(injected.worldTriggeredText).toBe("### 规则与禁忌\n\n夜里不能点灯。");
});

test.each([
  ["周安带着林舟翻墙而出。", "### 周安（茶贩）\n- 身份：茶贩"],
  ["林青带着林舟翻墙而出。", ""],
])("a card whose heading says who he is comes by his name alone: %s", (summary, card) => {
  const characters = "## 林舟\n- 身份：逃犯\n\n## 周安（茶贩）\n- 身份：茶贩\n\n## 林青（前世）\n- 身份：女官\n";
  const injected = injectSettings(personaDocs({}, { characters }), trigger, sources(summary), 40_000);
  expect(injected.canonTriggeredText).toBe(card);
});

test("people whose cards are headed by their part in the story come when they are named, and are noted by name", () => {
  const characters = "## 主角\n- 姓名：骆平\n\n## 女主\n- 姓名：许南乔\n\n## 对手\n- 姓名：秦望\n";
  const injected = injectSettings(personaDocs({}, { characters }), trigger, sources("许南乔带来一张纸。"), 40_000);
  expect(injected.canonTriggeredText).toBe("### 女主\n- 姓名：许南乔");
  expect(injected.canonInjection).toEqual({ always: ["主角", "骆平"], hit: ["女主", "许南乔"], dropped: [] });
});
