import { expect, test } from "vitest";
import { untidyDocuments } from "../../../testing/untidy-documents.ts";
import {
  addEntityAlias,
  buildEntityNameIndex,
  deadToWarnOf,
  entityAliasMap,
  isEntityListMade,
  listDeadCharacters,
  parseEntities,
  validateEntities,
  withDeathsOfChapter,
  withReportedDeaths,
  withReturnsOfChapter,
} from "./entities.ts";

test("an entry keeps what it has no field for", () => {
  const text =
    "# 实体词表\n## 林晚\n- 类型：人物\n- 别名：小李、李哥, 阿李\n- 首现章：第3章\n- 死亡章：9\n- 师承：药谷\n 散";
  expect(parseEntities(text)).toEqual([
    {
      title: "林晚",
      type: "人物",
      aliases: ["小李", "李哥", "阿李"],
      status: "",
      firstChapter: undefined,
      deathChapter: 9,
      extra: [{ label: "师承", value: "药谷" }],
      notes: ["散"],
    },
  ]);
  expect(validateEntities("## 青云宗\n- 类型：势力\n## 青云宗\n## \n## ")).toEqual([
    "实体「青云宗」重复出现",
    "实体「（未命名）」重复出现",
  ]);
});

test("a shared name belongs to the first entry when it is looked up, and to the last in the alias groups", () => {
  const entries = parseEntities("## 张无\n- 别名：阿无、甲\n## 张无忌\n- 别名：阿无");
  expect(buildEntityNameIndex(entries)).toEqual([
    { name: "张无忌", title: "张无忌" },
    { name: "张无", title: "张无" },
    { name: "阿无", title: "张无" },
  ]);
  const aliases = entityAliasMap(entries);
  expect([aliases.get("张无"), aliases.get("阿无")]).toEqual([
    ["张无", "阿无", "甲"],
    ["张无忌", "阿无"],
  ]);
});

const list = "# 实体\r\n\r\n## 林晚　\r\n- 类型：人物\r\n- 别名：小晚, 阿晚\r\n### 旧稿\n## 青云宗\r\n";

test.each([
  ["into the line", "林晚", "林婉", list.replace("小晚, 阿晚", "小晚、阿晚、林婉")],
  ["as a line below the heading", "青云宗", "青云", `${list.slice(0, -2)}\r\n- 别名：青云\r\n`],
  ["not twice", "林晚", " 阿晚 ", list],
  ["not to an unknown entry", "林婉", "阿婉", list],
  ["not over several lines", "林晚", "阿婉\n## 新", list],
  ["not without a name", "林晚", " ", list],
])("an alias comes %s", (_, title, alias, text) => expect(addEntityAlias(list, title, alias)).toBe(text));

test("untidy lists: an alias is added once and changes nothing else", () => {
  for (const text of untidyDocuments({ titles: ["林晚", "苏瑶"], lines: ["- 别名：小晚", "- 别名", "- 类型：人物"] })) {
    const before = parseEntities(text);
    const added = addEntityAlias(text, "苏瑶", "师姐");
    expect(addEntityAlias(added, "苏瑶", "师姐")).toBe(added);
    const target = before.findIndex(({ title }) => title === "苏瑶");
    const after = parseEntities(added);
    expect(after.map(({ aliases, ...entry }) => entry)).toEqual(before.map(({ aliases, ...entry }) => entry));
    expect(after.filter((_, i) => i !== target)).toEqual(before.filter((_, i) => i !== target));
    if (target >= 0) expect(after[target]?.aliases).toContain("师姐");
  }
});

test("only people who died in an earlier chapter are dead, the first first", () => {
  const dead = (title: string, chapter: number, type = "", status = "死亡") =>
    `## ${title}\n- 类型：${type}\n- 状态：${status}\n- 死亡章：${chapter}\n`;
  const text = dead("乙", 9) + dead("甲", 3) + dead("丙", 10) + dead("剑", 1, "法宝") + dead("丁", 2, "人物", "存活");
  const entries = parseEntities(`${text}## 戊\n- 状态：死亡`);
  expect(listDeadCharacters(entries, 10).map(({ name }) => name)).toEqual(["甲", "乙"]);
  expect(listDeadCharacters(entries, 10, 1)).toHaveLength(1);
  expect(listDeadCharacters(entries, Number.NaN)).toEqual([]);
});

test.each([
  ["by another of his names", ["老周（掌柜）"], { 周铁: 5, 韩七: 2 }],
  ["his body is found", ["韩七"], { 韩七: 2 }],
  ["earlier than in the old text", ["铁山"], { 铁山: 5, 韩七: 2 }],
  ["nobody knows which of the two", ["大哥"], { 韩七: 2 }],
  ["in no list yet", ["阿青"], { 韩七: 2, 阿青: 5 }],
  ["a namesake of his", ["长老（刑堂）"], { 韩七: 2, "长老（刑堂）": 5 }],
  ["a double of his", ["周铁（分身）"], { 韩七: 2, "周铁（分身）": 5 }],
])("the dead of a chapter: %s", (_, names, dead) => {
  const text = [
    "## 周铁\n- 别名：老周、大哥",
    "## 韩七\n- 别名：大哥\n- 状态：死亡\n- 死亡章：2",
    "## 铁山\n- 状态：死亡\n- 死亡章：9",
    "## 林舟\n- 状态：死亡\n- 死亡章：5",
    "## 长老（药堂）\n- 别名：长老",
  ].join("\n\n");
  const entries = parseEntities(withDeathsOfChapter(text, names, 5));
  const found = listDeadCharacters(entries, 100).map(({ name, deathChapter }) => [name, deathChapter]);
  expect(Object.fromEntries(found)).toEqual({ 铁山: 9, ...dead });
  expect(entries.find(({ title }) => title === "林舟")?.status).toBe("存活");
});

