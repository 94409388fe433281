import { expect, test } from "vitest";
import { leastCpuTime } from "../../../testing/cpu-time.ts";
import type { ListRevision } from "./listed-chapters.ts";
import { readOmissions } from "./omitted-chapters.ts";
import type { OutlineChapter } from "./outline-model.ts";
import { openChapters, revisedChapters } from "./revised-chapters.ts";

const chapters = (titles: string, summaryOf: (title: string, at: number) => string): OutlineChapter[] =>
  titles.split(" ").map((title, at) => ({ index: at + 1, title, summary: summaryOf(title, at) }));

/** The first three are written. */
const OLD = chapters("渡口 船票 客栈 追兵 断桥 旧友", (title) => `${title}里的事。`);

/** A listed title with a star has another plan than before, and so has each new one. */
function revise(
  titles: string,
  instruction: string | undefined,
  kept: ListRevision["kept"] = [],
  { old = OLD, lead = "" } = {},
) {
  const listed = chapters(titles, (title) => (title.endsWith("*") ? "变了。" : `${title}里的事。`));
  const lists = [{ old, now: listed.map((chapter) => ({ ...chapter, title: chapter.title.replace("*", "") })) }];
  const revision = { kept, removed: [], renamed: [], added: [], lead, instruction, written: new Set([1, 2, 3]) };
  const told = (list: readonly OutlineChapter[]) =>
    list.map(({ title, summary }) => (summary === "变了。" ? `${title}*` : title)).join(" ");
  return {
    open: told(openChapters(lists, revision)),
    whole: told(revisedChapters(lists, revision, { keepsOpen: true }).flat()),
    short: told(revisedChapters(lists, revision, { keepsOpen: false }).flat()),
  };
}

test.each([
  ["断桥改成水路", "断桥*", "追兵 旧友", "渡口 船票 客栈 追兵 断桥* 旧友", "渡口 船票 客栈 断桥*"],
  ["渡口前面加一章", "江雾 渡口", "追兵 断桥 旧友", "江雾 渡口 船票 客栈 追兵 断桥 旧友", "江雾 渡口 船票 客栈"],
  ["后面走水路", "渡船 江心", "追兵 断桥 旧友", "渡口 船票 客栈 渡船 江心 追兵 断桥 旧友", "渡口 船票 客栈 渡船 江心"],
  ["太拖了，少一章", "渡口 客栈 追兵 断桥 旧友", "船票", "渡口 船票 客栈 追兵 断桥 旧友", "渡口 客栈 追兵 断桥 旧友"],
  ["第5章太水，删", "渡口 客栈 追兵 旧友", "船票", "渡口 船票 客栈 追兵 旧友", "渡口 客栈 追兵 旧友"],
  [
    "船票和断桥紧凑些",
    "渡口 船票* 客栈 追兵 旧友",
    "断桥",
    "渡口 船票* 客栈 追兵 断桥 旧友",
    "渡口 船票* 客栈 追兵 旧友",
  ],
])("the author decides on what a list lacks without a word: %s", (instruction, listed, open, whole, short) => {
  expect(revise(listed, instruction)).toEqual({ open, whole, short });
});

test.each<[string, string, ListRevision["kept"], string]>([
  ["behind those that are said to stay", "江雾", ["all"], "渡口 船票 客栈 追兵 断桥 旧友 江雾"],
  ["behind the last one that is", "江雾", [1, 2, 3, 4], "渡口 船票 客栈 追兵 江雾 断桥 旧友"],
  ["by its number", "第5章江雾", ["all"], "渡口 船票 客栈 追兵 江雾 断桥 旧友"],
  ["behind all that is written, as 第1章 may be a count", "第1章江雾", [], "渡口 船票 客栈 江雾 追兵 断桥 旧友"],
])("a new chapter that comes alone goes %s", (_, listed, kept, expected) => {
  expect(revise(listed, "加一章", kept).whole).toBe(expected);
});

test.each<[string | undefined, string, ListRevision["kept"], string]>([
  ["断桥改成水路", "断桥*", ["all"], "渡口 船票 客栈 追兵 断桥* 旧友"],
  ["断桥后面加一章", "渡口 船票 客栈 追兵 断桥 渡船", ["all"], "渡口 船票 客栈 追兵 断桥 渡船 旧友"],
  ["船票拿掉吧", "渡口 客栈 追兵 断桥 旧友", [], "渡口 客栈 追兵 断桥 旧友"],
  ["第1、2章并成一章", "渡口* 客栈 追兵 断桥 旧友", [], "渡口* 客栈 追兵 断桥 旧友"],
  ["追兵和断桥换个次序", "渡口 船票 客栈 断桥 追兵 旧友", [], "渡口 船票 客栈 断桥 追兵 旧友"],
  ["船票换个写法", "渡口 玉扳指* 客栈 追兵 断桥 旧友", [], "渡口 玉扳指* 客栈 追兵 断桥 旧友"],
  ["标题都换掉", "甲* 乙* 丙* 丁* 戊* 己*", [], "甲* 乙* 丙* 丁* 戊* 己*"],
  ["断桥改成水路", "断桥*", ["noted"], "渡口 船票 客栈 追兵 断桥* 旧友"],
  ["断桥改成水路", "渡口 船票 客栈 追兵 水路* 旧友", ["noted"], "渡口 船票 客栈 追兵 水路* 旧友"],
])("there is nothing to decide on: %s", (instruction, listed, kept, expected) => {
  expect(revise(listed, instruction, kept)).toEqual({ open: "", whole: expected, short: expected });
});

