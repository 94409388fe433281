import { expect, test } from "vitest";
import type { ListRevision } from "./listed-chapters.ts";
import type { OutlineChapter } from "./outline-model.ts";
import { openChapters, revisedChapters } from "./revised-chapters.ts";

const chapters = (titles: string, summaryOf: (title: string, at: number) => string): OutlineChapter[] =>
  titles.split(" ").map((title, at) => ({ index: at + 1, title, summary: summaryOf(title, at) }));

/** The first three are written. */
const OLD = chapters("渡口 船票 客栈 追兵 断桥 旧友", (title) => `${title}里的事。`);

/** A listed title with a star has another plan than before, and so has each new one. */
function revise(titles: string, instruction: string | undefined, kept: ListRevision["kept"] = [], old = OLD) {
  const listed = chapters(titles, (title) => (title.endsWith("*") ? "变了。" : `${title}里的事。`));
  const lists = [{ old, now: listed.map((chapter) => ({ ...chapter, title: chapter.title.replace("*", "") })) }];
  const revision = { kept, removed: [], renamed: [], instruction, written: new Set([1, 2, 3]) };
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
])("the author decides on what a list lacks without a word: %s", (instruction, listed, open, whole, short) => {
  expect(revise(listed, instruction)).toEqual({ open, whole, short });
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

test("what he wants gone is open, though the reply says that all others stay", () => {
  expect(revise("渡口 船票 客栈 断桥 旧友", "删掉追兵", ["all"]).open).toBe("追兵");
});

test.each([
  ["as many", "夜 夜 夜", "夜* 夜* 夜*", "夜* 夜* 夜*"],
  ["one more", "夜 夜 夜", "夜* 渡船* 夜* 夜*", "夜* 渡船* 夜* 夜*"],
  ["a number for a title", "第1章 第2章 第3章", "第2章*", "第1章 第2章* 第3章"],
])("chapters without titles of their own are known by their order: %s", (_, titles, listed, expected) => {
  const old = chapters(titles, (_title, at) => `${at}里的事。`);
  expect(revise(listed, "快一点", [], old).whole).toBe(expected);
});

test("chapters that had neither titles nor plans get theirs", () => {
  const old = chapters("第1章 第2章", () => "");
  expect(revise("甲* 乙*", "快一点", [], old)).toEqual({ open: "", whole: "甲* 乙*", short: "甲* 乙*" });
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
    instruction: "删一章",
    written: new Set([1, 2, 3]),
  };
  const [left = []] = revisedChapters([{ old, now: old.slice(0, 1) }], revision, { keepsOpen: true });
  expect(left.map((chapter) => chapter.title).join(" ")).toBe(expected);
});