test("a death that is written away leaves the later one standing", () => {
  const alive = "## 韩七\n- 类型：人物\n- 状态：存活\n- 死亡章：\n\n## 城门\n- 类型：地点\n";
  let text = alive;
  const note = (chapter: number, ...names: string[]) => {
    text = withDeathsOfChapter(text, names, chapter);
    const [dead] = listDeadCharacters(parseEntities(text), 100);
    return dead?.deathChapter;
  };
  expect([note(50, "韩七"), note(30, "韩七"), note(6, "韩七")]).toEqual([50, 30, 6]);
  // Chapters that tell of it once more, or of others, change nothing.
  expect([note(6, "韩七"), note(40, "韩七"), note(7)]).toEqual([6, 6, 6]);
  expect([note(6), note(50), note(30)]).toEqual([30, 30, undefined]);
  expect(text).toBe(alive);
});

test.each([
  ["韩七", "\n"],
  ["韩七（捕快）", "\r\n"],
])("who died as %s and came back is dead only when he dies once more", (died, ending) => {
  let text = withDeathsOfChapter(`# 实体词表${ending}`, [died], 4);
  const dead = text;
  const deathChapter = () => listDeadCharacters(parseEntities(text), 100)[0]?.deathChapter;
  text = withReturnsOfChapter(text, ["韩七"], 7, "");
  const back = dead.replace("状态：死亡", "状态：存活").replace("死亡章：4", "死亡章：4，第7章已归来");
  expect(text).toBe(back);
  // The chapter is written anew, without him or with him.
  expect(withReturnsOfChapter(text, [], 7, "雨一直下。")).toBe(dead);
  expect(withReturnsOfChapter(text, [], 7, "韩七推开了门。")).toBe(back);
  expect(isEntityListMade(parseEntities(text))).toBe(false);

  // The chapter of his death, or an earlier one, is written anew, or read only now.
  for (const chapter of [4, 3]) text = withDeathsOfChapter(text, ["韩七"], chapter);
  text = withReportedDeaths(text, parseEntities(dead));
  expect(text).toBe(back);

  text = withDeathsOfChapter(text, ["韩七"], 9);
  expect(deathChapter()).toBe(9);
  text = withDeathsOfChapter(text, ["韩七"], 4);
  expect(deathChapter()).toBe(9);
  expect(withReportedDeaths(back, parseEntities(dead.replace("死亡章：4", "死亡章：9")))).toBe(text);
  text = withDeathsOfChapter(text, [], 9);
  expect(text).toBe(back);
});

test.each([
  ["the author's own words", "## 韩七\n- 状态：死亡（对外）\n- 死亡章：4\n", "韩七"],
  ["a death in the same chapter", "## 韩七\n- 状态：死亡\n- 死亡章：7\n", "韩七"],
  ["one of two with that name", "## 韩七\n- 别名：七哥\n- 状态：死亡\n- 死亡章：4\n## 周安\n- 别名：七哥\n", "七哥"],
  ["another master", "## 掌门（前任）\n- 别名：掌门\n- 状态：死亡\n- 死亡章：4\n", "掌门（现任）"],
])("nobody comes back by that: %s", (_, text, name) => expect(withReturnsOfChapter(text, [name], 7, "")).toBe(text));

test.each([
  ["死亡章：4，第7章已归来", [5, 6]],
  ["死亡章：4，第7章已归来\n- 死亡章：9", [5, 6, 10]],
  // As it was stored before lists told where he came back.
  ["死亡章：4，已归来", []],
])("who came back is dead in between alone: %s", (line, chapters) => {
  const entries = parseEntities(`## 韩七\n- 状态：${line.includes("9") ? "死亡" : "存活"}\n- ${line}`);
  const isDeadIn = (chapter: number) => listDeadCharacters(entries, chapter).length > 0;
  expect([3, 4, 5, 6, 7, 8, 9, 10].filter(isDeadIn)).toEqual(chapters);
});

test("the dead are not told by a name that one of the living bears, too", () => {
  const entries = parseEntities("## 玄清\n- 别名：掌门、师父\n- 状态：死亡\n- 死亡章：3\n## 林舟\n- 别名：掌门");
  expect(deadToWarnOf(entries, 9, []).map(({ aliases }) => aliases)).toEqual([["师父"]]);
  const masters = parseEntities("## 掌门\n- 别名：玄清\n- 状态：死亡\n- 死亡章：3\n## 林舟\n- 别名：掌门");
  expect(deadToWarnOf(masters, 9, []).map(({ name }) => name)).toEqual(["玄清"]);
});

test("of many dead those are told whom the book's texts name, then the latest", () => {
  const names = [..."甲乙丙丁戊己庚辛壬癸"];
  const entries = parseEntities(names.map((name, at) => `## ${name}\n- 状态：死亡\n- 死亡章：${at + 1}\n`).join("\n"));
  const told = (texts: string[]) =>
    deadToWarnOf(entries, 20, texts)
      .map(({ name }) => name)
      .join("");
  expect(told(["乙留下的刀"])).toBe("乙丁戊己庚辛壬癸");
  expect(told([])).toBe("丙丁戊己庚辛壬癸");
});