test.each([
  ["渡船", "渡口 船票 客栈 渡船"],
  ["甲 乙 丙 丁 戊 己", "渡口 船票 客栈 甲 乙 丙 丁 戊 己"],
  ["渡口 渡船", "渡口 船票 客栈 渡船"],
  ["渡口 客栈 追兵 断桥 旧友", "渡口 船票 客栈 追兵 断桥 旧友"],
])("a volume that is planned anew as %s keeps its written chapters", (listed, expected) => {
  expect(revise(listed, undefined).short).toBe(expected);
});

test.each([
  ["断桥后面加一章", "江雾", "渡口 船票 客栈 追兵 断桥 江雾 旧友"],
  ["第二章和第三章之间加一章", "江雾", "渡口 船票 江雾 客栈 追兵 断桥 旧友"],
  ["第5章换个走法，标题也换", "水路*", "渡口 船票 客栈 追兵 水路* 旧友"],
  ["第5章后半换个走法，标题也换", "水路*", "渡口 船票 客栈 追兵 水路* 旧友"],
  ["第5章来得突然，补一章", "第5章江雾", "渡口 船票 客栈 追兵 江雾 断桥 旧友"],
  ["「断桥」拆成两章", "水路* 上岸*", "渡口 船票 客栈 追兵 水路* 上岸* 旧友"],
])("what comes alone, beside others that stay, is where he wants it: %s", (instruction, listed, expected) => {
  expect(revise(listed, instruction, ["all"])).toEqual({ open: "", whole: expected, short: expected });
});

test.each([
  ["（第1~4章不变）", "江雾"],
  ["在「断桥」之前新增：", "江雾"],
  ["以下是新增的第5章：", "第5章江雾"],
])("a new chapter alone stands where the reply says: %s", (lead, listed) => {
  expect(revise(listed, "加一章", ["all"], { lead }).whole).toBe("渡口 船票 客栈 追兵 江雾 断桥 旧友");
});

test("what he wants gone is open, though the reply says that all others stay", () => {
  expect(revise("渡口 船票 客栈 断桥 旧友", "删掉追兵", ["all"]).open).toBe("追兵");
});

test.each([
  ["as many", "夜 夜 夜", "夜* 夜* 夜*", "夜* 夜* 夜*"],
  ["one more", "夜 夜 夜", "夜* 渡船* 夜* 夜*", "夜* 渡船* 夜* 夜*"],
  ["a number for a title", "第1章 第2章 第3章", "第2章*", "第1章 第2章* 第3章"],
])("chapters without titles of their own are known by their order: %s", (_, titles, listed, expected) => {
  const old = chapters(titles, (_title, at) => `${at}里的事。`);
  expect(revise(listed, "快一点", [], { old }).whole).toBe(expected);
});

test("chapters that had neither titles nor plans get theirs", () => {
  const old = chapters("第1章 第2章", () => "");
  expect(revise("甲* 乙*", "快一点", [], { old })).toEqual({ open: "", whole: "甲* 乙*", short: "甲* 乙*" });
});

test.each([
  ["the only one of its title", "断桥", "渡口 船票 客栈 追兵 旧友"],
  ["one of several", "客栈", "渡口 船票 客栈 客栈 断桥 旧友"],
])("a chapter that the reply calls gone by its title is %s", (_, title, expected) => {
  const old = OLD.map((chapter) =>
    expected.includes("客栈 客栈") && chapter.title === "追兵" ? { ...chapter, title } : chapter,
  );
  const revision = {
    kept: ["all" as const],
    removed: [title],
    renamed: [],
    added: [],
    instruction: "删一章",
    written: new Set([1, 2, 3]),
  };
  const [left = []] = revisedChapters([{ old, now: old.slice(0, 1) }], revision, { keepsOpen: true });
  expect(left.map((chapter) => chapter.title).join(" ")).toBe(expected);
});

test("a chapter that the reply calls new has nothing of the old one whose number it bears", () => {
  const old = chapters("第1章 第2章 第3章", (title) => `${title}里的事。`);
  const now = chapters("第1章 第2章渡口 第3章", (title) => `${title}里的事。`);
  const revision = {
    kept: [],
    removed: [2],
    renamed: [],
    added: ["渡口"],
    instruction: "换一章",
    written: new Set([2]),
  };
  const [list = []] = revisedChapters([{ old, now }], revision, { keepsOpen: true });
  expect(list.map(({ title, id }) => [title, id !== undefined])).toEqual([
    ["第1章", false],
    ["渡口", true],
    ["第3章", false],
  ]);
});

test("a reply with thousands of blank lines is read as fast as any other", async () => {
  const reply = `### 渡口\n${"\n".repeat(40_000)}### 夜渡`;
  expect(await leastCpuTime(() => readOmissions(reply))).toBeLessThan(1000);
});
